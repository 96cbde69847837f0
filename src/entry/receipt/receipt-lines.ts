import type {Money, Quantity} from '#/domain';
import {
  coilLength,
  countsAs,
  isFuel,
  isMeasure,
  isService,
  isTool,
  isFarOff,
  isInPacks,
  isWeighed,
  kopecksToInput,
  likelyPrice,
  lineAmount,
  namesOf,
  nearestKopeck,
  normalizeName,
  packSize,
  parseQty,
  priceDeviation,
  roundQty,
  sumKopecks,
  unitsAgree,
  usedIn,
} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import type {BoughtPack} from '#/recognition/bought-pack';
import {packAsBefore} from '#/recognition/bought-pack';
import {readLine} from '#/recognition/jobs/typed-lines';
import type {ReceiptItem} from '#/server/formats/receipts';
import {qtyToInput, readAmount, readQty, totalOrNone, typedQty} from '#/ui/numbers/typed-numbers';
import {unitMeant} from '#/widgets/materials/material-fields';

export interface ReceiptLine {
  key: number;
  name: string;
  /** The name on the paper, which he may change for a new material. */
  printed?: string;
  /** One of `UNIT_CHOICES`. */
  unit: string;
  /** The unit that was printed or said, when it is another. */
  docUnit: string | null;
  /** In which the quantity was typed; empty for one that was said or printed without a unit. */
  countedIn?: string;
  /** As typed, like the price and the packages. */
  qty: string;
  price: string;
  /** The line's sum on the document. */
  amount: Money;
  /**
   * What was paid for the line, however many they were: its total or nothing but its sum says so. 0 once he types a
   * price, null while nobody has named one.
   */
  paid?: Money | null;
  /** What so much of it usually costs, where he has named no price: its weight in a sum for all. */
  usual?: Money;
  confidence: number;
  /** "new", "skip", "expense" or the id of a material. */
  target: string;
  /** The kind of a new material. */
  consumable: boolean;
  /** The card that a new one isn't, as he has said. */
  unlike?: string;
  /** What one package holds, as long as the quantity is counted in packages. */
  perPack: number | null;
  packs: string;
  /** It is no purchase, but corrects one. */
  corrects?: {
    /** What stood there, as he says. */
    was?: Quantity | null;
    /** What one or all of it cost, as he says. */
    wasSum?: Money | null;
    /** So much went back to the shop. */
    isReturn?: boolean;
    /** Where he says that it went. */
    place?: PlaceId;
    /** Where it stands wrongly, as he says. */
    wrongly?: readonly PlaceId[];
    /** When he said so: what he had bought by then may not be booked yet. */
    toldAt?: string;
    /** The purchase that he went to correct: `qty` is what it is to have. */
    purchase?: string;
    /** The expense that he went to lower: a returned tool stands in no purchase. */
    expense?: string;
    /** What is to change there he hasn't said in figures. */
    isOpen?: boolean;
    /** Its price was wrong. */
    isPriced?: boolean;
  };
}

export interface Known extends Pick<ListedMaterial, 'id' | 'name' | 'unit' | 'other_names'> {
  avg_price?: Money;
  /** What its packs held before. */
  packs?: readonly BoughtPack[];
}

function receiptUnit(written: string): Pick<ReceiptLine, 'unit' | 'docUnit'> {
  const unit = unitMeant(written);
  return unit ? {unit, docUnit: null} : {unit: 'шт', docUnit: written.trim() || null};
}

/**
 * The server matched against the materials as they were at the capture: one may be gone since, or
 * have come with the receipt before. Gives the target for a line's match, name and ways to write its unit.
 */
function targetsAmong(materials: readonly Known[]) {
  const ids = new Set(materials.map(({id}) => id));
  const keys = materials.map(card => namesOf(card).map(normalizeName));
  return (match: string | null, name: string, units: readonly string[]): string => {
    if (match && ids.has(match)) return match;
    // Only the very name counts, and looking for similar ones for sixty lines takes long.
    const key = normalizeName(name);
    const [only, ...others] = materials.filter((_, index) => key && keys[index]!.includes(key));
    const isMeant = only && others.length === 0 && units.some(unit => unitsAgree(unit, only.unit));
    return isMeant ? only.id : 'new';
  };
}

