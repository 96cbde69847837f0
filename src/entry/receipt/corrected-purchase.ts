import {and, asc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {
  countsAs,
  isMeasure,
  kopecksToInput,
  localDay,
  nearestKopeck,
  roundQty,
  totalQty,
} from '#/domain';
import type {Material} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty} from '#/ledger/stock/places';
import {standing} from '#/ledger/trash/versions';
import {countedPack} from '#/recognition/bought-pack';
import {boughtBefore} from '#/recognition/voice/told-earlier';
import {qtyToInput, readAmount, readQty} from '#/ui/numbers/typed-numbers';
import {isBeingDeleted} from '#/ui/undo/pending-delete';
import type {ReceiptLine} from './receipt-lines';
import {unitOf} from './receipt-lines';

interface Bought {
  purchase: string;
  day: string;
  was: Quantity;
  price: Money;
  /** Where it went. */
  place?: PlaceId;
  made_at?: string;
}

/** Of a material a purchase has so much at a price, and is to have another quantity or price. */
export interface Correction extends Bought {
  is: Quantity;
  priced: Money;
  /** It went elsewhere, or on another day. */
  isMisplaced?: boolean;
  /** The sum of all that was bought there on that day, where he corrects that. */
  ofDay?: Quantity;
  /** So much of what went back came from another purchase. */
  left?: Quantity;
}

export const isCorrected = ({was, is, price, priced, isMisplaced}: Correction): boolean =>
  was === is && price === priced && !isMisplaced;

/** The line of who goes to correct that purchase. */
export const begunAt = (
  {purchase, is, priced, isMisplaced, left}: Correction,
  line: ReceiptLine,
  countedIn: string,
): ReceiptLine => ({
  ...line,
  ...{qty: qtyToInput(is), price: kopecksToInput(priced), countedIn},
  corrects: {...line.corrects, purchase, isMisplaced, left},
});

