import {and, desc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {countsAs, kopecksToInput, localDay, nearestKopeck, roundQty} from '#/domain';
import {isUndoAsked} from '#/ledger/crews/record-status';
import type {Material} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {samePlace} from '#/ledger/stock/places';
import {standing} from '#/ledger/trash/versions';
import {isWhole, misplacedPurchases} from '#/recognition/voice/misplaced-purchase';
import {boughtBefore} from '#/recognition/voice/told-earlier';
import {correctsPriceOnly} from '#/recognition/voice/told-for-all';
import {changedLine} from '#/ui/kit/line-key';
import {qtyToInput, readAmount, readQty, typedQty} from '#/ui/numbers/typed-numbers';
import {isBeingDeleted} from '#/ui/undo/pending-delete';
import type {ReceiptLine} from './receipt-lines';
import {unitOf} from './receipt-lines';

interface Bought {
  purchase: string;
  day: string;
  was: Quantity;
  price: Money;
  /** Of all of it. */
  cost: Money;
  /** Where it went. */
  place?: PlaceId;
}

/** Of a material a purchase has so much at a price, and is to have another quantity or price. */
export interface Correction extends Bought {
  is: Quantity;
  priced: Money;
  /** Only he can tell what is to change there. */
  isOpen?: boolean;
  /** It still stands on the object that he has called wrong, and belongs here. */
  to?: PlaceId;
}

export const isCorrected = ({was, is, price, priced, isOpen, to}: Correction): boolean =>
  was === is && price === priced && !isOpen && !to;

/** The line of who goes to correct that purchase. */
export const begunAt = (
  {purchase, is, price, priced, isOpen}: Correction,
  line: ReceiptLine,
  countedIn: string,
): ReceiptLine => ({
  ...line,
  ...{qty: qtyToInput(is), price: kopecksToInput(priced), countedIn},
  corrects: {...line.corrects, purchase, isOpen, ...(price !== priced && {isPriced: true})},
});

/** «Линолеум и клей брал не в офис»: only he can tell what is to change, and his next save of the purchase is right. */
const namesNoFigure = ({corrects, qty, price, paid}: ReceiptLine): boolean =>
  corrects !== undefined &&
  !corrects.isReturn &&
  !corrects.was &&
  !paid &&
  !readQty(qty).value &&
  !readAmount(price).value;

/** What is changed on a line; who goes to a purchase for one without a figure goes there for all such lines of it. */
export function withChanged(
  db: Database,
  lines: readonly ReceiptLine[],
  key: number,
  changed: Partial<ReceiptLine>,
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  day: string,
): ReceiptLine[] {
  const purchase = changed.corrects?.purchase;
  const isOfAll = purchase && lines.some(line => line.key === key && namesNoFigure(line));
  return changedLine(lines, key, changed).map(line => {
    if (!isOfAll || line.key === key || line.target === 'skip' || !namesNoFigure(line)) return line;
    const unit = unitAmong(materials, line);
    const found = correctionOf(db, line, unit, day);
    return found?.purchase === purchase ? begunAt(found, line, unit) : line;
  });
}

const unitAmong = (
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  {target, unit}: ReceiptLine,
): string => materials.find(({id}) => id === target)?.unit ?? unit;

/** The latest first. What a customer has brought goes back to no shop. */
function purchasesWith(db: Database, material: string, isReturn = false): Bought[] {
  const {id, doc_date, created_at, deleted_at, is_customer_supplied, object_id} = purchases;
  const {qty, price} = purchaseItems;
  return db
    .select({
      ...{purchase: id, day: doc_date, place: object_id},
      was: sql<Quantity>`round(sum(${qty}), 3)`,
      price: sql<Money>`cast(round(sum(${qty} * ${price}) / sum(${qty})) as integer)`,
      cost: sql<Money>`cast(round(sum(${qty} * ${price})) as integer)`,
    })
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, id))
    .where(
      and(
        eq(purchaseItems.material_id, material),
        isNull(deleted_at),
        isNull(purchaseItems.deleted_at),
        isReturn ? eq(is_customer_supplied, false) : undefined,
      ),
    )
    .groupBy(id)
    .orderBy(desc(doc_date), desc(created_at))
    .all()
    .filter(one => !isBeingDeleted(one.purchase));
}