/** Delivery and petrol are none of the material, unless once bought as such: sand may come «с доставкой». */
export const isExpense = ({name, avg_price}: Pick<Known, 'name' | 'avg_price'>): boolean =>
  (isService(name) || isFuel(name)) && !avg_price;

const priceBySum = (amount: Money, qty: Quantity): Money => nearestKopeck(amount / qty);

/** `printed` is the document's total: where the lines' sums make it, they were paid, whatever the prices say. */
export function receiptLines(
  items: readonly ReceiptItem[],
  materials: readonly Known[],
  isPackage: boolean,
  printed: Money | null = null,
): ReceiptLine[] {
  const targetOf = targetsAmong(materials);
  const sum = items.reduce((total, {amount}) => total + amount, 0);
  const isPaidBySum = Boolean(printed) && Math.abs(printed! - sum) <= items.length;
  return items.map(({name, qty, confidence, ...item}, key) => {
    const written = receiptUnit(item.unit);
    const docUnit = written.docUnit ?? written.unit;
    const measure = usedIn({name, unit: item.unit});
    const units = measure ? {unit: measure, docUnit} : written;
    const booked = roundQty(qty);
    // Six lamps that were read as 6000 don't cost 15 kopecks each.
    const {price: read, amount} = item;
    const isMisread = read && amount % read === 0 && isFarOff(booked * read, amount);
    const isPaid = isPaidBySum || (read === null && amount > 0);
    const isBySum = isPaid && booked > 0 && !(amount && isMisread);
    const price = isBySum ? priceBySum(amount, booked) : read;
    const line = {
      key,
      name,
      printed: name,
      ...units,
      ...(item.unit.trim() === '' && {countedIn: ''}),
      qty: qtyToInput(booked),
      price: price === null ? '' : kopecksToInput(price),
      amount,
      ...(isPaid && {paid: amount}),
      ...(item.usual_price && {usual: booked * item.usual_price}),
      confidence,
      target: 'new',
      consumable: false,
      perPack: isPackage ? qty : null,
      packs: '1',
      ...(item.is_correction && {
        corrects: {was: item.was_qty ?? null, ...(item.was_sum && {wasSum: item.was_sum})},
      }),
    };
    const known = targetOf(item.material_match, name, [item.unit, written.unit, units.unit]);
    const card = materials.find(({id}) => id === known);
    const target = isExpense(card ?? {name}) || (!card && isTool(name)) ? 'expense' : known;
    return onCard(line, target, materials);
  });
}

/**
 * A line whose material was merged or removed meanwhile is one without a match again. A new one
 * takes its very card if that has come since `before`; an older one the user has turned down.
 */
export function withLiveTargets(
  lines: readonly ReceiptLine[],
  materials: readonly Known[],
  before: readonly Known[],
): ReceiptLine[] {
  const oldIds = new Set(before.map(({id}) => id));
  const amongAll = targetsAmong(materials);
  const amongAdded = targetsAmong(materials.filter(({id}) => !oldIds.has(id)));
  return lines.map(line => {
    if (line.target === 'skip' || line.target === 'expense') return line;
    const targetOf = line.target === 'new' ? amongAdded : amongAll;
    const target = targetOf(line.target, line.name, [line.docUnit ?? line.unit, line.unit]);
    return target === line.target ? line : onCard(line, target, materials);
  });
}

/** On his object an owner repays the purchase, and hears of no other expense. A drill stays the crew's. */
export function repaidLines(lines: readonly ReceiptLine[]): ReceiptLine[] {
  const isRepaid = ({target, name}: ReceiptLine) => target === 'expense' && !isTool(name);
  return lines.map(line => (isRepaid(line) ? {...line, target: 'new'} : line));
}

export function takenLines(lines: readonly ReceiptLine[]): ReceiptLine[] {
  return lines.filter(line => line.target !== 'skip' && !line.corrects);
}

