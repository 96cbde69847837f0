import type {Money, Quantity} from '#/domain';
import {
  amountOf,
  daysBetween,
  daysSince,
  groupBy,
  isAboutSame,
  isContainedIn,
  isFarOff,
  localNoon,
  roundQty,
  sumKopecks,
  totalQty,
} from '#/domain';
import type {PlaceId} from '#/ledger/stock/places';
import {samePlace} from '#/ledger/stock/places';
import type {PurchaseLine} from './purchases';

/** All that was bought of one material, which may stand on several lines, at prices a kopeck apart. */
export interface BoughtMaterial {
  key: string;
  qty: Quantity;
  amount: Money;
  /** How many packs that is, where it was printed so. */
  packs?: Quantity;
}

/** What is compared of a purchase, whether it stands in the books or is to be entered. */
export interface Bought {
  day: string;
  /** Otherwise it didn't read on the paper, and the user has entered some day. */
  isDated: boolean;
  supplier: string | null;
  place: PlaceId;
  /** What was booked, of which some lines may have been left out or gone elsewhere, and what was printed. */
  sums: readonly Money[];
  materials: readonly BoughtMaterial[];
  /** Otherwise it was told: dictated, or typed from memory. */
  hasPaper: boolean;
  /** The fiscal codes that its receipt may have, as far as they are known. */
  codes: readonly string[];
  /** Whether another device has entered it. */
  elsewhere?: boolean;
}

/** A new material goes by its name. */
export const materialKey = ({material_id, new_material}: PurchaseLine): string =>
  material_id ?? new_material?.name ?? '';

export const boughtMaterials = (lines: readonly PurchaseLine[]): BoughtMaterial[] =>
  [...groupBy(lines, materialKey)].map(([key, same]) => {
    const [{pack}] = same;
    const qty = totalQty(same);
    return {key, qty, amount: amountOf(same), ...(pack && {packs: roundQty(qty / pack)})};
  });

const DELIVERY_DAYS = 3;

/** So many times as much is seldom bought than was written: packs have become what they hold, or a digit is wrong. */
export const RECOUNTED = 5;

/** Whether it is less as after a return to the shop. */
export const isPartOf = (qty: Quantity, bought: Quantity): boolean =>
  qty <= bought && bought < RECOUNTED * qty;

export const materialOf = (lines: readonly PurchaseLine[]): Map<string, Quantity> =>
  new Map(boughtMaterials(lines).map(({key, qty}) => [key, qty]));

/** What is missing of the old lines in the new ones. */
export function lessOf(old: readonly PurchaseLine[], next: readonly PurchaseLine[]) {
  const stays = materialOf(next);
  return [...materialOf(old)].flatMap(([material_id, bought]) => {
    const qty = roundQty(bought - (stays.get(material_id) ?? 0));
    return qty > 0 ? {material_id, qty, price: 0} : [];
  });
}

/** One for all purchases of the very same material for one sum. */
export const boughtKey = ({sums: [sum], materials}: Bought): string =>
  [sum, ...materials.map(({key, qty}) => `${key} ${qty}`).sort()].join();

/** Sacks that were told in kilos are known by their sum. */
export const isOfOneSum = (told: BoughtMaterial, printed: BoughtMaterial): boolean =>
  Math.abs(told.amount - printed.amount) * 100 < printed.amount;

/** «Кабель» is printed as «ВВГнг 3х2,5», and known by its figures. */
export const isPrintedAs = (told: BoughtMaterial, printed: BoughtMaterial): boolean =>
  [printed.qty, printed.packs ?? 0].some(
    qty =>
      isAboutSame(told.qty, qty) &&
      (told.amount === 0 || isAboutSame(told.amount / told.qty, printed.amount / qty)),
  );

export const holdsAll = (whole: Bought, part: Bought) =>
  part.materials.every(one =>
    whole.materials.some(other => other.key === one.key && isPrintedAs(one, other)),
  );

/**
 * To the kopeck, and from one shop: the material may have been typed under another name. Of one piece alone only the
 * price agrees, which other things have, too.
 */
const holdsFigures = (whole: Bought, part: Bought) =>
  part.supplier !== null &&
  part.supplier === whole.supplier &&
  part.materials.some(({qty}) => qty !== 1) &&
  part.materials.every(
    ({qty, amount}) =>
      amount > 0 && whole.materials.some(other => other.qty === qty && other.amount === amount),
  );

const isOfSameSum = (one: Bought, other: Bought): boolean =>
  one.sums.some(sum => other.sums.includes(sum));

/** Of a paper whose end was missing on the photo before. */
export const isWholeOf = (paper: Bought, part: Bought): boolean =>
  paper.materials.length > part.materials.length &&
  holdsAll(paper, part) &&
  !isOfSameSum(paper, part);

