/*
 * Enters, changes, lists and adds up cash operations. Input is checked and put in order before a
 * row is added, and a row is not rewritten by an edit: the old one is marked as deleted and a new
 * one entered in the same transaction. Changes by hand pass through one gate, which turns away
 * operations that belong to a purchase or a payout. The reading half leaves deleted rows out and
 * gives sums and days by object or by period.
 */
import {and, between, desc, eq, isNull, lte, max, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {addRow} from '#/db/add-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {cashOps, outputs} from '#/db/schema/ledger';
import {brigadePayouts, teamPayouts} from '#/db/schema/team';
import {getConsumablesMode} from '#/db/settings';
import type {CashCategory, CashKind, Money, MonthSummary, Period} from '#/domain';
import {CASH_CATEGORIES, monthSummary} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {laborOfPeriod} from '#/ledger/crews/terms';
import {amountToStore, dayToStore} from '#/ledger/limits';
import {placeToStore} from '#/ledger/objects/place-to-store';
import {putInTrash} from '#/ledger/trash/trash';
import {takeVersionsAlong} from '#/ledger/trash/versions';
import type {SumByObject} from './by-object';
import {readSums} from './by-object';
import {materialCostByObject} from './material-cost';

export const BRIGADE_PAYMENT_BY_OWNER = 'Оплату отмечает заказчик';
export const PAYOUT_LOCKED = 'Это выплата бригаде: отменить её можно в «Отчёты бригад и долг»';
export const OWNER_PAYMENT_LOCKED = 'Это выплата заказчика: её меняет только заказчик';

export type CashOp = typeof cashOps.$inferSelect;

export interface CashInput {
  kind: CashKind;
  category: CashCategory;
  amount: Money;
  op_date: string;
  object_id?: string | null;
  /** The customer report that a customer payment pays. */
  report_id?: string | null;
  note?: string | null;
}

/** What a user may choose; payouts to crews are made with their reports. */
export const MANUAL_CATEGORIES = CASH_CATEGORIES.filter(category => category !== 'brigade_payout');

/** A newer version of the app may have written others. */
function isKnownCategory(category: string): category is CashCategory {
  return (CASH_CATEGORIES as readonly string[]).includes(category);
}

/**
 * Other goes both ways, a customer payment only in, and the remaining known categories only out:
 * fuel with the kind "in" compares "in" with "out" and is refused.
 */
export function isCategoryAllowed(kind: CashKind, category: string): boolean {
  if (!isKnownCategory(category)) return false;
  if (category === 'other') return true;
  return kind === (category === 'customer_payment' ? 'in' : 'out');
}

/**
 * Throws at the first broken rule and writes nothing. The two rules about crews come first, so
 * that the user learns where the payment is made before being asked to correct its sum.
 */
function assertCashInput(db: Database, input: CashInput): void {
  const {kind, category, amount, op_date, object_id} = input;
  if (category === 'brigade_payout') {
    throw new DomainError('Выплату бригаде вносят в «Отчёты бригад и долг»');
  }
  if (category === 'customer_payment' && isBrigadeObject(db, object_id)) {
    throw new DomainError(BRIGADE_PAYMENT_BY_OWNER);
  }
  // Written as a negated comparison so that NaN is refused too; a test for zero or less would let
  // it through.
  if (!(amount > 0)) throw new DomainError('Сумма должна быть больше нуля');
  dayToStore(op_date);
  if (!isCategoryAllowed(kind, category)) {
    throw new DomainError('Категория не подходит к направлению операции');
  }
}

/**
 * Adds the row and returns its id. The amount is checked twice: here it must be above zero, and on
 * storing it must be whole kopecks within the limit.
 */
export function createCashOp(db: Database, input: CashInput, deps: ServiceDeps): string {
  assertCashInput(db, input);
  const {kind, category, amount, op_date} = input;
  const object_id = placeToStore(db, input.object_id);
  // Uses the object as it will be stored, not as it was given. For an expense, or a payment
  // without an object, a report in the input is dropped without an error.
  const paysReport = category === 'customer_payment' && object_id !== null;
  const op = {
    ...{kind, category, op_date, object_id},
    amount: amountToStore(amount),
    report_id: (paysReport && input.report_id) || null,
    note: input.note?.trim() || null,
  };
  return addRow(db, cashOps, op, deps);
}

/** Payments between an owner and a crew change only where they are made. */
export function assertCashOpOwnChangeable(db: Database, op: Pick<CashOp, 'id' | 'category'>): void {
  // The link is held by the payout, which names the cash operation, so both payout tables have to
  // be asked.
  const names = (payouts: typeof teamPayouts | typeof brigadePayouts) =>
    hasAny(db, payouts, eq(payouts.cash_op_id, op.id));
  // The category alone is enough to lock an operation, even when no payout names it.
  if (op.category === 'brigade_payout' || names(teamPayouts)) throw new DomainError(PAYOUT_LOCKED);
  if (names(brigadePayouts)) throw new DomainError(OWNER_PAYMENT_LOCKED);
}

/** The operation, when it may be changed by hand. */
export function getCashOp(db: Database, opId: string): CashOp {
  // Deletion is checked before the purchase, so an expense that went with its purchase is reported
  // as deleted instead of sending the user to a purchase that is gone.
  const op = findLive(db, cashOps, opId);
  if (!op) throw new DomainError('Операция уже удалена');
  if (op.purchase_id) throw new DomainError('Это расход по закупке - правьте закупку');
  // Such an operation could not be entered again either, as createCashOp refuses a category that
  // it does not know.
  if (!isKnownCategory(op.category)) {
    throw new DomainError(
      'Эту операцию внесла более новая версия приложения - обновите приложение',
    );
  }
  assertCashOpOwnChangeable(db, op);
  return op;
}

/**
 * Checks and marks the row in the caller's transaction, and leaves the trash to the caller, since
 * an edit must not put the old operation there.
 */
function retireCashOp(tx: Database, opId: string, deps: ServiceDeps): void {
  getCashOp(tx, opId);
  deleteLive(tx, cashOps, eq(cashOps.id, opId), deps.now());
}

/**
 * What `enter` makes takes the place of the operation, also on the bills that charge it; when it is refused, the old one
 * stands.
 */
export function enterInPlaceOf<Made>(
  db: Database,
  opId: string,
  enter: (tx: Database, deps: ServiceDeps) => Made,
  clock: ServiceDeps,
): Made {
  return db.transaction(tx => {
    // It is known by its time for what has become of the old one.
    const deps = atOneMoment(clock);
    // The old operation goes first, so that what enter reads no longer counts it. If enter throws,
    // the transaction takes this back as well.
    retireCashOp(tx, opId, deps);
    const made = enter(tx, deps);
    takeVersionsAlong(tx, 'cash', opId);
    return made;
  });
}

/**
 * Returns the id of a new row. A caller has to go on with that one, because the old id is refused
 * from then on.
 */
export const updateCashOp = (
  db: Database,
  opId: string,
  input: CashInput,
  clock: ServiceDeps,
): string => enterInPlaceOf(db, opId, (tx, deps) => createCashOp(tx, input, deps), clock);

export function deleteCashOp(db: Database, opId: string, deps: ServiceDeps): void {
  // One transaction for both steps, so that a failure cannot leave the operation deleted without
  // its entry in the trash.
  db.transaction(tx => {
    retireCashOp(tx, opId, deps);
    putInTrash(tx, 'cash', opId, deps);
  });
}

/** Newest days first. */
export function listCashOps(
  db: Database,
  {objectId, period}: {objectId?: string | null; period?: Period | null} = {},
  limit = 100,
): CashOp[] {
  // A missing or null object means no filter, not the operations without an object. The limit
  // applies after sorting, so it cuts off the oldest.
  return db
    .select()
    .from(cashOps)
    .where(
      and(
        isNull(cashOps.deleted_at),
        objectId ? eq(cashOps.object_id, objectId) : undefined,
        period ? between(cashOps.op_date, period.from, period.to) : undefined,
      ),
    )
    .orderBy(desc(cashOps.op_date), desc(cashOps.created_at))
    .limit(limit)
    .all();
}

/**
 * Shared by the two readers below, so that the day of the last payment and the sum received rest
 * on the same rows.
 */
export const isCustomerPayment = and(
  isNull(cashOps.deleted_at),
  // Spelt out, it is answered by an index of these few.
  sql`${cashOps.category} = 'customer_payment'`,
);

/** The day on which the customer of each has paid last. */
export function lastPayments(
  db: Database,
  objectIds: readonly string[],
): Map<string | null, string> {
  const payments = db
    .select({object: cashOps.object_id, date: max(cashOps.op_date)})
    .from(cashOps)
    .where(and(isOneOf(cashOps.object_id, objectIds), isCustomerPayment))
    .groupBy(cashOps.object_id)
    .all();
  // Objects without a payment are absent. A group exists only where there is a row, so its latest
  // day is there; days in ISO form sort as text.
  return new Map(payments.map(({object, date}) => [object, date!]));
}

/** What customers have paid, by object: of these objects, or of all, and by the end of this day, or by now. */
export function receivedByObject(
  db: Database,
  objectIds?: readonly string[],
  day?: string,
): SumByObject {
  // Only a missing list means all objects; an empty one is still truthy and makes a condition.
  const ofThese = objectIds && isOneOf(cashOps.object_id, objectIds);
  const byThen = day === undefined ? undefined : lte(cashOps.op_date, day);
  return readSums(db, cashOps, cashOps.amount, and(ofThese, byThen, isCustomerPayment));
}

/** The days of the period that have operations. */
export function cashDates(db: Database, {from, to}: Period): string[] {
  // Several operations on a day give it once. The query sets no order, so a caller that needs one
  // has to sort.
  return db
    .selectDistinct({date: cashOps.op_date})
    .from(cashOps)
    .where(and(isNull(cashOps.deleted_at), between(cashOps.op_date, from, to)))
    .all()
    .map(({date}) => date);
}

/**
 * In SQL a sum over no rows is null, and coalesce turns it into zero.
 */
const total = (amount: SQLiteColumn) => sql<Money>`coalesce(sum(${amount}), 0)`;

export function getMonthSummary(db: Database, period: Period): MonthSummary {
  const {from, to} = period;
  const earned = db
    .select({total: total(outputs.total)})
    .from(outputs)
    .where(and(isNull(outputs.deleted_at), between(outputs.work_date, from, to)))
    .get();
  // Kept apart by kind and category, because other goes in both directions and consumables may
  // also be charged to the margin.
  const cash = db
    .select({kind: cashOps.kind, category: cashOps.category, amount: total(cashOps.amount)})
    .from(cashOps)
    .where(and(isNull(cashOps.deleted_at), between(cashOps.op_date, from, to)))
    .groupBy(cashOps.kind, cashOps.category)
    .all();
  // Only the sums of material are passed on, without their objects, so write-offs that belong to
  // no object weigh on the month too.
  return monthSummary(
    [earned?.total ?? 0],
    [...materialCostByObject(db, period).values()],
    cash,
    getConsumablesMode(db),
    laborOfPeriod(db, period),
  );
}