/** Nothing of it was bought: it corrects what stands in the books. */
export const isCorrection = (lines: readonly ReceiptLine[]): boolean =>
  takenLines(lines).length === 0 && lines.some(({corrects}) => corrects);

/**
 * Three for 100 ₽ cost 33,33 ₽ each, and no price makes them 100 again. So a line counts with its sum on the
 * document as long as its price comes from that.
 */
export function paidForLine(line: ReceiptLine): Money {
  const read = readLine(line);
  if (!read) return 0;
  const isPricedBySum = read.qty > 0 && priceBySum(line.amount, read.qty) === read.price;
  return isPricedBySum ? line.amount : lineAmount(read.qty, read.price);
}

/**
 * The printed total, where the lines make it: a kopeck a line is left to the document's own rounding, and for cash the
 * shop rounds the kopecks off. Null for a sum that money can't hold.
 */
export function paidFor(lines: readonly ReceiptLine[], printed: Money | null): Money | null {
  const sum = totalOrNone(() => sumKopecks(lines.map(paidForLine)));
  if (!printed || sum === null) return sum;
  // They come off the goods: delivery keeps its price.
  const hasGoods = lines.some(line => line.target !== 'expense' && paidForLine(line) >= 1_00);
  const isRoundedOff = hasGoods && printed === sum - (sum % 1_00);
  return isRoundedOff || Math.abs(printed - sum) <= lines.length ? printed : sum;
}

export const qtyOf = ({qty}: ReceiptLine): Quantity => typedQty(qty);

/** Another quantity for the same sum. */
export function spread(
  line: ReceiptLine,
  qty: Quantity,
  amount = paidForLine(line) || line.amount,
): Partial<ReceiptLine> {
  return {qty: qtyToInput(qty), amount, price: kopecksToInput(priceBySum(amount, qty))};
}

/** Whether the card's material can cost so much; false where no price of it is known. */
const isUsualPrice = (price: Money, card: Known | undefined): boolean =>
  price > 0 && Boolean(card?.avg_price) && likelyPrice(price, [card!.avg_price!]) === null;

/** By more than twice: a tin is no bucket. */
const isPricedApart = (price: Money, {avg_price = 0}: Known): boolean =>
  priceDeviation(Math.min(price, avg_price), [Math.max(price, avg_price)]) !== null;

/** Puts the line on a card: on one that is kept in kilos four sacks of 25 kg are 100, on any other four again. */
export function onCard(old: ReceiptLine, target: string, materials: readonly Known[]): ReceiptLine {
  const typed = readQty(old.qty).value ?? 0;
  if (old.corrects && typed === 0) {
    // A price that is corrected alone is that of one sack.
    const one = old.perPack || 1;
    const sum = nearestKopeck((readAmount(old.price).value ?? 0) * one);
    const priced = onCard({...old, qty: qtyToInput(one), amount: sum}, target, materials);
    return {...priced, qty: old.qty, amount: old.amount};
  }
  const isByName = old.perPack !== null && Boolean(old.countedIn);
  const packs = isByName ? roundQty(typed / old.perPack!) : typed;
  const asPrinted = isByName && {
    ...spread(old, packs),
    countedIn: undefined,
    perPack: null,
    packs: '1',
  };
  const line = {...old, ...asPrinted, target};
  if (line.countedIn !== undefined || line.perPack !== null || !isInPacks(unitOf(line)))
    return line;
  const card = materials.find(({id}) => id === target);
  const unit = card?.unit ?? line.unit;
  const price = priceBySum(line.amount, packs);
  const pieces = packSize(line.name, 'шт');
  // «Клемма WAGO 50шт» at the price of fifty is a pack. Of a new one the user is asked.
  const isPackOfPieces =
    pieces !== null && !isUsualPrice(price, card) && isUsualPrice(price / pieces, card);
  if (countsAs(unitOf(line), unit) && !isPackOfPieces) return line;
  const before = packAsBefore(card?.packs, line.name);
  // Without a price it passes for a coil where the last one was.
  const isComparable = price > 0 && Boolean(card?.avg_price);
  const isCoil =
    isComparable || before !== null
      ? (length: number) => !isComparable || isUsualPrice(price / length, card)
      : undefined;
  const coil = unitsAgree('м', unit) ? coilLength(line.name, unitOf(line), isCoil) : null;
  const printed = packSize(line.name, unit) ?? coil;
  const usual = (card && packSize(card.name, unit)) ?? before;
  // Shops print «шт» for packs, too, and for metres cut off a coil: the price tells.
  const isCutOff = !printed && usual && !isWeighed(unit) && !isUsualPrice(price / usual, card);
  const isPiece = isUsualPrice(price, card) && (isCutOff || !isMeasure(unit));
  // What is corrected may have had a wrong price.
  const isUsual = old.corrects || !usual || !card || !isPricedApart(price / usual, card);
  const perPack = isPiece || unitsAgree('уп', unit) ? 1 : (printed ?? (isUsual ? usual : null));
  const qty = roundQty(packs * (perPack ?? 0));
  const isPriced = (readAmount(line.price).value ?? 0) > 0;
  if (qty <= 0 || (isPriced && line.amount <= 0)) return line;
  return {...line, ...spread(line, qty), countedIn: unit, perPack, packs: line.qty};
}

