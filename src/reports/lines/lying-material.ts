import {and, between, eq, gt, isNull, max, sql} from 'drizzle-orm';
import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import {materials, outputs, purchaseItems, purchases, writeoffs} from '#/db/schema/ledger';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import type {Money, Period, Quantity} from '#/domain';
import {
  alikeMaterials,
  bookDay,
  countsAs,
  customerZone,
  dayFrom,
  daysSince,
  factLines,
  formatRub,
  groupBy,
  isWeighed,
  isWorthReminding,
  localNoon,
  qtyWithUnit,
  roundQty,
  sumKopecks,
  totalQty,
  unitsAgree,
  worksInSum,
} from '#/domain';
import {periodWriteoffs} from '#/ledger/bills/period-writeoffs';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {awaitedFromCustomer, isWished} from '#/ledger/buying/buy-list';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {recordOrigins} from '#/ledger/crews/origins';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {isPutInBy, putsInNone} from '#/ledger/output/put-in';
import {placesBefore} from '#/ledger/past/history';
import {placeInOrder} from '#/ledger/past/records';
import {worksWithOwnNorm} from '#/ledger/prices/norms';
import {
  lyingInstead,
  heldStock,
  isAskedAfter,
  lyingStock,
  unpricedAmong,
} from '#/ledger/stock/lying-stock';
import {overdrawnOn} from '#/ledger/stock/overdrawn';
import type {StockLine} from '#/ledger/stock/warehouse';
import {objectStock, objectStockValue, stockValues, warehouseStock} from '#/ledger/stock/warehouse';
import {worksDone} from './period-model';
import {boughtByCustomer} from './told-of-customer';

/** Material that may have been used up without a word, and where that is said. */
export interface LyingMaterial {
  text: string;
  /** The material in its brackets, which a list beside it may name already. */
  names?: string;
  way: {label: string; route: Href};
}

/** Few works have norms that write their material off by themselves. */
export function lyingMaterial(db: Database, objectId: string, period: Period): LyingMaterial[] {
  // Comes first: who writes off what lies there has the one that was used twice on the bill.
  const namesake = isAskedAfter(db, objectId) ? usedInstead(db, objectId, period, true) : null;
  const ofCustomer = usedInstead(db, objectId, period);
  const free = freeMaterial(db, objectId, period);
  const stored = storedMaterial(db, objectId, period);
  const own = [namesake, ofCustomer, free, stored].filter(one => one !== null);
  return [...own, ...heldMaterial(db, objectId)];
}

/** A crew may send its work without the material that it was handed for it. */
function heldMaterial(db: Database, objectId: string): LyingMaterial[] {
  const crews = readBrigadeMap(db).get(objectId) ?? [];
  const presentCrew = (id: string) =>
    crews.find(crew => crewsOfPerson(db, crew.id).includes(id))?.id ?? id;
  const byCrew = groupBy(heldStock(db, objectId), line => presentCrew(line.member_id));
  return [...byCrew].flatMap(([id, held]) => {
    // Who has joined again may hold the same material twice.
    const value = sumKopecks(held.map(line => objectStockValue(db, objectId, [line])));
    const worth = inMoney(value, unpricedAmong(db, held));
    if (!worth) return [];
    const name = crews.find(crew => crew.id === id)?.name;
    return {
      text: `У бригады${name ? ` «${name}»` : ''} на объекте ${worth}: он не вошёл ни в маржу, ни в отчёт. Спросите, что израсходовано: пусть бригада спишет это или заберите остаток и спишите сами.`,
      way: {
        label: 'Материал у бригады',
        route: {pathname: '/crew/[id]/material', params: {id}},
      },
    };
  });
}

