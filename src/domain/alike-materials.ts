import {inRussian} from './alphabet';
import {isNumber, sizesOf, tokensOf, wordStem} from './audit-names';
import type {CalledAlso} from './name-search';
import {namesOf} from './name-search';
import {countsAs, normalizeUnit} from './work-units';

const SHORTEST_WORD = 3;
const ADJECTIVE = /(?:[ыио]й|[ая]я|[ое]е|ые|[гкжхшщ]ие)(?:ся)?$/;
/** Says nothing of what a thing is for: «белая» paint may be «интерьерная». «Черновая» filler is no black one. */
const COLOUR =
  /^(?:бел|сер|бежев|коричнев|ч[её]рн|красн|син|голуб|зел[её]н|ж[её]лт|прозрачн|бесцветн)..$/;
/** A shop calls either the other. */
const WIRE = /^провод$/;
/** What a shop prints, or people say, by the name that both share. */
const CALLED_ALSO: readonly (readonly [RegExp, string])[] = [
  // «Выкл.авт.» is two words.
  [/\.(?=\p{L})/gu, '. '],
  // All of it is «ГКЛ»; within a name, the maker's may also stand for his plaster.
  [/^гипрок\p{L}*|гипсокартон\p{L}*/giu, 'ГКЛ'],
  [/полипропилен\p{L}*/iu, 'ППР'],
  [/(?<!\p{L})силикон(?!\p{L})/iu, 'герметик силиконовый'],
  [/^акрил(?![\p{L}.])/iu, 'герметик акриловый'],
  [/(?:клейкая )?лента(?: клейкая)? малярная|малярная(?: клейкая)? лента/iu, 'скотч малярный'],
  [/(?<=\sдля\s.*)обоев/iu, 'обойный'],
  [/водоэмульсионка/iu, 'краска водоэмульсионная'],
  [/(?:электро)?водонагреватель/iu, 'бойлер'],
  [/шкурка|наждачка/iu, 'бумага наждачная'],
  [/выкл\p{L}*\.? авт\p{L}*\.?|авт\p{L}*\.? выкл\p{L}*\.?/iu, 'автомат'],
  // Also printed as a breaker, with «АВДТ» behind its maker.
  [
    /автомат(?: диф\p{L}*\.?(?: тока)?|(?=.*АВДТ))|диф\p{L}*\.? автомат\p{L}*|АВДТ/giu,
    'дифавтомат',
  ],
  [/выкл\p{L}*\.? диф\p{L}*\.?(?: тока)?|ВДТ/giu, 'УЗО'],
  [/электро(?=щит)/iu, ''],
  // «Щит на 24 модуля», «автомат на 25 ампер»: a number is a size, and nothing that it is for.
  [/\sна(?=\s\d)/giu, ''],
  [/(?<=\d\s*)ампер\p{L}*/giu, 'А'],
  [/(?<=\d\s*)литр\p{L}*/giu, 'л'],
  [/^(?:бокс |корпус )?(?=ЩР[НВ])/iu, 'щит '],
  // By whatever standard it is made, it is the same cable.
  [/(?<!\p{L})(?:гост|ту)(?!\p{L})/giu, ''],
  [/труба гофр\p{L}*\.?|гофр\p{L}*\.? труба/iu, 'гофротруба'],
];
/** «Штукат.» stands for «штукатурный». */
const SHORTENED = /(\p{L}{3})\.(?=\s|$)/gu;
/** «Для раковины Grohe» names its maker, too. */
const MAKER = /[a-z]+/gi;
const PURPOSE = /\s(?:для|под|по|на|к|с|в|от|из)\s/i;

/** The beginnings of the words of a name: «кабеля» and «кабель» share one. */
interface NameParts {
  /** What it is; empty for «Распаячная». */
  thing: string;
  /** The same with its maker, mark and series. */
  marks: string[];
  /** «плиточный» and «для плитки». */
  kinds: string[];
  colours: string[];
  sizes: string[];
}

/** Without the «мм» of «20 мм», the «А» of «16А» and the «х» of «3х1,5», which belong to their number. */
function wordsOf(text: string): string[] {
  const tokens = tokensOf(text);
  const isMeasure = (word: string) =>
    word.length === 1 || word === 'мм' || normalizeUnit(word) !== null;
  return tokens.filter(
    (word, i) => !isNumber(word) && !(isNumber(tokens[i - 1]) && isMeasure(word)),
  );
}

export const sharedName = (name: string): string =>
  CALLED_ALSO.reduce((text, [printed, called]) => text.replace(printed, called), name);

/** A short word is nearly all ending: «белый» and «белая», «мат.» and «матовая». */
const rootOf = (word: string): string => wordStem(word.replace(ADJECTIVE, ''));

function partsOf(name: string): NameParts {
  const written = sharedName(name).replace(SHORTENED, '$1ый');
  const [named = '', ...others] = written.split(PURPOSE);
  const words = wordsOf(named);
  const purposes = others.join(' ');
  const makers = wordsOf(purposes.match(MAKER)?.join(' ') ?? '');
  const marks = [...words.filter(word => !ADJECTIVE.test(word)), ...makers];
  const adjectives = words.filter(word => ADJECTIVE.test(word));
  const kinds = [
    ...adjectives.filter(word => !COLOUR.test(word)),
    ...wordsOf(purposes.replace(MAKER, ' ')),
  ];
  const thing = marks.find(word => word.length >= SHORTEST_WORD) ?? marks[0] ?? '';
  return {
    thing: wordStem(thing.replace(WIRE, 'кабель')),
    marks: marks.map(wordStem),
    kinds: kinds.map(rootOf),
    colours: adjectives.filter(word => COLOUR.test(word)).map(rootOf),
    sizes: sizesOf(name),
  };
}

