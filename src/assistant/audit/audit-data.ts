/*
 * Gathers from the database what the audit rules compare and runs the rules on it. The work sits
 * in one generator, readInSteps: it lists objects and days once, lets the readers in READERS fill
 * one part each, then adds repeated entries and purchases. Purchases come last, since the prices
 * paid give the usual prices, and these in turn tell which purchases stand out. One caller drains
 * the generator in a single run, another awaits a pause between its steps, so both work from the
 * same data.
 */
import {and, count, desc, eq, gt, isNull, lt, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {RecordTable} from '#/db/has-rows';
import {
  cashOps,
  materials,
  materialStock,
  objects as buildings,
  objectWorks,
  purchaseItems,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {isOneOf} from '#/db/one-of';
import {storageOrder} from '#/db/storage-order';
import type {AuditData, AuditFinding, Money} from '#/domain';
import {
  dayFrom,
  duplicates,
  groupBy,
  isOverpaid,
  kopecks,
  localDay,
  OBJECT_STATUSES,
  priceDeviation,
  runAudit,
  siteKey,
  toIsoDate,
  usualPrices,
} from '#/domain';
import {unlikelyAmounts} from '#/ledger/buying/unlikely-amounts';
import {acceptedPrices, dismissalOf, readDismissed} from '#/ledger/dismissed-findings';
import {isCustomerPayment} from '#/ledger/money/cash';
import {customerAccounts, zeroCostWriteoffs} from '#/ledger/money/home-money';
import {recordedRefunds} from '#/ledger/money/refunds';
import {REPEATED_ENTRIES} from '#/ledger/money/repeated';
import {adviceOnLacking} from '#/ledger/money/returned-goods';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import {
  hiddenBrigadeMaterials,
  isBrigadeObject,
  isOwnObject,
  objectOwners,
} from '#/ledger/crews/links';
import {readReportsInForce} from '#/ledger/bills/billing';
import {workByObject} from '#/ledger/bills/billed-work';
import {listObjectPrices} from '#/ledger/prices/object-price-list';
import {elsewhere, hadOtherDevice} from '#/ledger/stock/elsewhere';
import {OWN_QTY} from '#/ledger/stock/materials';
import {overdrawnForOwners, overdrawnMaterials} from '#/ledger/stock/overdrawn';
import {neverBilled, objectsWithOpenLines} from '#/reports/lines/never-billed';
import {outlyingPurchases, pricesPaid, readPurchases} from './audited-purchases';
import {daysWithoutWork, readDays, workWithoutMaterial} from './missing-material';

/** All but what takes too long for one step. */
type Readers = {
  /**
   * A new field of AuditData fails to compile until it has a reader here or joins the omitted
   * names, which readInSteps fills itself. A reader may declare fewer than the three parameters.
   */
  [Part in keyof Omit<AuditData, 'purchases' | 'usualPrices' | 'repeated'>]: (
    db: Database,
    objects: readonly BuildingObject[],
    days: ReturnType<typeof readDays>,
  ) => AuditData[Part];
};

/** Each in a number of queries that doesn't grow with the books. */
const READERS: Readers = {
  materials: readMaterials,
  workTypes: readWorkTypes,
  objectPrices: readObjectPrices,
  objectTwins: readObjectTwins,
  outputs: (db, objects, days) => workWithoutMaterial(db, days).map(withNames(objects)),
  manualWriteoffs: (db, objects, days) => daysWithoutWork(db, days).map(withNames(objects)),
  objects: readOverpaid,
  zeroCost: zeroCostWriteoffs,
  acceptedPrices,
  unlikelyAmounts,
  // Picks four fields and renames op_date to date, so no other column of the refund reaches the
  // rules.
  refunds: (db, objects) =>
    recordedRefunds(db)
      .map(({id, op_date: date, object_id, amount}) => ({id, date, object_id, amount}))
      .map(withNames(objects)),
  // Wrapped because readInSteps passes the objects as second argument, where elsewhere expects a
  // place.
  elsewhere: db => elsewhere(db, null),
  overdrawn: readOverdrawn,
};

/**
 * Joins two lists that take their advice from different sources: adviceOnLacking for the user's
 * own places, elsewhere for those of owners. A place that the owners' list names is dropped from
 * the first, so it isn't reported twice.
 */
function readOverdrawn(db: Database): AuditData['overdrawn'] {
  const forOwners = overdrawnForOwners(db);
  const ofOwners = new Set<string | null>(forOwners.map(({place}) => place));
  // The filter goes by place and not by material: one row for owners removes all rows of that
  // place from this list.
  const own = overdrawnMaterials(db, sql`1`).filter(({place}) => !ofOwners.has(place));
  return [
    ...own.map(material => ({
      ...material,
      advice: adviceOnLacking(db, [material]).found,
    })),
    ...forOwners.map(material => ({
      ...material,
      advice: elsewhere(db, material.place, material),
    })),
  ];
}

/** What is wrong with the books as they are now, but for what the user has called a false alarm. */
export function auditFindings(db: Database): AuditFinding[] {
  const dismissed = readDismissed(db);
  return runAudit(collectAuditData(db)).filter(one => !dismissed.includes(dismissalOf(one)));
}

/**
 * Runs all steps at once. A for...of loop would not do, as it throws away the value that a
 * generator returns, and that value is the data.
 */
export function collectAuditData(db: Database): AuditData {
  const reading = readInSteps(db);
  let step = reading.next();
  while (!step.done) step = reading.next();
  return step.value;
}

/** `auditFindings` with a pause before each step, in which a screen can answer the user. */
export async function auditInSteps(
  db: Database,
  pause: () => Promise<void>,
): Promise<AuditFinding[]> {
  // The first step isn't empty: listing the objects and reading the days happen before the first
  // yield.
  await pause();
  const reading = readInSteps(db);
  let step = reading.next();
  while (!step.done) {
    await pause();
    step = reading.next();
  }
  // All is read by now, but applying the rules is a stretch of work of its own.
  await pause();
  return runAudit(step.value);
}

/**
 * A yield carries no value and only marks where the caller may let others run; what lies between
 * two of them runs without a break. The parts are handed over together at the end, so a caller
 * that stops early gets nothing.
 */
function* readInSteps(db: Database): Generator<undefined, AuditData> {
  // Objects and days are read once and shared by the readers, so a change made during a later
  // pause doesn't show in them.
  const objects = listObjects(db, OBJECT_STATUSES);
  const days = readDays(db);
  // Partial until the loop is through. The cast at the end holds because Readers demands a reader
  // for each part that isn't added there by hand.
  const data: Partial<AuditData> = {};
  for (const [part, read] of Object.entries(READERS)) {
    yield;
    Object.assign(data, {[part]: read(db, objects, days)});
  }
  const repeated: AuditData['repeated'] = [];
  for (const read of REPEATED_ENTRIES) {
    yield;
    repeated.push(...read(db).map(withNames(objects)));
  }
  yield;
  const paid = pricesPaid(db);
  yield;
  // Has the same keys as paid, and must: outlyingPurchases looks up the usual prices of each paid
  // material without checking that there are any.
  const usual = new Map(Array.from(paid, ([id, prices]) => [id, usualPrices(prices)]));
  const outlying = outlyingPurchases(db, paid, usual);
  yield;
  // The outlying ids are only one way in: readPurchases adds purchases whose total doesn't fit
  // their lines or the receipt.
  const doubtful = readPurchases(db, outlying);
  return {...(data as AuditData), repeated, usualPrices: usual, purchases: doubtful};
}

/**
 * Builds the lookup once and returns a function for map. A row without an object, or with one that
 * isn't in the list, gets an empty name; the row itself is copied, not changed.
 */
function withNames(objects: readonly BuildingObject[]) {
  const names = new Map<string | null, string>(objects.map(({id, name}) => [id, name]));
  return <Row extends {object_id: string | null}>(row: Row) => {
    return {...row, object_name: names.get(row.object_id) ?? ''};
  };
}

/** How many live rows name each record in the column; of some records only, it takes no time. */
function references(
  db: Database,
  table: RecordTable,
  column: SQLiteColumn,
  only?: readonly string[],
) {
  // Without a list of ids the first condition is undefined, which drizzle's and() leaves out, so
  // all live rows are counted.
  const counts = db
    .select({id: sql<string>`${column}`, rows: count()})
    .from(table)
    .where(and(only && isOneOf(column, only), isNull(table.deleted_at)))
    .groupBy(column)
    .all();
  const byId = new Map(counts.map(({id, rows}) => [id, rows]));
  // Grouping gives no row for a record that nothing names, hence the 0.
  return (id: string) => byId.get(id) ?? 0;
}

/**
 * Reads the live cards and adds what the rules need to choose between twins. References are
 * counted for twins alone; on other cards refs stays 0, which there means not counted.
 */
function readMaterials(db: Database): AuditData['materials'] {
  const handedOver = hiddenBrigadeMaterials(db, null);
  const {id, name, unit, is_reusable} = materials;
  const {material_id, object_id, own_qty} = materialStock;
  // Stock rows without an object, and only those below zero: a card whose warehouse quantity is
  // zero or more gets undefined, not its quantity.
  const owed = db
    .select({material_id, own_qty})
    .from(materialStock)
    .where(and(isNull(object_id), lt(own_qty, 0), isNull(materialStock.deleted_at)))
    .all();
  const warehouse = new Map(owed.map(row => [row.material_id, row.own_qty]));
  const cards = db
    .select({id, name, unit, stock_qty: OWN_QTY, is_reusable})
    .from(materials)
    .where(isNull(materials.deleted_at))
    .orderBy(storageOrder(materials))
    .all()
    .map(card => ({
      ...card,
      warehouse_qty: warehouse.get(card.id),
      is_handed_over: handedOver.has(card.id),
      refs: 0,
    }));
  // The set keeps a card that is in several groups from being handled twice. These must be the
  // very objects in cards, not copies, or the refs set below would be lost on return.
  const twins = [...new Set(duplicates(cards).flat())];
  const ids = twins.map(twin => twin.id);
  const bought = references(db, purchaseItems, purchaseItems.material_id, ids);
  const writtenOff = references(db, writeoffs, writeoffs.material_id, ids);
  // A card on 3 live purchase lines and 2 live write-offs gets 5.
  for (const twin of twins) twin.refs = bought(twin.id) + writtenOff(twin.id);
  return cards;
}

function readWorkTypes(db: Database): AuditData['workTypes'] {
  const priced = references(db, objectWorks, objectWorks.work_type_id);
  const {id, name, unit, default_price} = workTypes;
  return db
    .select({id, name, unit, default_price})
    .from(workTypes)
    .where(isNull(workTypes.deleted_at))
    .orderBy(storageOrder(workTypes))
    .all()
    .map(work => ({...work, refs: priced(work.id)}));
}

/** Who creates an object is asked about its namesakes, of which another device may not have heard yet. */
function readObjectTwins(db: Database): AuditData['objectTwins'] {
  const all = listObjects(db);
  // Ends early when there are no namesakes, before the other device and the owners are looked up.
  if (twinsAmong(all).length === 0 || !hadOtherDevice(db)) return [];
  const owners = objectOwners(db);
  // Compared anew without the owners' objects: a pair of which one belongs to an owner is no pair
  // any more.
  return twinsAmong(all.filter(({id}) => !owners.has(id)));
}

/**
 * Groups objects by the key of their name and measures the others in a group against its first,
 * which isn't returned itself. If the first was created on 1 March, one of 8 March still counts
 * and one of 9 March doesn't. Address and customer must not contradict those of the first.
 */
function twinsAmong(objects: readonly BuildingObject[]): AuditData['objectTwins'] {
  // Reversed in a copy, as the list is readonly and reverse works in place. The order decides
  // which namesake is the first.
  const namesakes = groupBy([...objects].reverse(), ({name}) => siteKey(name));
  return [...namesakes.values()].flatMap(([first, ...later]) =>
    later
      .map(({created_at, ...twin}) => ({...twin, date: localDay(created_at)}))
      .filter(({date}) => date <= dayFrom(localDay(first.created_at), TWIN_DAYS))
      .filter(({address}) => !differ(address, first.address))
      .filter(({customer_name}) => !differ(customer_name, first.customer_name)),
  );
}

/** For so long a device may be without a network. */
const TWIN_DAYS = 7;

/**
 * True only if both texts give a key and the keys are unequal. An empty key tells nothing, so a
 * missing address doesn't rule a twin out.
 */
function differ(one: string | null, other: string | null): boolean {
  const told = [one, other].map(text => siteKey(text ?? ''));
  return !told.includes('') && told[0] !== told[1];
}

/** Without owners' objects, whose prices a crew member can't change. */
function readObjectPrices(
  db: Database,
  objects: readonly BuildingObject[],
): AuditData['objectPrices'] {
  const own = db.select({id: buildings.id}).from(buildings).where(isOwnObject(buildings.id)).all();
  const ids = new Set(own.map(({id}) => id));
  const active = objects.filter(({id, status}) => status === 'active' && ids.has(id));
  const prices = listObjectPrices(
    db,
    active.map(object => object.id),
  );
  const newer = newerPrices(db);
  // A line that newerPrices names is dropped unless it deviates so far from the default price that
  // it looks like a slip.
  return active.flatMap(({id, name}) =>
    (prices.get(id) ?? [])
      .map(line => ({...line, object_name: name, is_newer: newer.has(line.object_work_id)}))
      .filter(line => !line.is_newer || isSlip(line)),
  );
}

/** Nobody agrees on so much less: one of the two has a digit too few or too many. */
const isSlip = ({price, default_price}: {price: Money; default_price: Money}) =>
  priceDeviation(price, [default_price]) !== null;

/** The lines whose price was typed after that of the default list: a cheaper one is the user's own decision. */
function newerPrices(db: Database): Set<string> {
  // A line edited on 10 May counts as newer if its work type last changed on 5 May, but not if
  // that was on 12 May. One that wasn't touched since its creation doesn't count at all.
  const rows = db
    .select({id: objectWorks.id})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(
      and(
        isNull(objectWorks.deleted_at),
        lt(objectWorks.price, workTypes.default_price),
        gt(objectWorks.updated_at, objectWorks.created_at),
        gt(objectWorks.updated_at, workTypes.updated_at),
      ),
    )
    .all();
  return new Set(rows.map(row => row.id));
}

/**
 * Works in two passes: the first compares payments with bills alone, the second adds unbilled work
 * for the few objects left. With 100 billed, 150 received and 60 of unbilled work, an object
 * passes the first and drops out in the second, as 160 covers the payment.
 */
function readOverpaid(db: Database, objects: readonly BuildingObject[]): AuditData['objects'] {
  const reports = readReportsInForce(
    db,
    objects.map(({id}) => id),
  );
  const accounts = customerAccounts(db, reports, new Map());
  const overpaidFor = (work: Map<string, {unbilled: Money}>) =>
    objects
      .map(({id, name, status}) => {
        // Relies on customerAccounts having an entry for each object; a missing one would throw
        // here.
        const {due, received} = accounts.get(id)!;
        // An object without an entry in work adds 0, which is how the first pass can use an empty
        // map.
        const billed = kopecks(due + (work.get(id)?.unbilled ?? 0));
        return {id, name, status, billed, received};
      })
      .filter(isOverpaid);
  // Few have paid more than their bills: adding up the work of all objects takes long.
  const ids = overpaidFor(new Map()).map(({id}) => id);
  const ofThem = reports.filter(({objectId}) => ids.includes(objectId));
  const overpaid = ids.length > 0 ? overpaidFor(workByObject(db, ofThem, ids)) : [];
  if (overpaid.length === 0) return [];
  const payments = ownPayments(db);
  const today = toIsoDate(new Date());
  const openLines = objectsWithOpenLines(db, () => true);
  const withOpenLines = new Set(openLines.filter(id => !isBrigadeObject(db, id)));
  // isOverpaid isn't applied again after billed is replaced, so the rules get the object with its
  // new sum.
  return overpaid.map(object => {
    const {id} = object;
    // What seems to be paid too much may be for material that was never billed.
    const billed = withOpenLines.has(id) ? neverBilled(db, id, today).due : object.billed;
    return {...object, billed, payments: payments.get(id) ?? []};
  });
}

/**
 * By object, the latest first, as it brought the surplus, and of equal ones the same on each device; what the owner of
 * a crew's object has paid only he can change.
 */
function ownPayments(db: Database) {
  // All three columns run downwards; the id settles the order of payments with equal date and
  // creation time.
  const payments = db
    .select({id: cashOps.id, amount: cashOps.amount, object_id: cashOps.object_id})
    .from(cashOps)
    .where(and(isCustomerPayment, isOwnObject(cashOps.object_id)))
    .orderBy(...[cashOps.op_date, cashOps.created_at, cashOps.id].map(desc))
    .all();
  return groupBy(payments, payment => payment.object_id);
}