/** Under its own name, or under another that has its figures. */
const printedAs = (told: BoughtMaterial, printed: readonly BoughtMaterial[]) =>
  printed.find(({key}) => key === told.key) ??
  printed.find(other => isPrintedAs(told, other) || isOfOneSum(told, other));

/** Half of it is enough; what another day or shop had has to be there in about its quantity. */
function isOnPaper(told: Bought, paper: Bought): boolean {
  const shared = told.materials.filter(one => {
    const there = printedAs(one, paper.materials);
    if (!there || there.key !== one.key) return Boolean(there);
    const isOther = told.day !== paper.day || isOfOtherShop(told, paper);
    if (isOther) return isAboutSame(one.qty, there.qty);
    // One bag for one object, and a lorry for another.
    return samePlace(told.place, paper.place) || !isFarOff(one.qty, there.qty);
  });
  return shared.length * 2 >= told.materials.length;
}

/** Of what was told in one breath each shop has its own paper, which may have a bag that nobody told. */
function isMostlyTold(paper: Bought, told: Bought): boolean {
  const known = paper.materials.filter(one =>
    told.materials.some(other =>
      other.key === one.key
        ? isPrintedAs(other, one)
        : one.amount > 0 && other.amount === one.amount && other.qty === one.qty,
    ),
  );
  const sumOf = (some: readonly BoughtMaterial[]) => sumKopecks(some.map(({amount}) => amount));
  return known.length > 0 && sumOf(known) * 2 >= sumOf(paper.materials);
}

/**
 * Two papers that may be one are so for sure where both tell the day, and the same material. Some lines of one may have
 * been left out, or gone to another place.
 */
export const isSamePaper = (one: Bought, other: Bought): boolean =>
  one.hasPaper &&
  other.hasPaper &&
  one.isDated &&
  other.isDated &&
  one.day === other.day &&
  (isOnPaper(one, other) || isOnPaper(other, one));

/** To the kopeck, whoever it was that paid. */
export const isSameReceipt = (one: Bought, other: Bought): boolean =>
  isSamePaper(one, other) && isOfSameSum(one, other);

/** «Леруа» is printed as «ООО "Леруа Мерлен"». */
const isOfOtherShop = ({supplier: one}: Bought, {supplier: other}: Bought) =>
  one !== null && other !== null && !isContainedIn(one, other) && !isContainedIn(other, one);

export const comesToMore = (receipt: Bought, order: Bought): boolean =>
  Math.max(...receipt.sums) > Math.max(...order.sums);

/** What was ordered in a messenger comes with a receipt of its own, some days later and with its delivery. */
export const isDelivered = (order: Bought, receipt: Bought): boolean =>
  // One thing alone may be bought again, but not with its delivery.
  (order.materials.length > 1 || (comesToMore(receipt, order) && !isOfOtherShop(order, receipt))) &&
  daysBetween(order.day, receipt.day) <= DELIVERY_DAYS &&
  order.materials.every(one =>
    receipt.materials.some(
      ({key, qty, amount}) => key === one.key && qty === one.qty && amount === one.amount,
    ),
  );

/** Whether what is entered and what stands in the books may be one purchase, so that the user is asked. */
export function mayBeSame(entered: Bought, other: Bought): boolean {
  // Who needs one more sack has a receipt of the same sum that evening.
  if (new Set([...entered.codes, ...other.codes]).size > 1) return false;
  if (entered.hasPaper && other.hasPaper) return mayBeOnePaper(entered, other);
  if (entered.hasPaper) return mayBePaperOf(entered, other);
  return other.hasPaper ? mayBePaperOf(other, entered) : mayBeToldAgain(entered, other);
}

/** «Материал, 3 500» is told of 3 320 ₽, and 3 400 ₽ isn't. */
function isInRoundFigures(told: Money, printed: Money): boolean {
  const place = 10 ** /0*$/.exec(String(told))![0].length;
  const step = told % (5 * place) === 0 ? 5 * place : place;
  return Math.abs(told - printed) * 2 <= step;
}