function freeMaterial(db: Database, objectId: string, period: Period): LyingMaterial | null {
  const lying = lyingStock(db, objectId);
  const value = objectStockValue(db, objectId, lying);
  const names = ` (${dearest(db, lying)})`;
  const worth = inMoney(value, unpricedAmong(db, lying), names);
  if (!worth) return null;
  const text = `На объекте лежит ${worth}: он не вошёл ни в маржу, ни в отчёт. `;
  const lacking = overdrawnOn(db, objectId).find(({name, unit}) => {
    const ofUnit = lying.filter(line => unitsAgree(line.unit, unit));
    return alikeMaterials(name, ofUnit).length > 0;
  });
  // Who writes off what lies there, and then corrects the other write-off, has used it twice.
  if (lacking) {
    return {
      names,
      text:
        text +
        `Возможно, он уже списан под другим названием: «${lacking.name}» списано больше, чем пришло. ` +
        'Сначала исправьте это, иначе он спишется дважды.',
      way: {
        label: 'Открыть материал',
        route: {pathname: '/material/[id]', params: {id: lacking.id}},
      },
    };
  }
  const bought = boughtHere(db, objectId, lying);
  const byCrews = boughtByCrews(db, objectId, lying, bought);
  const isCrews = ({material_id: id}: StockLine) => byCrews.some(line => line.material_id === id);
  const ofCrews = lying.filter(isCrews).map(({name}) => name);
  const toCrews = `Купленное бригадой (${ofCrews.join(', ')}) спишет она сама: спросите её.`;
  if (leftToOwner(lying, byCrews).length === 0) {
    const params = {editId: byCrews[0]!.purchase_id};
    const way = {label: 'Открыть закупку', route: {pathname: '/purchase/new', params}} as const;
    return {text: text + toCrews, names, way};
  }
  const advice =
    ofCrews.length > 0
      ? `${toCrews} Остальное спишите, если оно израсходовано.`
      : isUsedByOther(db, objectId, lying)
        ? 'Возможно, его уже списало другое ваше устройство: сначала откройте приложение там и подождите обмена. Что останется лежать, спишите, если оно израсходовано.'
        : 'Если он израсходован и ещё не списан, спишите его.';
  const params = {lying: objectId, date: dayOfUse(db, objectId, period, bought)};
  return {
    text: text + advice,
    names,
    way: {label: 'Списать израсходованное', route: {pathname: '/writeoff/new', params}},
  };
}

/** Empty for what isn't worth a reminder. */
function inMoney(value: Money, unpriced: readonly StockLine[], names = ''): string {
  const parts = [
    ...(isWorthReminding(value) ? [`материал на ${formatRub(value)}${names}`] : []),
    ...(unpriced.length > 0 ? [`материал без цены (${unpriced.map(inWords).join(', ')})`] : []),
  ];
  return parts.join(' и ');
}

const inWords = ({name, own, unit}: StockLine) => `${name} ${qtyWithUnit(own, unit)}`;

const MOST_NAMED = 3;

/** Honest rests lie on each object: by its name he sees what was put in and forgotten. */
function dearest(db: Database, lying: readonly StockLine[]): string {
  const values = stockValues(db, lying);
  const valueOf = ({material_id: id}: StockLine) => values.get(id) ?? 0;
  const sorted = [...lying].sort((one, other) => valueOf(other) - valueOf(one));
  const more = sorted.length > MOST_NAMED ? ' и другое' : '';
  return sorted.slice(0, MOST_NAMED).map(inWords).join(', ') + more;
}

/** What it took out of its own warehouse was perhaps moved here for that, which it hears of later. */
function isUsedByOther(db: Database, objectId: string, lying: readonly StockLine[]): boolean {
  const {object_id, material_id, elsewhere, deleted_at} = writeoffs;
  const {qty, customer_qty, object_own_qty} = writeoffs;
  const ids = lying.map(line => line.material_id);
  const isTaken = gt(qty, sql`${customer_qty} + ${object_own_qty}`);
  const isOthers = and(eq(object_id, objectId), eq(elsewhere, true), isNull(deleted_at));
  return hasAny(db, writeoffs, and(isOthers, isOneOf(material_id, ids), isTaken));
}

interface Bought {
  material_id: string;
  qty: Quantity;
  purchase_id: string;
  day: string;
}

function boughtHere(
  db: Database,
  objectId: string,
  lying: readonly Pick<StockLine, 'material_id'>[],
): Bought[] {
  const {material_id, qty, purchase_id} = purchaseItems;
  const ids = lying.map(line => line.material_id);
  return db
    .select({material_id, qty, purchase_id, day: purchases.doc_date})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchase_id))
    .where(
      and(
        eq(purchases.object_id, objectId),
        isOneOf(material_id, ids),
        isNull(purchaseItems.deleted_at),
      ),
    )
    .all();
}

/**
 * A crew that has bought material writes off itself what it uses of it: the owner would do so a second time. Once the
 * object is closed to it, nobody else does.
 */
export function boughtByCrews(
  db: Database,
  objectId: string,
  lying: readonly Pick<StockLine, 'material_id'>[],
  bought = boughtHere(db, objectId, lying),
): Bought[] {
  const origins = recordOrigins(
    db,
    bought.map(line => line.purchase_id),
  );
  const crews = readBrigadeMap(db).get(objectId) ?? [];
  const atWork = new Set(crews.flatMap(crew => crewsOfPerson(db, crew.id)));
  return bought.filter(line => atWork.has(origins.get(line.purchase_id)?.member_id ?? ''));
}

export function leftToOwner(lying: readonly StockLine[], byCrews: readonly Bought[]): StockLine[] {
  const theirs = groupBy(byCrews, line => line.material_id);
  return lying
    .map(line => {
      const own = roundQty(line.own - totalQty(theirs.get(line.material_id) ?? []));
      return {...line, own};
    })
    .filter(({own}) => own > 0);
}

