import {and, desc, eq, gt, isNull, lte, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {cashOps, objects, outputs} from '#/db/schema/ledger';
import type {BilledObjectFinance, Money} from '#/domain';
import {
  dayFrom,
  dueTotal,
  formatDate,
  formatRub,
  groupBy,
  isSmallRest,
  isWorthReminding,
  kopecks,
  localDay,
  MONEY_TOLERANCE,
  MOST_BOUGHT,
  nameScore,
  objectFinanceBilled,
  sentTotal,
  sumKopecks,
  wholeDue,
} from '#/domain';
import {billedReportsByObject, openBills, readReportsInForce} from '#/ledger/bills/billing';
import {addedByBills, unbilledMaterial} from '#/ledger/bills/material-lines';
import {workAtRoomPrices} from '#/ledger/bills/room-prices';
import {paidWithPurchases} from '#/ledger/buying/purchases';
import {isOwnObject} from '#/ledger/crews/links';
import {waitingDays} from '#/ledger/jobs/jobs';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {CashInput, CashOp} from './cash';
import {createCashOp, deleteCashOp, getCashOp, isCustomerPayment, updateCashOp} from './cash';

type Expense = Pick<CashInput, 'kind' | 'category' | 'amount' | 'op_date' | 'object_id' | 'note'>;

const FIRST_DAY = '0001-01-01';

/**
 * What the customers had paid by the end of a day, and what they owed then, in all and by their bills alone: less than
 * nothing for an advance.
 */
export function readPaid(db: Database, objectIds: readonly string[]) {
  const isThere = isOneOf(outputs.object_id, objectIds);
  const work = groupBy(
    db
      .select({
        ...{id: outputs.id, object: outputs.object_id},
        ...{date: outputs.work_date, total: outputs.total},
      })
      .from(outputs)
      .where(and(isThere, isNull(outputs.deleted_at)))
      .all(),
    row => row.object,
  );
  const payments = groupBy(
    db
      .select()
      .from(cashOps)
      .where(and(isOneOf(cashOps.object_id, objectIds), isCustomerPayment))
      .all(),
    payment => payment.object_id!,
  );
  const reports = billedReportsByObject(db, objectIds);
  const inForce = readReportsInForce(db, objectIds);
  const priced = groupBy(workAtRoomPrices(db, inForce, {objectIds, isAll: true}), ({id}) => id);
  return (objectId: string, day: string): Record<'received' | 'owed' | 'billed', Money> => {
    const paid = (payments.get(objectId) ?? []).filter(({op_date}) => op_date <= day);
    const sent = (reports.get(objectId) ?? []).filter(({sentAt}) => localDay(sentAt) <= day);
    const isSent = (bill?: string) => sent.some(({id}) => id === bill);
    // The bill that has left it out holds it from then on.
    const atPrices = (output: string) =>
      (priced.get(output) ?? [])
        .filter(({reportId, passedBy}) => (!reportId || isSent(reportId)) && !isSent(passedBy))
        .map(done => done.work);
    const {billedParts, received} = objectFinanceBilled(
      (work.get(objectId) ?? [])
        .filter(({date}) => date <= day)
        .map(({id, date, total}) => ({date, total: kopecks(total - sumKopecks(atPrices(id)))})),
      sent,
      [],
      paid,
    );
    const [owed, billed] = [dueTotal, sentTotal].map(sumOf =>
      kopecks(sumOf(billedParts) - received),
    ) as [Money, Money];
    return {received, owed, billed};
  };
}

/**
 * The last payment by which the customer had paid for just the work done till then, as one does on the doorstep: he was
 * charged for no material beside it by that day.
 */
function readDoorstep(db: Database, objectId: string) {
  const paidBy = readPaid(db, [objectId]);
  const {op_date: day, object_id} = cashOps;
  const settled = db
    .selectDistinct({day})
    .from(cashOps)
    .where(and(eq(object_id, objectId), isCustomerPayment))
    .orderBy(desc(day))
    .all()
    .find(paid => !isWorthReminding(Math.abs(paidBy(objectId, paid.day).owed)))?.day;
  const bills = readReportsInForce(db, [objectId]);
  /** Without a bill. */
  const materialAfter = (last: string) =>
    unbilledMaterial(db, objectId, [
      {from: FIRST_DAY, to: last},
      ...bills.filter(({to}) => to > last),
    ]);
  return {paidBy, settled, materialAfter};
}

/** How much of what the customer has paid went into material without a bill. */
export function paidForMaterial(
  db: Database,
  objectId: string,
  {added, received}: Record<'added' | 'received', Money>,
): Money {
  if (added <= 0 || received <= 0) return added;
  const {paidBy, settled, materialAfter} = readDoorstep(db, objectId);
  if (!settled) return added;
  return Math.min(materialAfter(settled), kopecks(received - paidBy(objectId, settled).received));
}

/** The last day of work before which the customer had paid for all till then, its material too; else the first one. */
export function owedSince(db: Database, objectId: string, first: string): string {
  const {paidBy, settled = FIRST_DAY, materialAfter} = readDoorstep(db, objectId);
  const {work_date: day, object_id, deleted_at} = outputs;
  const material = materialAfter(settled);
  const isPaidUp = (last: string) => {
    const {owed} = paidBy(objectId, last);
    const charged = () => material - materialAfter(last);
    return !isWorthReminding(owed) && !isWorthReminding(kopecks(owed + charged()));
  };
  const since = db
    .selectDistinct({day})
    .from(outputs)
    .where(and(eq(object_id, objectId), isNull(deleted_at), gt(day, first), gt(day, settled)))
    .orderBy(desc(day))
    .all()
    .find(worked => isPaidUp(dayFrom(worked.day, -1)));
  return since?.day ?? first;
}

/** No change is what a shop gives back, nor the day of handing over: «отдал за уборку на сдачу объекта». */
const CHANGE = [
  /(?<!на )сдачу.*(отда|верну(?!ли))|(отда|верну(?!ли)).*(?<!на )сдачу/i,
  // «Сдача» goes to somebody: «сдача Юле», and not «сдача объекта».
  /^\s*сдача(?:\s*$|\s+\p{L}*(?:[уюе]|ии)(?!\p{L}))/iu,
];

const isChange = (note: string): boolean => CHANGE.some(words => words.test(note));

const ADVANCE_BACK = /(возвра|верну(?!ли)).*(заказчи|аванс|задат|предоплат|переплат)/i;

export const isReturn = (note: string): boolean =>
  /возвра|верну(?!ли)/i.test(note) || isChange(note);

/** Whether the comment names the customer of the object. */
export const namesCustomer = (
  db: Database,
  objectId: string | null | undefined,
  note: CashInput['note'],
): boolean => nameScore(note ?? '', findRow(db, objects, objectId ?? '')?.customer_name ?? '') > 0;

/** «Я ей вернул», told on the customer's own object. */
const TO_HIM = /(?<!\p{L})(?:ей|ему|им)(?!\p{L})/iu;

const isGivenTo = (db: Database, objectId: string, note: string): boolean =>
  isChange(note) ||
  ADVANCE_BACK.test(note) ||
  (isReturn(note) && (TO_HIM.test(note) || namesCustomer(db, objectId, note)));

/** The comment with which the app itself opens the form for a refund. */
export const REFUND_NOTE = 'Возврат заказчику';

const isPerhapsRefund = ({kind, category}: Expense): boolean =>
  kind === 'out' && (category === 'other' || category === 'fuel');

/** By its comment, whether he had paid anything ahead or not. */
export const isToldAsRefund = (db: Database, op: Expense): boolean =>
  isPerhapsRefund(op) && Boolean(op.object_id) && isGivenTo(db, op.object_id!, op.note ?? '');

/** Bills have kopecks, and nobody gives these back. */
const ROUNDED_TO: readonly Money[] = [1_00, 10_00];

/**
 * Those of the operations that look like a customer's money given back: on his object went out what he had
 * paid ahead, or that in round figures, or some money that the note calls so. As an expense it leaves his advance
 * standing, and the next bill would count as paid.
 */
export function refundsAmong<Op extends Expense>(db: Database, ops: readonly Op[]): Op[] {
  const expenses = ops.flatMap(op =>
    isPerhapsRefund(op) && op.object_id ? [{op, objectId: op.object_id}] : [],
  );
  const paidBy = readPaid(db, [...new Set(expenses.map(({objectId}) => objectId))]);
  return expenses.flatMap(({op, objectId}) => {
    const {received, owed} = paidBy(objectId, op.op_date);
    const advance = kopecks(-owed);
    // Who has paid no more than he owed was given a lower price, and would owe it again.
    if (!isWorthReminding(advance)) return [];
    const isGivenBack = op.amount <= received && isGivenTo(db, objectId, op.note ?? '');
    const rest = Math.abs(advance - op.amount);
    // A new expense stands as fuel until he chooses: then only the sum tells, to the rouble or to ten.
    const isJust = rest === 0 || ROUNDED_TO.some(unit => rest < unit && op.amount % unit === 0);
    const isRest = op.category === 'fuel' ? isJust : isSmallRest(rest, advance);
    return isGivenBack || isRest ? [op] : [];
  });
}

/** Whether just that much was paid out on the object before: «вернули залог за леса». */
export const wentOut = (db: Database, {object_id, amount, op_date}: CashInput): boolean =>
  hasLive(
    db,
    cashOps,
    and(
      ...[eq(cashOps.object_id, object_id!), eq(cashOps.amount, amount)],
      ...[eq(cashOps.kind, 'out'), eq(cashOps.category, 'other'), lte(cashOps.op_date, op_date)],
    ),
  );

/** What the customer has to pay there in the end: a job without a bill has its material, too. */
function wholeOf(
  db: Database,
  objectId: string,
  {billedParts, unbilled: work, received}: BilledObjectFinance,
): Money {
  const added = addedByBills(db, objectId, readReportsInForce(db, [objectId]), work);
  return wholeDue({sent: sentTotal(billedParts), work, added, received});
}

/** Less than nothing for what he has paid ahead. */
export function owedOn(db: Database, objectId: string): Money {
  const finance = getObjectFinance(db, objectId);
  return kopecks(wholeOf(db, objectId, finance) - finance.received);
}

/** «Аванс за второй этаж» isn't measured by what is owed till then. */
export const isToldAsAdvance = ({note}: Pick<CashInput, 'note'>): boolean =>
  /аванс|задат(ок|к)|предоплат/i.test(note ?? '');

const digitsOf = (sum: Money): string => [...String(sum)].sort().join('');

/** 29 308,21 ₽ for 23 908,21 ₽: parts and advances are round. */
const isSwapped = (amount: Money, sums: readonly Money[]): boolean =>
  amount % 100_00 !== 0 && sums.some(sum => digitsOf(sum) === digitsOf(amount));

/**
 * What the customer owes on the object, where the payment has a digit too many or its digits in another order, is the
 * whole of a bill that was paid in part, is several times as much and more than he was ever to pay there, or a hundredth
 * or thousandth of it: else null. Where he owes nothing, anything may be paid ahead, and so it may while work there has
 * yet to be booked.
 */
export function owedInstead(
  db: Database,
  {category, amount, object_id, note}: CashInput,
  edited: Pick<CashOp, 'category' | 'amount' | 'object_id'> | null = null,
): Money | null {
  if (category !== 'customer_payment' || !object_id) return null;
  const isOfSame = edited?.category === category && edited.object_id === object_id;
  const before = isOfSame ? edited.amount : 0;
  if (amount === before) return null;
  const finance = getObjectFinance(db, object_id);
  const {billedParts, received, debt} = finance;
  const whole = wholeOf(db, object_id, finance);
  // Some pay for the work alone.
  const [owed, ofWork] = [whole, dueTotal(billedParts)].map(due =>
    kopecks(due - received + before),
  ) as [Money, Money];
  // What his bills ask of him is the figure that he and the object's card know.
  const asked = debt > 0 ? kopecks(debt + before) : owed;
  const bills = openBills(db, [object_id]).get(object_id) ?? [];
  const sums = [owed, ofWork, asked, ...bills.map(({rest}) => rest)];
  const isAllOwed = !isWorthReminding(Math.abs(amount - owed));
  const isMistyped =
    !sums.some(sum => Math.abs(sum - amount) < MONEY_TOLERANCE) &&
    (isSwapped(amount, sums) ||
      // Models are asked for kopecks, and some answer in rubles.
      sums.some(sum => isSmallRest(Math.abs(100 * amount - sum), sum)) ||
      (!isAllOwed && sums.some(sum => isSmallRest(Math.abs(amount - 10 * sum), amount))) ||
      bills.some(({total, rest}) => total === amount && isWorthReminding(total - rest - before)));
  const isAhead = isToldAsAdvance({note}) || waitingDays(db, object_id).length > 0;
  const isMore = isMistyped || (!isAhead && amount > MOST_BOUGHT * owed && amount > whole);
  // «Отдали тридцать» is said of thousands, and may be entered so.
  const isSlip = (isWorthReminding(owed) && isMore) || amount * 1000 <= owed;
  return isSlip ? asked : null;
}

/** The recorded expenses that look like it. The delivery on a receipt went to no customer. */
export function recordedRefunds(db: Database): CashOp[] {
  const isOther = and(eq(cashOps.kind, 'out'), eq(cashOps.category, 'other'));
  const expenses = db
    .select()
    .from(cashOps)
    .where(and(isOther, isNull(cashOps.deleted_at), isOwnObject(cashOps.object_id)))
    .all();
  const isOfPurchase = ({id, op_date}: CashOp) => paidWithPurchases(db, op_date).includes(id);
  return refundsAmong(db, expenses).filter(op => !isOfPurchase(op));
}

const returned = (amount: Money, day: string): string =>
  `возвращено ${formatRub(amount)} ${formatDate(day)}`;

/** The payment off which just that was taken already. */
export function returnedBefore(db: Database, refund: CashInput): CashOp | undefined {
  const {object_id, amount, op_date} = refund;
  if (!isPerhapsRefund(refund) || !object_id) return undefined;
  const isNoted = sql`instr(${cashOps.note}, ${returned(amount, op_date)}) > 0`;
  const isLowered = and(isCustomerPayment, eq(cashOps.object_id, object_id), isNoted);
  return db.select().from(cashOps).where(isLowered).all()[0];
}

/**
 * Lowers what the customer had paid by that day, from his latest payment on: it was the one paid ahead, and
 * earlier months stay as they were. What he has paid since is only taken for the rest. A part of the caller's
 * transaction.
 */
export function returnToCustomer(tx: Database, refund: CashInput, deps: ServiceDeps): void {
  const {object_id, op_date, note} = refund;
  const isLater = (payment: CashOp) => Number(payment.op_date > op_date);
  const payments = tx
    .select()
    .from(cashOps)
    .where(and(eq(cashOps.object_id, object_id!), isCustomerPayment))
    .orderBy(desc(cashOps.op_date), desc(cashOps.created_at))
    .all()
    .sort((a, b) => isLater(a) - isLater(b));
  let left = refund.amount;
  for (const payment of payments) {
    const back = kopecks(Math.min(left, payment.amount));
    if (back === 0) return;
    left = kopecks(left - back);
    if (back === payment.amount) {
      deleteCashOp(tx, payment.id, deps);
      continue;
    }
    const notes = [payment.note, returned(back, op_date), note?.trim()].filter(Boolean).join(', ');
    const amount = kopecks(payment.amount - back);
    updateCashOp(tx, payment.id, {...payment, amount, note: notes}, deps);
  }
  // More than he had ever paid.
  if (left > 0) createCashOp(tx, {...refund, amount: left}, deps);
}

/** Makes a recorded expense the refund that it was. */
export function takeAsRefund(db: Database, expenseId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const expense = getCashOp(tx, expenseId);
    deleteCashOp(tx, expenseId, deps);
    returnToCustomer(tx, expense, deps);
  });
}