/** Whether the line's price can be that of the card: a corner of a skirting costs over twice as much as one of a pipe. */
export function canBe(line: ReceiptLine, card: Known): boolean {
  const taken = onCard(line, card.id, [card]);
  const price = readAmount(taken.price).value ?? 0;
  return !countsAs(unitOf(taken), card.unit) || !isPricedApart(price, card);
}

/** In which the quantity counts. */
export const unitOf = ({countedIn, docUnit, unit}: ReceiptLine): string =>
  countedIn ?? docUnit ?? unit;

export const isRecounted = ({countedIn, docUnit, unit}: ReceiptLine): boolean =>
  Boolean(countedIn) && !countsAs(docUnit ?? unit, countedIn!);

/** Another quantity leaves a line its sum, if that was paid: 13 sticks at 348 ₽ are 52 m at 87 ₽. */
export function recounted(
  line: ReceiptLine,
  typed: string,
  countedIn: string | undefined,
): Partial<ReceiptLine> {
  const qty = typedQty(typed);
  const amount = line.paid || (isRecounted({...line, countedIn}) ? line.amount : 0);
  return {...(amount > 0 && qty > 0 && spread(line, qty, amount)), qty: typed, countedIn};
}

const packsIn = ({qty, perPack}: ReceiptLine): number => (readQty(qty).value ?? 0) / (perPack || 1);

/** Whoever types a price has another sum in mind. */
export const atPrice = (price: string): Partial<ReceiptLine> => ({price, paid: 0});

/** No price stands on a photographed package, and the user knows that of a whole one. */
export const packPrice = (line: ReceiptLine): Money =>
  nearestKopeck(paidForLine(line) / (packsIn(line) || 1));

export function atPackPrice(line: ReceiptLine, price: Money): Partial<ReceiptLine> {
  const qty = readQty(line.qty).value ?? 0;
  return qty > 0 ? {...spread(line, qty, nearestKopeck(price * packsIn(line))), paid: 0} : {};
}

/** Another number of packages: each costs as before, unless what was paid for all of them is known. */
export function withPacks(line: ReceiptLine, packs: string): Partial<ReceiptLine> {
  const qty = packQty(line.perPack ?? 1, packs);
  if (qty === null) return {packs};
  const now = {...line, qty};
  const amount = line.paid || nearestKopeck(packPrice(line) * packsIn(now));
  return {packs, qty, ...(amount > 0 && spread(now, readQty(qty).value!, amount))};
}

/** The text of the quantity that so many packages hold; null while their number doesn't read. */
export function packQty(perPack: number, packs: string): string | null {
  const count = parseQty(packs);
  return count !== null && count > 0 ? qtyToInput(roundQty(perPack * count)) : null;
}