/** «Чек был не Лене, а Серёге» names none of its materials. */
export const isOfWhole = ({name, target}: ReceiptLine): boolean =>
  target === 'new' && isWhole({name, material_match: null});

/** He may mean what he told or photographed before, which is to be booked first. */
export function boughtFirst(db: Database, line: ReceiptLine) {
  const {target, name, corrects = {}} = line;
  if (!corrects.toldAt || corrects.purchase || isOfWhole(line)) return undefined;
  const material_match = target === 'new' ? null : target;
  return boughtBefore(db, {name, material_match}, corrects.toldAt);
}

/** Whether a part of what he names as the total of the day stands there, or is to be booked first. */
export const hasPart = (db: Database, line: ReceiptLine, day: string): boolean =>
  Boolean(boughtFirst(db, line)) ||
  purchasesWith(db, line.target).some(one => one.day === day && one.place === line.corrects?.place);

const packsOf = ({qty, perPack}: ReceiptLine): Quantity =>
  roundQty((readQty(qty).value ?? 0) / (perPack ?? 1));

/** «Не по тысяче двести» or «не за девять шестьсот»: whether one of that purchase cost so much, or all of it. */
function oldSumIsOf({corrects, perPack}: ReceiptLine, {was, price}: Bought): 'one' | 'all' | null {
  const costOne = (qty: Quantity) => nearestKopeck((corrects?.wasSum ?? 0) / qty) === price;
  if (!corrects?.wasSum) return null;
  if (costOne(perPack ?? 1)) return 'one';
  return costOne(was) ? 'all' : null;
}

/** What one is to cost. A sum without a number is that of all, unless the old one was a price. */
function toldPrice(line: ReceiptLine, isCounted: boolean, found: Bought): Money {
  const {amount, perPack, corrects} = line;
  const price = readAmount(line.price).value ?? 0;
  const old = oldSumIsOf(line, found);
  const packs = packsOf(line);
  const isOfAll = old === 'all' && (packs === 0 || (packs === 1 && !corrects?.was));
  if (amount > 0 && (isOfAll || (packs === 0 && price === 0))) {
    return nearestKopeck(amount / (old === 'one' ? (perPack ?? 1) : found.was));
  }
  // That of a can of which nobody knows what it holds is none of a litre.
  return isCounted || old === 'one' ? price : 0;
}

/** Of several he has to find it himself, until one has moved. */
function misplacedWhole(db: Database, {corrects}: ReceiptLine, day: string): Correction | null {
  const {place, wrongly = [], wasSum, toldAt} = corrects ?? {};
  const known = misplacedPurchases(db, {wrongly, sum: wasSum, toldAt}, day);
  const found = known.find(one => one.isMoved) ?? (known.length === 1 ? known[0] : undefined);
  if (!found) return null;
  const {isMoved, isGone, ...meant} = found;
  const figures = {was: 0, is: 0, price: 0, priced: 0, cost: 0};
  return {...meant, ...figures, ...(!isMoved && !isGone && {isOpen: true, to: place})};
}

/**
 * Of several purchases it means the last with the old quantity or price that he names, for the object that he names if
 * one was. Its figures are filled in where the old one stands there, or where so much can have gone back.
 */