/** Material in the bill, though the customer has brought his, or from the warehouse, though its namesake lies there. */
function usedInstead(
  db: Database,
  objectId: string,
  {from, to}: Period,
  isNamesake = false,
): LyingMaterial | null {
  const {id, name, unit} = materials;
  const {qty, customer_qty, object_own_qty, deleted_at} = writeoffs;
  const brought = isNamesake ? sql`${customer_qty} + ${object_own_qty}` : customer_qty;
  const isOwn = and(isNull(deleted_at), gt(qty, brought));
  const isMeant = and(eq(outputs.object_id, objectId), between(outputs.work_date, from, to));
  const used = db
    .select({editId: outputs.id, card: {id, name, unit}})
    .from(outputs)
    .innerJoin(writeoffs, and(eq(writeoffs.output_id, outputs.id), isOwn))
    .innerJoin(materials, eq(id, writeoffs.material_id))
    .where(and(isMeant, isNull(outputs.deleted_at)))
    .groupBy(id)
    .all();
  const wishes = isNamesake ? [] : awaitedFromCustomer(db, objectId);
  for (const {editId, card} of used) {
    const wish = wishes.find(item => isWished(item, [card]));
    const lying =
      lyingInstead(db, objectId, card, isNamesake) ??
      (wish && `Заказчик привозит свой материал: «${wish.name}»`);
    if (!lying) continue;
    const advice = isNamesake
      ? `Если израсходован он, а не «${card.name}» со склада, исправьте выработку, иначе в отчёт войдут оба.`
      : `Если израсходован он, а не ваш «${card.name}», исправьте выработку, иначе заказчик заплатит за свой материал.`;
    const route = {pathname: '/output/new', params: {editId}} as const;
    return {text: `${lying}. ${advice}`, way: {label: 'Открыть выработку', route}};
  }
  return null;
}

/** Days before a work; what was bought earlier may lie there for anybody. */
const LATELY = 30;

/**
 * For work without a norm nothing asks after the plaster that is named like it and lies in the warehouse. Customers buy
 * their own sockets and mixers, but hardly where the user has lately bought some or put in his.
 */
function storedMaterial(db: Database, objectId: string, period: Period): LyingMaterial | null {
  const ofObject = and(eq(outputs.object_id, objectId), isNull(outputs.deleted_at));
  const worked = isAskedAfter(db, objectId) ? worksDone(db, ofObject) : [];
  const done = withoutNorm(
    db,
    worked.filter(({date}) => date <= period.to),
  );
  if (!done.some(({date}) => date >= period.from)) return null;
  const spent = periodWriteoffs(db, objectId, {from: done[0]!.date, to: '9999-12-31'});
  const lying = [
    ...objectStock(db, objectId),
    ...awaitedFromCustomer(db, objectId).map(({name, unit, qty}) => {
      return {name, unit: unit ?? '', own: 0, customer: qty ?? Infinity};
    }),
  ];
  const stock = warehouseStock(db).filter(({own}) => own > 0);
  const taken = spent.filter(one => one.qty > one.customer_qty);
  const had = [...boughtForStock(db, period), ...taken.map(one => ({...one, typed: null}))];
  const inItsRoom = (work: (typeof worked)[number]) =>
    factLines([{...work, zone: customerZone(work.zone)}])[0]!;
  const recorded = worked.map(inItsRoom);
  const silently = [...groupBy(done, ({name}) => name)].flatMap(([name, works]) => {
    const used = alikeMaterials(name, spent);
    // What was written off later may have been used up by all the work till then, but sockets go with that of their day
    // if it has put in any.
    const ofTheirDay = used.filter(
      one =>
        one.output_id &&
        countsAs('шт', one.unit) &&
        worked.some(work => work.date === one.date && isPutInBy(work, one)),
    );
    const silent = works.filter(
      ({date}) =>
        !used.some(one => (ofTheirDay.includes(one) ? one.date === date : one.date >= date)),
    );
    const there = alikeMaterials(name, lying);
    // Pieces run short once more were put in, and so does what the customer has brought.
    const counted = there.filter(
      ({own, unit}) => (own === 0 || countsAs('шт', unit)) && countsAs(unit, works[0].unit),
    );
    const brought = totalQty(counted.map(({own, customer}) => ({qty: own + customer})));
    const isThere = there.length > counted.length || brought >= totalQty(silent);
    const alike = isThere ? [] : alikeMaterials(name, stock);
    // What the last bill has left out was the customer's.
    const answered = silent.filter(({date}) => date < period.from).at(-1)?.date ?? '';
    return silent.flatMap(work => {
      const since = dayFrom(work.date, -LATELY);
      const lately = had.filter(({date}) => date > answered && date >= since);
      const isHis = ({material_id, unit}: StockLine) =>
        countsAs(unit, work.unit) &&
        lately.some(one => one.source_id === material_id && isHadFor(db, work, one));
      const lines = alike.filter(line => isWeighed(line.unit) || isHis(line));
      // The metres that a sum is the price of take the material.
      const isPrice = worksInSum(inItsRoom(work), recorded).some(
        ({name}) => alikeMaterials(name, lines).length > 0,
      );
      const isDue = work.date >= period.from && lines.length > 0 && !isPrice;
      const isAsked = isDue && !saidItWasOthers(db, work);
      return isAsked ? {...work, lines} : [];
    });
  });
  if (silently.length === 0) return null;
  const told = {from: dayFrom(period.from, -LATELY), to: period.to};
  const customers = boughtByCustomer(db, objectId, told).map(name => ({name, unit: ''}));
  const forgotten = silently.filter(({name}) => alikeMaterials(name, customers).length === 0);
  const [first] = forgotten;
  const lines = [...new Set(forgotten.flatMap(work => work.lines))];
  if (!first || !isWorthReminding(objectStockValue(db, objectId, lines))) return null;
  const amounts = Array.from(
    groupBy(forgotten, ({name}) => name),
    ([name, works]) => `«${name}», ${qtyWithUnit(totalQty(works), works[0].unit)}`,
  );
  const left = lines.map(({name, own, unit}) => `«${name}», ${qtyWithUnit(own, unit)}`);
  const each = forgotten.some(({id}) => id !== first.id) ? 'каждую ' : '';
  return {
    text: `Работы без материала: ${amounts.join('; ')}. На складе лежит: ${left.join('; ')}. Если материал израсходован здесь и ещё не списан, допишите его в ${each}выработку, иначе он не войдёт ни в маржу, ни в отчёт.`,
    way: {
      label: 'Дописать материал',
      route: {pathname: '/output/new', params: {editId: first.id}},
    },
  };
}