/** A short mark counts to the letter: the B of «B16», the «НР» of a coupling. */
const isOneWord = (a: string, b: string) =>
  Math.min(a.length, b.length) < SHORTEST_WORD ? a === b : a.startsWith(b) || b.startsWith(a);

const isIn = (word: string, words: readonly string[]) =>
  words.some(other => isOneWord(word, other));

/** Whether what one name calls the thing stands in the other: masking tape is no masking roller. */
const isSameThing = (a: NameParts, b: NameParts) =>
  a.thing && b.thing
    ? isIn(a.thing, b.marks) || isIn(b.thing, a.marks)
    : a.kinds.some(kind => isIn(kind, b.kinds));

/** Whether each gives a size that the other hasn't: one that leaves some out can mean any. */
const isOtherSize = ({sizes: a}: Pick<NameParts, 'sizes'>, {sizes: b}: Pick<NameParts, 'sizes'>) =>
  a.some(size => !b.includes(size)) && b.some(size => !a.includes(size));

export const differInSize = (name: string, other: string): boolean =>
  isOtherSize({sizes: sizesOf(name)}, {sizes: sizesOf(other)});

/** In which parts a name says something that the other doesn't. */
const ownParts = (one: NameParts, other: NameParts) =>
  (['marks', 'kinds', 'colours'] as const).filter(part =>
    one[part].some(word => word !== one.thing && !isIn(word, other[part])),
  );

/** Whether each says something of its own: one paint is no other, and «Краска» can be either. */
const isOtherMake = (a: NameParts, b: NameParts): boolean =>
  ownParts(a, b).some(part => ownParts(b, a).includes(part));

/** A water pipe «ППР 20» is no size of the «канализационная 110». */
const isOtherSystem = (a: NameParts, b: NameParts): boolean =>
  isOtherSize(a, b) && ownParts(a, b).length > 0 && ownParts(b, a).length > 0;

/** The most alike first, and those of another size last. */
function matching<T extends CalledAlso>(
  name: string,
  materials: readonly T[],
  isMatch: (a: NameParts, b: NameParts) => boolean,
): T[] {
  const wanted = partsOf(name);
  const words = [...wanted.marks, ...wanted.kinds, ...wanted.colours, ...wanted.sizes];
  return materials
    .flatMap(material => {
      const parts = namesOf(material)
        .map(partsOf)
        .find(called => isMatch(wanted, called));
      if (!parts) return [];
      const own = [...parts.marks, ...parts.kinds, ...parts.colours];
      const shared = words.filter(word => isIn(word, [...own, ...parts.sizes])).length;
      if (shared === 0) return [];
      const isOther = Number(isOtherSize(wanted, parts));
      return {material, shared, more: own.length, isOther};
    })
    .sort(
      (a, b) =>
        a.isOther - b.isOther ||
        b.shared - a.shared ||
        a.more - b.more ||
        inRussian(a.material.name, b.material.name),
    )
    .map(({material}) => material);
}

/** Those that may be the very material of this name. */
export const similarMaterials = <T extends CalledAlso>(
  name: string,
  materials: readonly T[],
): T[] =>
  matching(
    name,
    materials,
    (a, b) => isSameThing(a, b) && !isOtherSize(a, b) && !isOtherMake(a, b),
  );

/** Those and what differs in nothing but the size: another section of the same cable. */
export const similarInAnySize = <T extends CalledAlso>(
  name: string,
  materials: readonly T[],
): T[] =>
  matching(name, materials, (a, b) => {
    const isSameMake = ownParts(a, b).length + ownParts(b, a).length === 0;
    return isSameThing(a, b) && (isSameMake || (!isOtherSize(a, b) && !isOtherMake(a, b)));
  });

/** The same in any size: another cable, but no network cable. */
export const inAnySize = <T extends CalledAlso>(name: string, materials: readonly T[]): T[] =>
  matching(
    name,
    materials,
    (a, b) => isSameThing(a, b) && !isOtherMake(a, b) && !isOtherSystem(a, b),
  );

/** Those that can be used for it: the same thing, be it of another make or size. */
export const alikeMaterials = <T extends CalledAlso>(name: string, materials: readonly T[]): T[] =>
  matching(name, materials, isSameThing);

/** What can be used for a thing that is counted in this unit: any adhesive, but no network cable for a power cable. */
export const usableFor = (unit: string) => (countsAs('м', unit) ? inAnySize : alikeMaterials);

/** What may have been used for what a norm names: any section of the cable, as each floor has a laminate of its own. */
export function usedForNorm(unit: string) {
  if (countsAs('м²', unit)) return alikeMaterials;
  return countsAs('м', unit) ? similarInAnySize : similarMaterials;
}

/** The list with those first that can be used for it, and the others in their order. */
export function likeFirst<T extends CalledAlso>(name: string, materials: readonly T[]): T[] {
  const like = new Set(alikeMaterials(name, materials));
  return [...like, ...materials.filter(material => !like.has(material))];
}