/** Where two of these are about the same: the day, the sum, and half of what was told. */
function mayBePaperOf(paper: Bought, told: Bought): boolean {
  const later = daysSince(told.day, localNoon(paper.day));
  // What is bought for each object may be alike, from each shop and in each week.
  const isHere = samePlace(told.place, paper.place);
  const isOfDay = Math.abs(later) <= 1 && (isHere || !isOfOtherShop(told, paper));
  const isOfMaterial = isOnPaper(told, paper) || isMostlyTold(paper, told);
  // Nobody rounds the sum of a paper that is printed days later, or of a list that has nothing of it.
  const isNear = !paper.isDated || (later <= (isOfMaterial ? 1 : 0) && (isHere || isOfDay));
  const isRounded = isNear && (isOfMaterial || told.materials.length === 1);
  const isAbout = (sum: Money, printed: Money) =>
    isAboutSame(sum, printed) && (isOfMaterial || isInRoundFigures(sum, printed));
  const isOfSum =
    isOfSameSum(told, paper) ||
    (isRounded && told.sums.some(sum => paper.sums.some(printed => isAbout(sum, printed))));
  return [isOfDay, isOfSum, isOfMaterial].filter(Boolean).length > 1;
}

function mayBeOnePaper(one: Bought, other: Bought): boolean {
  const isOfSum = isOfSameSum(one, other);
  if (one.day !== other.day) {
    return one.isDated && other.isDated
      ? isDelivered(other, one) || isDelivered(one, other)
      : isOfSum && isOnPaper(other, one);
  }
  // A photo may have missed the end of the paper, but one line alone is also bought again.
  const isPart = (part: Bought, whole: Bought) =>
    part.materials.length > 1 && holdsAll(whole, part);
  return isOfSum || isPart(one, other) || isPart(other, one);
}

/** One device may have the shop's sign, and the other the firm that its receipt names. */
const isOfBoth = (one: Bought, other: Bought): boolean =>
  Boolean(one.elsewhere) !== Boolean(other.elsewhere) &&
  isOfSameSum(one, other) &&
  samePlace(one.place, other.place);

/** For the very sum, or where one has all of the other; who tells it again may also name another day. */
function mayBeToldAgain(one: Bought, other: Bought): boolean {
  // What ran out is bought again elsewhere; only a whole list is typed again under another shop.
  const isList = one.materials.length > 1 && boughtKey(one) === boughtKey(other);
  if (isOfOtherShop(one, other) && !isList && !isOfBoth(one, other)) return false;
  const isOfDay = one.day === other.day;
  // A siphon and two hoses may both have cost 600 ₽, and so may a filter the day after.
  const [first, ...more] = [one, other].flatMap(({materials}) => materials);
  const isSameLine = more.some(
    ({key, qty}) => key === first!.key || (qty === first!.qty && (isOfDay || qty !== 1)),
  );
  if (more.length === 1 && !isSameLine) return false;
  const isOfSum = isOfSameSum(one, other);
  if (!isOfDay) return isOfSum && isOnPaper(one, other);
  const isPart = (part: Bought, whole: Bought) =>
    holdsAll(whole, part) || holdsFigures(whole, part);
  return isOfSum || isPart(one, other) || isPart(other, one);
}

/** Of those that may be the same purchase the one of the nearest day, and of the nearest sum. */
export function likest<Other extends Bought>(one: Bought, others: readonly Other[]) {
  const distance = ({sums: [sum = 0]}: Other) => Math.abs(sum - (one.sums[0] ?? 0));
  const isElsewhere = ({place}: Other) => Number(place !== one.place);
  const [first] = others
    .filter(other => mayBeSame(one, other))
    .sort(
      (a, b) =>
        daysBetween(a.day, one.day) - daysBetween(b.day, one.day) ||
        distance(a) - distance(b) ||
        isElsewhere(a) - isElsewhere(b),
    );
  return first;
}

/** What was told of the paper, in one breath or in several of one day. */
export function toldOnPaper<Told extends Bought>(paper: Bought, told: readonly Told[]): Told[] {
  const first = likest(paper, told);
  if (!first) return [];
  const found = [first];
  let rest = without(paper, first);
  for (const one of told) {
    if (one === first || one.day !== first.day || rest.sums[0] === 0) continue;
    const next = without(rest, one);
    if (next.sums[0] !== 0 && !next.hasAll) continue;
    found.push(one);
    rest = next;
  }
  return found;
}

/** What a paper leaves for others, and whether it has all that was told. */
function without(paper: Bought, told: Bought): Bought & {hasAll: boolean} {
  const [whole, paid] = [paper, told].map(({sums: [sum = 0]}) => sum) as [Money, Money];
  const materials = [...paper.materials];
  const lacking = told.materials.filter(one => {
    const there = printedAs(one, materials);
    if (!there) return true;
    const {key, qty, amount} = there;
    const taken = key === one.key ? one : there;
    const rest = {key, qty: roundQty(qty - taken.qty), amount: amount - taken.amount};
    materials[materials.indexOf(there)] = rest;
    return rest.qty < 0 && !isAboutSame(taken.qty, qty);
  });
  return {...paper, sums: [whole - paid], materials, hasAll: lacking.length === 0};
}
