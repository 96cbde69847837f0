import {groupBy} from './group-by';
import {materialGroup} from './material-groups';
import {inOneAlphabet} from './one-alphabet';
import {normalizeUnit, unitKey} from './work-units';

/** A material card or a work type, as far as its twins are concerned. */
export interface AuditedName {
  id: string;
  name: string;
  unit: string;
  is_reusable?: boolean;
}

/** The comparison key of a material or work name: «ВВГ 3х2,5» and «vvg-3x2.5» have the same. */
export function normalizeName(name: string): string {
  return inOneAlphabet(name.toLowerCase().replaceAll('ё', 'е'))
    .replace(/[×хx*]/g, 'x')
    .replaceAll(',', '.')
    .replace(/(\d)\s*[/-]\s*(?=\d)/g, '$1~')
    .replace(/[\s"«»'()[\]\-–—_/]+/g, '');
}

export function pairKey(a: {id: string}, b: {id: string}): string {
  return a.id < b.id ? `${a.id}|${b.id}` : `${b.id}|${a.id}`;
}

function kindKey(record: AuditedName, ...names: string[]): string {
  return [unitKey(record.unit), record.is_reusable ? 'r' : '', ...names].join('\0');
}

/** Whether the books of one could go over to the other. */
export const isCountedAlike = (a: AuditedName, b: AuditedName): boolean =>
  a.id !== b.id && kindKey(a) === kindKey(b);

/** Pairs of the record to keep, the one with more references, and one entered again. */
export function duplicates<Item extends AuditedName & {refs: number}>(
  records: readonly Item[],
): [kept: Item, other: Item][] {
  const groups = groupBy(records, record => kindKey(record, normalizeName(record.name)));
  return [...groups.values()].flatMap(group => {
    const [kept, ...others] = group.sort((a, b) => b.refs - a.refs || (a.id < b.id ? -1 : 1));
    return others.map((other): [Item, Item] => [kept, other]);
  });
}

export const isNumber = (token: string | undefined): boolean =>
  token !== undefined && /^\d/.test(token);

const CABLE_WORD = /(?:^|\s)(?:кабель|провод)(?=\s|$)/i;

/** «Кабель» goes without saying beside a mark that only cables have. */
function withoutCableWord(name: string): string {
  const mark = name.replace(CABLE_WORD, '');
  const isMark = mark !== name && /[a-zа-яё]{3}/i.test(mark) && materialGroup(mark) === 'cable';
  return isMark ? mark : name;
}

/** What the forms of a word share: «кабеля» and «кабель», «гофра» and «гофротруба». */
export function wordStem(word: string): string {
  return word.slice(0, 5).replace(/^(.{4})[аеиоуыюя]$/, '$1');
}

/** Its numbers and letter groups, in one alphabet. */
export function tokensOf(name: string): string[] {
  const text = inOneAlphabet(name.toLowerCase().replaceAll('ё', 'е'))
    .replaceAll('²', '2')
    .replaceAll('³', '3')
    .replace(/мм2(?!\d)/g, 'мм');
  return text.match(/\d+(?:[.,]\d+)?|[a-zа-я]+\+?/g) ?? [];
}

/** The numbers of a name: «3х1,50» has the same as «3×1.5». */
export function sizesOf(name: string): string[] {
  const numbers = tokensOf(name).filter(isNumber);
  return numbers.map(number => String(Number(number.replace(',', '.'))));
}

/**
 * The words that make the material: their beginnings, in any order, and its short groups to the letter, such as
 * the B of «B16» or the «НР» of a coupling. Null without any word.
 */
function makingOf(name: string): string[] | null {
  const tokens = tokensOf(withoutCableWord(name));
  const groups = tokens.flatMap((token, index) => {
    if (isNumber(token)) return [];
    if (!isNumber(tokens[index - 1])) return token;
    // Between or after numbers it says how they are meant: «3х2», «20 мм», «10 литров».
    return token === 'х' || token === 'мм' ? [] : (normalizeUnit(token, {extra: true}) ?? token);
  });
  if (!groups.some(group => group.length >= 3)) return null;
  return [...new Set(groups.map(wordStem))].sort();
}

/** Materials of the same words and sizes in any order, without the pairs to skip. */
export function similarMaterialPairs<Item extends AuditedName>(
  materials: readonly Item[],
  skip: ReadonlySet<string>,
): [Item, Item][] {
  const named = materials.flatMap(material => {
    const making = makingOf(material.name);
    return making ? {material, key: kindKey(material, ...making, ...sizesOf(material.name))} : [];
  });
  const groups = groupBy(named, ({key}) => key);
  return [...groups.values()]
    .map(group => group.map(({material}) => material))
    .flatMap(group => group.flatMap((a, i) => group.slice(i + 1).map((b): [Item, Item] => [a, b])))
    .filter(([a, b]) => !skip.has(pairKey(a, b)));
}