/** What a customer has brought goes back to no shop. */
function purchasesWith(db: Database, material: string, isReturn = false): Bought[] {
  const {id, doc_date, created_at, deleted_at, is_customer_supplied, object_id} = purchases;
  const {qty, price} = purchaseItems;
  return db
    .select({
      ...{purchase: id, day: doc_date, place: object_id, made_at: created_at},
      was: sql<Quantity>`round(sum(${qty}), 3)`,
      price: sql<Money>`cast(round(sum(${qty} * ${price}) / sum(${qty})) as integer)`,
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
    .orderBy(asc(doc_date), asc(created_at))
    .all()
    .filter(one => !isBeingDeleted(one.purchase));
}

/** All that one place got on one day. */
const boughtWith = ({day, place}: Pick<Bought, 'day' | 'place'>, known: readonly Bought[]) =>
  totalQty(known.flatMap(one => (one.day === day && one.place === place ? {qty: one.was} : [])));

/** Of what he names as the total of the day this much stands there, counted as he does. */
export const boughtOfTotal = (
  db: Database,
  {target, perPack}: ReceiptLine,
  day: string,
  place: PlaceId,
): Quantity => boughtWith({day, place}, purchasesWith(db, target)) / (perPack ?? 1);

/**
 * Of several purchases goods went back from one with so much, for that object, at the price he names, where so much still
 * lies.
 */
function returnedFrom(
  db: Database,
  material: string,
  known: readonly Bought[],
  {qty, price, at}: {qty: Quantity; price: Money; at?: PlaceId},
): Bought | undefined {
  const signs = [
    (one: Bought) => one.was >= qty,
    (one: Bought) => !at || one.place === at,
    (one: Bought) => one.price === price,
    ({place = null}: Bought) => placeQty(db, material, place).own >= qty,
  ];
  const likely = signs.reduce((left, sign) => {
    const those = left.filter(sign);
    return those.length > 0 ? those : left;
  }, known);
  return likely.at(-1);
}

/** Whether an earlier version of the purchase had so much of it. All versions were made when the first one was. */
function hadBefore(db: Database, {purchase}: Bought, material: string, qty: Quantity): boolean {
  const had = db.values<[Quantity]>(sql`
    SELECT round(sum(qty), 3) FROM purchases whole JOIN purchase_items line ON purchase_id = whole.id
    WHERE whole.created_at = (SELECT created_at FROM purchases WHERE id = ${purchase})
      AND whole.deleted_at IS NOT NULL AND line.deleted_at IS whole.deleted_at
      AND material_id = ${material} GROUP BY whole.id`);
  return had.flat().includes(qty);
}

/** What a unit of it is to cost, where he has told no price. */
function priceOf(db: Database, line: ReceiptLine, found: Bought, is: Quantity): Money {
  if (line.paid && !readQty(line.qty).value) return nearestKopeck(line.paid / found.was);
  const isContent = is > 0 && isMeasure(unitOf(line)) && !line.perPack;
  const pack = isContent ? countedPack(db, found.purchase, line.target) : null;
  // The coil was shorter, and cost what was paid for it. «Не двести метров, а триста», of two coils, is a third one.
  const isPaid = pack !== null && (pack === found.was || !Number.isInteger(is / pack));
  return isPaid ? nearestKopeck((found.was * found.price) / is) : found.price;
}

/** He may mean what he told or photographed before, which is to be booked first. */
export const boughtFirst = (db: Database, {target, name, corrects = {}}: ReceiptLine) =>
  corrects.toldAt && !corrects.purchase
    ? boughtBefore(db, {name, material_match: target === 'new' ? null : target}, corrects.toldAt)
    : undefined;

/** Whether a part of what he names as the total of the day stands there, or is to be booked first. */
export const hasPart = (db: Database, line: ReceiptLine, day: string): boolean =>
  Boolean(boughtFirst(db, line)) || boughtOfTotal(db, line, day, line.corrects?.place ?? null) > 0;

/** What was to be its part has gone elsewhere since, and the total of the day is a purchase of its own. */
export function isAlone(db: Database, line: ReceiptLine, day: string): boolean {
  const {isTotal, purchase, toldAt = ''} = line.corrects ?? {};
  if (!isTotal || purchase || hasPart(db, line, day)) return false;
  return purchasesWith(db, line.target).some(({made_at = ''}) => made_at > toldAt);
}

/**
 * Of several purchases it means the one of the quantity he names; where he names none, or none that the card can
 * count, the last.
 */
export function correctionOf(
  db: Database,
  line: ReceiptLine,
  unit: string,
  day: string,
): Correction | null {
  if (boughtFirst(db, line)) return null;
  const {purchase, was, isTotal, isReturn, place, isMisplaced, left} = line.corrects ?? {};
  const qty = roundQty(readQty(line.qty).value ?? 0);
  const said = readAmount(line.price).value ?? 0;
  const isElsewhere = (found: Bought) => !isReturn && Boolean(place) && found.place !== place;
  const known = purchasesWith(db, line.target, isReturn);
  if (purchase) {
    const versions = standing(db, 'purchase', [purchase]);
    const [id = purchase] = versions;
    // It may have been parted between two places.
    const parts = known.filter(one => versions.includes(one.purchase));
    const [part = {purchase: id, day, was: 0, price: said}] = parts;
    const now = parts.find(one => one.place === place) ?? part;
    const isSame = now.purchase === purchase;
    // Whatever he has typed there is right. All of it may have gone back, and the purchase with it.
    const isTyped = !isSame && versions.length === 1;
    const begun = {
      ...now,
      is: isTyped ? now.was : qty,
      priced: isTyped ? now.price : said || now.price,
      isMisplaced: isMisplaced && (isSame || isElsewhere(now)),
    };
    if (!left || !isCorrected(begun)) return begun;
    const rest = {...line, qty: qtyToInput(left), corrects: {isReturn, place}};
    return correctionOf(db, rest, unit, day);
  }
  const until = known.filter(one => one.day <= day);
  if (isReturn) {
    const found = returnedFrom(db, line.target, until, {qty, price: said, at: place});
    if (!found) return null;
    const more = roundQty(found.was - qty);
    const figures = {is: Math.max(0, more), priced: found.price, left: Math.max(0, -more)};
    // How many went back only he knows, where he has named no number.
    return {...found, ...figures, isMisplaced: qty === 0};
  }
  const named = isTotal ? boughtOfTotal(db, line, day, place ?? null) : was;
  // He has thrown away what it was to be the total with.
  if (isTotal && !named) return null;
  const isWithoutFigures = qty + said + (line.paid ?? 0) === 0;
  // «Пены два баллона я не брал.»
  const isNone = isWithoutFigures && Boolean(was);
  // «Клей я взял не в офис, а Оле» is no matter of figures.
  const isOfPlace = isWithoutFigures && !isNone;
  const corrected = (found: Bought, changed: Quantity): Correction => {
    // «Кабель был не по девяносто» leaves the quantity, and so does «вышел не на три тысячи».
    const is = qty > 0 || isNone ? changed : found.was;
    const priced = said || priceOf(db, line, found, is);
    // It may have gone there with the rest of its receipt.
    const isMisplaced = isOfPlace
      ? !place || until.some(isElsewhere)
      : !isNone && isElsewhere(found);
    return {...found, is, priced, isMisplaced};
  };
  // Of equal parts for several objects it is the one that lies elsewhere.
  const astray = until.filter(one => isOfPlace && one.day === day && isElsewhere(one));
  // It may have been another sort: what another customer got days ago is none of it.
  const isOthers = (one: Bought) => one.place && one.day !== day && isElsewhere(one);
  const likely = until.filter(one => isOfPlace || !isOthers(one));
  const last = astray.at(-1) ?? likely.at(-1);
  if (named && countsAs(unitOf(line), unit)) {
    const old = roundQty(named * (line.perPack ?? 1));
    // What was bought in two parts, or booked twice, he tells as one.
    const isMeant = (one: Bought) =>
      one.was === old || (boughtWith(one, until) === old && one.was + qty >= old);
    const meant = until.filter(isMeant);
    // As much may have gone to another object on that day.
    const there = meant.filter(one => one.day === meant.at(-1)?.day && one.place === place);
    const found = there.at(-1) ?? meant.at(-1);
    const ofDay = found?.was === old ? undefined : old;
    if (found) return {...corrected(found, roundQty(found.was + qty - old)), ofDay};
    if (last?.was === qty) return corrected(last, qty);
    if (!last || last.was > old || !hadBefore(db, last, line.target, old)) return null;
    // What went back to the shop since stays there.
    return corrected(last, Math.max(0, roundQty(last.was + qty - old)));
  }
  // Not one sack but two are 60 kilos where 30 stand.
  return last ? corrected(last, named ? roundQty((last.was * qty) / named) : qty) : null;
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

/** The lines whose correction doesn't stand in the books yet. */
export function openCorrections(
  db: Database,
  lines: readonly ReceiptLine[],
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  day: string,
): ReceiptLine[] {
  return lines.filter(line => {
    if (!line.corrects || line.target === 'skip') return false;
    const unit = materials.find(({id}) => id === line.target)?.unit ?? line.unit;
    const found = correctionOf(db, line, unit, day);
    return !found || !isCorrected(found);
  });
}
