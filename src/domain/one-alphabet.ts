// A mark is typed in either alphabet. The Latin «C16» looks like the Cyrillic «С16», and «PPR» reads as «ППР».

const LATIN = 'abcdefghijklmnopqrstuvwxyz';
/** A blank where nothing looks like the letter. */
const LOOKS = 'авс е  н  к м ор   т   ху ';
/** The C is that of PVC, which is «ПВХ». */
const READS = 'абхдефгхийклмнопкрстуввхиз';
/** By the letters beside them: «Ceresit» is «Церезит», «Eurocem» «Евроцем», and «Unis» «Юнис». */
const READ_BESIDE = [
  [/(?<=[aeiou])s(?=[aeiou])/g, 'з'],
  [/c(?=[ei])/g, 'ц'],
  [/eu/g, 'ев'],
  [/^uni/, 'юни'],
] as const;

/** No Cyrillic word can have been typed with these. */
const ONLY_LATIN = /[dfgijlnqrsuvwz]/;
/** Of a shorter one nothing is certain: the sizes «S» and «C» are two. */
const SHORTEST_READ = 3;

/** Shops print the usual fire class with every such cable, «ВВГ-нг(А)-LS»; whoever says its name leaves it out. */
const USUAL_FIRE_CLASS = /-?нг(?: ?[([]а[)\]])?(?![а-я])/g;

/** The text, in small letters, with its Latin words as Cyrillic ones, and putty in one of its two spellings. */
export function inOneAlphabet(text: string): string {
  // «PP-R» is one mark.
  const joined = text.replace(/([a-z])-(?=[a-z](?![a-zа-я]))/g, '$1');
  const read = joined.replace(/[a-zа-я]+/g, word => {
    const isRead = word.length >= SHORTEST_READ && /^[a-z]+$/.test(word) && ONLY_LATIN.test(word);
    const letters = isRead ? READS : LOOKS;
    const beside = isRead ? READ_BESIDE : [];
    const begun = beside.reduce((text, [written, read]) => text.replace(written, read), word);
    return begun.replace(/[a-z]/g, letter => letters[LATIN.indexOf(letter)]!.trim() || letter);
  });
  return read.replace(USUAL_FIRE_CLASS, 'нг').replaceAll('шпатл', 'шпакл');
}
