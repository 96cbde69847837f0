import {groupBy} from './group-by';

/** A material card or a work type, as far as its twins are concerned. */
interface AuditedName {
  id: string;
  name: string;
  unit: string;
  is_reusable?: boolean;
}

/** The comparison key of a material or work name: «ВВГ 3х2,5» and «ввг-3x2.5» have the same. */
export function normalizeName(name: string): string {
  return name
    .toLowerCase()
    .replaceAll('ё', 'е')
    .replace(/[×хx*]/g, 'x')
    .replaceAll(',', '.')
    .replace(/(\d)\s*[/-]\s*(?=\d)/g, '$1~')
    .replace(/[\s"«»'()[\]\-–—_/]+/g, '');
}

export function pairKey(a: {id: string}, b: {id: string}): string {
  return a.id < b.id ? `${a.id}|${b.id}` : `${b.id}|${a.id}`;
}

function kindKey(record: AuditedName, ...names: string[]): string {
  return [record.unit, record.is_reusable ? 'r' : '', ...names].join('\0');
}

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

function stems(name: string): string {
  const words = name
    .toLowerCase()
    .replaceAll('ё', 'е')
    .split(/[^a-zа-я]+/)
    .filter(word => word.length >= 3)
    .map(word => word.slice(0, 5));
  return [...new Set(words)].sort().join(' ');
}

function numbers(name: string): string {
  return (name.match(/\d+(?:[.,]\d+)?/g) ?? []).join(' ').replaceAll(',', '.');
}

/** Materials of the same words and sizes in any order, without the pairs to skip. */
export function similarMaterialPairs<Item extends AuditedName>(
  materials: readonly Item[],
  skip: ReadonlySet<string>,
): [Item, Item][] {
  const named = materials.filter(material => stems(material.name) !== '');
  const groups = groupBy(named, material =>
    kindKey(material, stems(material.name), numbers(material.name)),
  );
  return [...groups.values()]
    .flatMap(group => group.flatMap((a, i) => group.slice(i + 1).map((b): [Item, Item] => [a, b])))
    .filter(([a, b]) => !skip.has(pairKey(a, b)));
}
