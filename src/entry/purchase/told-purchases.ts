import type {Money, Quantity} from '#/domain';
import {daysSince, isAboutSame, localNoon, normalizeName, roundQty} from '#/domain';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {summedQty} from '#/ledger/output/corrected-material';

/** What is compared of a purchase, whether it is told or stands on a paper. */
export interface Bought {
  doc_date: string;
  supplier?: string | null;
  /** What was booked, of which some lines may have been left out or gone elsewhere, and what was printed. */
  sums: readonly Money[];
  material: ReadonlyMap<string, Quantity>;
}

/** A new material is in no purchase yet. */
export const materialOf = (lines: readonly PurchaseLine[]): Bought['material'] =>
  summedQty(lines.flatMap(({material_id, qty}) => (material_id ? [[material_id, qty]] : [])));

/** «Стройдвор» is printed as «ООО "СТРОЙДВОР"», and whoever is in a hurry names nobody. */
export function mayBeSameShop(one: Pick<Bought, 'supplier'>, other: Pick<Bought, 'supplier'>) {
  const [short, long] = [one, other]
    .map(({supplier}) => normalizeName(supplier ?? ''))
    .sort((a, b) => a.length - b.length);
  return long!.includes(short!);
}

export const daysBetween = (one: string, other: string): number =>
  Math.abs(daysSince(one, localNoon(other)));

const isOfDay = (one: Bought, other: Bought) => one.doc_date === other.doc_date;

export const isOfSum = (one: Bought, other: Bought): boolean =>
  mayBeSameShop(one, other) && one.sums.some(a => other.sums.some(b => isAboutSame(a, b)));

export const holdsAll = ({material: whole}: Bought, {material: part}: Bought): boolean =>
  part.size > 0 && [...part].every(([id, qty]) => isAboutSame(whole.get(id) ?? 0, qty));

/**
 * Half of the material is enough: numbers are misheard, and a shop is printed under its owner's name. In a shop
 * of another name the other half must be there in its quantity.
 */
function isMuchAlike(paper: Bought, told: Bought): boolean {
  const isOfShop = mayBeSameShop(paper, told);
  const shared = [...told.material].filter(([id, qty]) => {
    const printed = paper.material.get(id);
    return printed !== undefined && (isOfShop || isAboutSame(printed, qty));
  });
  return shared.length > 0 && shared.length * 2 >= told.material.size;
}

/**
 * The purchases for which the paper stands, of those that were told: one, or what was told of it in several
 * breaths. All are of one day: the paper's, or else another, for whoever forgets the day names the shop and
 * the figures.
 */
export function toldOnPaper<Told extends Bought>(paper: Bought, told: readonly Told[]): Told[] {
  const ofDay = told.filter(one => isOfDay(one, paper));
  const ofShop = told.filter(one => !isOfDay(one, paper) && mayBeSameShop(one, paper));
  const first =
    surest(paper, ofDay, [holdsAll, isOfSum, isMuchAlike]) ??
    surest(paper, ofShop, [holdsAll, isOfSum]);
  if (!first) return [];
  const found = [first];
  let rest = without(paper, first);
  for (const one of told) {
    const isOfShop = mayBeSameShop(one, first) || mayBeSameShop(one, paper);
    if (found.includes(one) || !isOfDay(one, first) || !isOfShop || !isPartOf(rest, one)) continue;
    found.push(one);
    rest = without(rest, one);
  }
  return found;
}

type Sign = (paper: Bought, told: Bought) => boolean;

const surest = <Told extends Bought>(paper: Bought, told: readonly Told[], signs: Sign[]) =>
  signs.flatMap(isAlike => told.find(one => isAlike(paper, one)) ?? [])[0];

/** Whether nothing that was told can be another purchase: all of it is on the paper, or its very sum. */
export function isSurelyOn(paper: Bought, told: readonly Bought[]): boolean {
  const sum = told.reduce((all, {sums: [one = 0]}) => all + one, 0);
  const material = summedQty(told.flatMap(one => [...one.material]));
  const isOfPlaceAndDay = told.every(one => isOfDay(one, paper) && mayBeSameShop(one, paper));
  return isOfPlaceAndDay && (paper.sums.includes(sum) || holdsAll(paper, {...paper, material}));
}

/** What is left of the paper for other purchases. */
function without(paper: Bought, {sums: [told = 0], material}: Bought): Bought {
  const [sum = 0] = paper.sums;
  const left = [...paper.material].map(
    ([id, qty]) => [id, roundQty(qty - (material.get(id) ?? 0))] as const,
  );
  return {...paper, sums: [sum - told], material: new Map(left)};
}

/** Rounded, a small purchase would pass for what the rounding of another leaves. */
function isPartOf(rest: Bought, one: Bought): boolean {
  const [sum = 0] = rest.sums;
  if (sum <= 0) return false;
  const fits = ([id, qty]: [string, Quantity]) => {
    const left = rest.material.get(id) ?? 0;
    return qty <= left || isAboutSame(qty, left);
  };
  return sum === one.sums[0] || (one.material.size > 0 && [...one.material].every(fits));
}
