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
  is_customer_supplied?: boolean | null;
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

export const isOfSum = (one: Bought, other: Bought): boolean =>
  mayBeSameShop(one, other) && one.sums.some(a => other.sums.some(b => isAboutSame(a, b)));

export const holdsAll = ({material: whole}: Bought, {material: part}: Bought): boolean =>
  part.size > 0 && [...part].every(([id, qty]) => isAboutSame(whole.get(id) ?? 0, qty));

/** Of one day, half of the material is enough: numbers are misheard, and a shop is printed under its owner's name. */
function isMuchAlike(paper: Bought, told: Bought): boolean {
  const shared = [...told.material.keys()].filter(id => paper.material.has(id));
  const isOfDay = paper.doc_date === told.doc_date;
  return isOfDay && shared.length > 0 && shared.length * 2 >= told.material.size;
}

/** The surest first. */
const SIGNS = [isOfSum, holdsAll, isMuchAlike];

/** Who tells a purchase rounds its figures, and forgets a line or the day. */
export const isPaperOf = (paper: Bought, told: Bought): boolean =>
  SIGNS.some(isAlike => isAlike(paper, told));

/** The purchases for which the paper stands, of those that were told: one, or what was told of it in several breaths. */
export function toldOnPaper<Told extends Bought>(paper: Bought, told: readonly Told[]): Told[] {
  const [first] = SIGNS.flatMap(isAlike => told.find(one => isAlike(paper, one)) ?? []);
  if (!first) return [];
  const found = [first];
  let rest = without(paper, first);
  for (const one of told) {
    const isOfShop = mayBeSameShop(one, first) || mayBeSameShop(one, paper);
    const isPaidAlike = one.is_customer_supplied === first.is_customer_supplied;
    const isBeside = isOfShop && isPaidAlike && daysBetween(one.doc_date, first.doc_date) <= 1;
    if (found.includes(one) || !isBeside || !isPartOf(rest, one)) continue;
    found.push(one);
    rest = without(rest, one);
  }
  return found;
}

/** What is left of the paper for other purchases. */
function without(paper: Bought, {sums: [told = 0], material}: Bought): Bought {
  const [sum = 0] = paper.sums;
  const left = [...paper.material].map(
    ([id, qty]) => [id, roundQty(qty - (material.get(id) ?? 0))] as const,
  );
  return {...paper, sums: [sum - told], material: new Map(left)};
}

function isPartOf(rest: Bought, one: Bought): boolean {
  const [sum = 0] = rest.sums;
  if (sum <= 0) return false;
  const fits = ([id, qty]: [string, Quantity]) => {
    const left = rest.material.get(id) ?? 0;
    return qty <= left || isAboutSame(qty, left);
  };
  return isOfSum(rest, one) || (one.material.size > 0 && [...one.material].every(fits));
}
