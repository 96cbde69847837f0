import {inRussian, isOtherSize, wordStem} from '#/domain';
import {inOneAlphabet} from '#/domain/one-alphabet';

interface Named {
  name: string;
}

const SHORTEST_WORD = 3;

function wordsOf(name: string): string[] {
  const words = inOneAlphabet(name.toLocaleLowerCase('ru').replaceAll('ё', 'е')).split(
    /[^a-zа-я]+/,
  );
  return words.filter(word => word.length >= SHORTEST_WORD);
}

/** The beginnings of the words of a name: «кабеля» and «кабель» share one. */
const stems = (name: string) => new Set(wordsOf(name).map(wordStem));

const isOneWord = (stem: string, other: string) => other.startsWith(stem) || stem.startsWith(other);

const ADJECTIVE = /(?:[ыио]й|[ая]я|[ое]е|ые|[гкжхшщ]ие)$/;
/** A shop calls either the other. */
const WIRE = /провод(?=\s|$)/i;
const PURPOSE = /\s(?:для|под|по|на|к|с|в|от|из)\s.*/i;

/** Whether what one name calls the thing stands in the other: masking tape is no masking roller. */
function isSameThing(a: string, b: string): boolean {
  const [one, other] = [a, b].map(name =>
    wordsOf(name.replace(PURPOSE, '').replace(WIRE, 'кабель')),
  ) as [string[], string[]];
  const isIn = (words: string[], others: string[]) => {
    const thing = words.find(word => !ADJECTIVE.test(word)) ?? words[0] ?? '';
    const named = others.filter(word => ADJECTIVE.test(word) === ADJECTIVE.test(thing));
    return thing !== '' && named.some(word => isOneWord(wordStem(thing), wordStem(word)));
  };
  return isIn(one, other) || isIn(other, one);
}

const sameText = (name: string) => name.trim().toLowerCase();

/**
 * Materials with a name like this one, those of another size last, and the most alike first; one of the very
 * same name is left out.
 */
export function similarMaterials<T extends Named>(
  name: string,
  materials: readonly T[],
  limit = 3,
): T[] {
  const wanted = [...stems(name)];
  if (wanted.length === 0) return [];
  return materials
    .filter(material => sameText(material.name) !== sameText(name))
    .flatMap(material => {
      const own = [...stems(material.name)];
      const shared = wanted.filter(stem => own.some(other => isOneWord(stem, other))).length;
      if (shared === 0) return [];
      const isOther = isOtherSize(name, material.name);
      return {material, shared, more: own.length - shared, isOther};
    })
    .sort(
      (a, b) =>
        Number(a.isOther) - Number(b.isOther) ||
        b.shared - a.shared ||
        a.more - b.more ||
        inRussian(a.material.name, b.material.name),
    )
    .slice(0, limit)
    .map(({material}) => material);
}

/** Those that a name can mean, the most alike first. */
export function alikeMaterials<T extends Named>(name: string, materials: readonly T[]): T[] {
  const same = materials.filter(material => sameText(material.name) === sameText(name));
  const similar = similarMaterials(name, materials, Infinity);
  return [...same, ...similar.filter(material => isSameThing(name, material.name))];
}

/** The list with those first that a name can mean, and the others in their order. */
export function likeFirst<T extends Named>(name: string, materials: readonly T[]): T[] {
  const like = new Set(alikeMaterials(name, materials));
  return [...like, ...materials.filter(material => !like.has(material))];
}