/** «Розетки Игорь сам купил» */
function saidItWasOthers(db: Database, {id, name}: {id: string; name: string}): boolean {
  const unused = toldWorks(findRow(db, outputs, id)!).writeoffs.filter(({qty}) => qty === 0);
  const named = unused.map(line => ({name: line.material_name, unit: line.unit}));
  return alikeMaterials(name, named).length > 0;
}

interface Had {
  source_id: string;
  date: string;
  /** Its place among the entries, where its date may only be the day on which it was typed. */
  typed: string | null;
}

function boughtForStock(db: Database, {from, to}: Period): Had[] {
  const {doc_date: date, created_at, entered_at} = purchases;
  const isMeant = between(date, dayFrom(from, -LATELY), dayFrom(to, DAYS_APART));
  const isStock = [purchases.object_id, purchases.deleted_at, purchaseItems.deleted_at].map(isNull);
  return db
    .select({source_id: purchaseItems.material_id, date, created_at, entered_at})
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
    .where(and(isMeant, ...isStock))
    .all()
    .map(one => ({...one, typed: one.date === bookDay(one.created_at) ? placeInOrder(one) : null}));
}

/**
 * The form proposes its own day, and receipts are typed next morning, too. One that is typed days later may be a new
 * purchase, unless the work has put in more than lay there without it.
 */
function isHadFor(db: Database, work: WorkDone, {source_id, date, typed}: Had): boolean {
  const late = daysSince(work.date, localNoon(date));
  if (late <= 0) return true;
  if (typed === null || late > DAYS_APART) return false;
  return late === 1 || (placesBefore(db, source_id, typed).get(null)?.own ?? 0) < work.qty;
}

type WorkDone = ReturnType<typeof worksDone>[number];

function withoutNorm(db: Database, done: readonly WorkDone[]): WorkDone[] {
  const normed = worksWithOwnNorm(db, [...new Set(done.map(({source_id}) => source_id))]);
  return done.filter(work => !normed.has(work.source_id) && !putsInNone(work));
}

/** It was the last work that used the material up, unless some of it was bought later. */
function dayOfUse(
  db: Database,
  objectId: string,
  {from, to}: Period,
  bought: readonly Bought[],
): string {
  const {object_id, work_date, deleted_at} = outputs;
  const isMeant = and(eq(object_id, objectId), isNull(deleted_at), between(work_date, from, to));
  const worked = db
    .select({day: max(work_date)})
    .from(outputs)
    .where(isMeant)
    .get()?.day;
  const days = bought.map(({day}) => day).filter(day => day <= to);
  return worked ? [worked, ...days].sort().at(-1)! : to;
}