export function correctionOf(
  db: Database,
  line: ReceiptLine,
  unit: string,
  day: string,
): Correction | null {
  if (boughtFirst(db, line)) return null;
  if (isOfWhole(line)) return misplacedWhole(db, line, day);
  const {purchase, was, isReturn, place, wrongly = [], isOpen} = line.corrects ?? {};
  const isWrong = (one: Bought) => wrongly.some(place => samePlace(place, one.place));
  const qty = typedQty(line.qty);
  const said = readAmount(line.price).value ?? 0;
  const known = purchasesWith(db, line.target, isReturn).map(one =>
    isWrong(one) ? {...one, to: place} : one,
  );
  if (purchase) {
    // Of a split one, the part with the material.
    const ids = standing(db, 'purchase', [purchase]);
    const [id = purchase] = ids;
    // All of it may have gone back, and the purchase with it.
    const gone = {purchase: id, day, was: 0, price: said, cost: 0};
    const now = known.find(one => ids.includes(one.purchase)) ?? gone;
    // Whatever he has typed there is right.
    if (id !== purchase) return {...now, is: now.was, priced: now.price};
    return {...now, is: qty, priced: said || now.price, isOpen};
  }
  const isCounted = countsAs(unitOf(line), unit);
  const old = was && isCounted ? roundQty(was * (line.perPack ?? 1)) : null;
  const isMeant = (one: Bought) => (isReturn ? one.was >= qty : one.was === old);
  const isThere = (one: Bought) => !place || one.place === place;
  // Another customer's cost the same.
  const hadPrice = (one: Bought) => isThere(one) && oldSumIsOf(line, one) !== null;
  const signs = [
    (one: Bought) => isMeant(one) && isWrong(one),
    isWrong,
    (one: Bought) => isMeant(one) && isThere(one),
    isMeant,
    hadPrice,
    isThere,
    () => true,
  ];
  const until = known.filter(one => one.day <= day);
  const found = signs.flatMap(sign => until.find(sign) ?? [])[0];
  if (!found) return null;
  const price = isReturn ? 0 : toldPrice(line, isCounted, found);
  // «Пены два баллона я не брал» is told without a figure, as are «кабель был по девяносто» and «не Вере, а Тамаре».
  const isNone = isMeant(found) && (!found.place || isThere(found));
  const isPriceOnly = correctsPriceOnly(
    {qty: packsOf(line), was, price: price || null},
    found.price,
  );
  const isTold = (qty > 0 && !isPriceOnly) || (!isReturn && price === 0 && isNone);
  // Without the old figure the new one may be that of several, and another customer's may have been right.
  const ofDay = until.filter(one => one.day === found.day && isThere(one));
  const isOnly = ofDay.length === 1 && ofDay[0] === found;
  const isKnown = isMeant(found) || (!was && !isReturn && isOnly);
  const hasFigure = isKnown && isTold && isCounted;
  const isPriced = (isKnown || hadPrice(found)) && price > 0;
  const is = isReturn ? roundQty(found.was - qty) : qty;
  return {
    ...found,
    is: hasFigure ? is : found.was,
    priced: isPriced ? price : found.price,
    isOpen: !hasFigure && !isPriced,
  };
}

/** The last day on which just so much was taken off a purchase: what went back was told, or photographed before. */
export function returnedOn(
  db: Database,
  {corrects, qty, target}: ReceiptLine,
  day: string,
): string | null {
  if (!corrects?.isReturn || corrects.purchase) return null;
  // All versions of a purchase were made when the first one was.
  const taken = db.values<[string]>(sql`
    SELECT gone_at FROM (
      SELECT whole.deleted_at AS gone_at, sum(qty) - lead(sum(qty), 1, 0) OVER (
        PARTITION BY whole.created_at ORDER BY whole.deleted_at IS NULL, whole.deleted_at) AS less
      FROM purchase_items line JOIN purchases whole ON whole.id = purchase_id
      WHERE material_id = ${target} AND line.deleted_at IS whole.deleted_at AND doc_date <= ${day}
      GROUP BY whole.created_at, whole.deleted_at)
    WHERE gone_at IS NOT NULL AND round(less, 3) = ${readQty(qty).value} ORDER BY gone_at`);
  const last = taken.flat().map(localDay).at(-1);
  return last && last >= day ? last : null;
}

/** He went to the purchase, and has asked its owner to undo the acceptance. */
export const isLeftToOwner = (db: Database, {corrects}: ReceiptLine): boolean =>
  corrects?.purchase !== undefined && isUndoAsked(db, 'purchases', corrects.purchase);

export const hasCard = ({target}: ReceiptLine): boolean => target !== 'new' && target !== 'expense';

/** He went to the expense of a returned tool, and has deleted it or saved what is left of it. */
export function isExpenseLowered(db: Database, line: ReceiptLine): boolean {
  const expense = line.corrects?.expense;
  if (!expense || hasCard(line)) return false;
  return isBeingDeleted(expense) || !standing(db, 'cash', [expense]).includes(expense);
}

/** The lines whose correction doesn't stand in the books yet. */
export function openCorrections(
  db: Database,
  lines: readonly ReceiptLine[],
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  day: string,
): ReceiptLine[] {
  return lines.filter(line => {
    if (!line.corrects || line.target === 'skip' || isLeftToOwner(db, line)) return false;
    if (isExpenseLowered(db, line)) return false;
    const found = correctionOf(db, line, unitAmong(materials, line), day);
    return !found || !isCorrected(found);
  });
}
