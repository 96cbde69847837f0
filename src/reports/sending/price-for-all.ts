import {and, desc, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {rehearse} from '#/db/immediately';
import {cashOps} from '#/db/schema/ledger';
import type {Money, Period, ReportLine} from '#/domain';
import {
  dayFrom,
  formatPeriod,
  formatRub,
  inQuotes,
  isAboutSum,
  isBargain,
  isForAll,
  isNamedOnBill,
  isRounding,
  isWorthReminding,
  kopecks,
  localDay,
  overrideLinePrice,
  reportTotals,
  upTo,
} from '#/domain';
import {readReportsInForce, reportPayments} from '#/ledger/bills/billing';
import {workAtRoomPrices} from '#/ledger/bills/room-prices';
import {storedLines} from '#/ledger/bills/stored-lines';
import type {CashInput} from '#/ledger/money/cash';
import {deleteCashOp, isCustomerPayment} from '#/ledger/money/cash';
import {returnToCustomer} from '#/ledger/money/refunds';
import {getObject} from '#/ledger/objects/objects';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {listOutputs} from '#/ledger/output/outputs';
import {isJobOver, paidBeyondBills} from '#/reports/editor/extras';
import type {NeverBilled} from '#/reports/lines/never-billed';
import {linesToBill, neverBilled} from '#/reports/lines/never-billed';
import {draftToStore, linesAnew} from '#/reports/lines/report-changes';
import type {ReportContent, SentPeriod} from '#/reports/records/records';
import {
  continueDraft,
  deleteDraft,
  firstDay,
  liveReport,
  nextReportPeriod,
  openDraft,
  sentPeriods,
} from '#/reports/records/records';
import {billPaidJob, paidJobNote, paidWithoutBill} from './paid-without-bill';
import {acceptVerbally, unacceptReport, withdrawReport} from './sent-reports';

const LAST_DAY = '~';

interface Settling {
  label: string;
  book: (db: Database, deps: ServiceDeps) => void;
}

/** What the customer has paid beyond all that is recorded, or less than that. */
export interface PaidBeyond {
  text: string;
  /** Each bills it in one press, the likeliest first. */
  settle: Settling[];
  /** What he gets back if there is no more to charge. */
  back?: Money;
  /** Where work is switched off that comes to just that. */
  bill?: SentPeriod;
}

/** It stays an advance for work that never comes: the price was agreed on the doorstep, or something was forgotten. */
export function paidBeyond(
  db: Database,
  objectId: string,
  never: NeverBilled,
  today: string,
  isClosing = false,
): PaidBeyond | null {
  const {due, received, next, work, material} = never;
  const job = next && paidWithoutBill(db, objectId, next);
  if (job && job.beyond !== 0) {
    const book: Settling['book'] = (...books) => billJobBefore(objectId, next, ...books);
    const later = job.beyond < 0 ? payLater(db, objectId, never, today) : [];
    return {text: paidJobNote(job), settle: [{label: 'Провести отдельно', book}, ...later]};
  }
  const beyond = kopecks(received - due);
  // Parts that were sold on the doorstep look like a loss: only bills make them revenue.
  const isSold = material > 0 && due - work >= material;
  const isSmall = !isWorthReminding(Math.abs(beyond));
  const mayBeRounded = isClosing && beyond > 0 && !isRounding(beyond);
  if (isSmall && !isSold && !mayBeRounded) return null;
  const isForMore = !isClosing && isForWorkToCome(db, objectId, beyond);
  const settle = isForMore ? [] : priceForAll(db, objectId, beyond, today);
  if (isSmall && !isSold) {
    const text = `Заказчик заплатил на ${formatRub(beyond)} больше, чем записано. Если это не долг, нажмите «Это цена за всё».`;
    return settle.length > 0 ? {text, settle} : null;
  }
  if (isSmall) {
    const advice =
      settle.length > 0
        ? 'Нажмите «Это цена за всё».'
        : 'Сделайте отчёт и отметьте «Принят на словах».';
    const text = `Материал на ${formatRub(material)} оплачен без отчёта, поэтому маржа меньше на эту сумму. ${advice}`;
    return {text, settle};
  }
  if (beyond < 0) {
    const days = next ?? lastVerbal(db, objectId)?.period;
    if (!days || settle.length === 0) return null;
    // Who transfers the money next day has agreed on it, too, but perhaps on a part of it.
    const isPaidOnSpot = isJobOver(db, objectId, days);
    if (!isPaidOnSpot && !isClosing) return null;
    const less = `Заказчик заплатил на ${formatRub(-beyond)} меньше, чем записано. Если столько и договорились, нажмите «Это цена за всё».`;
    if (!next) return {text: less, settle};
    const later = payLater(db, objectId, never, today);
    // Who gets bills is sent one of this, too.
    const advice = later.length > 0 ? 'нажмите «Остальное доплатит»' : 'отправьте отчёт';
    const text = `${less} Если остальное отдаст потом, ${advice}: разница встанет в его долг.`;
    return {text, settle: isPaidOnSpot ? [...settle, ...later] : [...later, ...settle]};
  }
  const left = leftOutFor(db, objectId, beyond);
  if (left) {
    const {name, bill} = left;
    const text = `Заказчик заплатил на ${formatRub(beyond)} больше, чем должен. Возможно, эти деньги за работу ${inQuotes(name)}: в отчёте за ${formatPeriod(bill)} она выключена. Если она сверх цены, включите её там.`;
    return {text, settle, back: beyond, bill};
  }
  const advice =
    settle.length > 0
      ? 'Если столько и договорились, нажмите «Это цена за всё», иначе эти деньги останутся вашим долгом.'
      : 'Если это цена за всё, добавьте их в отчёт своей строкой и отправьте его или нажмите «Принят на словах», иначе они останутся вашим долгом.';
  const text = `Заказчик заплатил на ${formatRub(beyond)} больше, чем записано. Если забыта работа или материал со склада, внесите их. ${advice}`;
  return {text, settle, back: beyond};
}

/** The work that a bill has left out as part of a price and that comes to this sum: it may have been agreed besides. */
function leftOutFor(db: Database, objectId: string, sum: Money) {
  const bills = readReportsInForce(db, [objectId]);
  return workAtRoomPrices(db, bills, {objectIds: [objectId], isAll: true})
    .filter(({name, work}) => name && isAboutSum(sum, work))
    .flatMap(({name, passedBy}) =>
      bills.filter(({id}) => id === passedBy).map(bill => ({name, bill})),
    )
    .at(-1);
}

/** Makes a debt of what is done and not paid, where no bill was ever sent: home names nobody else who owes. */
export function payLater(
  db: Database,
  objectId: string,
  {due, received, next}: NeverBilled,
  today: string,
): Settling[] {
  const isVerbal = sentPeriods(db, objectId).every(
    ({id}) => liveReport(db, id).format === 'verbal',
  );
  if (!next || !isVerbal || !isWorthReminding(due - received)) return [];
  const label = received > 0 ? 'Остальное доплатит' : 'Заплатит потом';
  return [{label, book: billing(objectId, 0, today)}];
}

/** A favour after the last bill, or work that had to be done again, is billed at nothing. */
export function doneForNothing(
  db: Database,
  objectId: string,
  {due, received, work, material, versions}: NeverBilled,
  today: string,
): Settling[] {
  const open = kopecks(work + material);
  const isPaidFor = isWorthReminding(kopecks(received - (due - open)));
  if (open === 0 || isPaidFor || versions.length > 0) return [];
  const bill = nextBill(db, objectId, today);
  const isAfterBill = bill && sentPeriods(db, objectId).some(({to}) => to < bill.period.from);
  if (!isAfterBill) return [];
  const lines = bill.lines.map(line => overrideLinePrice({...line, qty_billed: line.qty_fact}, 0));
  const book: Settling['book'] = (books, deps) =>
    void acceptVerbally(books, {objectId, ...bill, lines}, deps);
  // Material alone may be in a price that was billed.
  return [{label: work > 0 ? 'Сделано бесплатно' : 'Не выставлять материал', book}];
}

/** What comes of a payment beyond a price for everything, or for an object that is out of work: who pays later rounds, too. */
export function paidBeyondAfter(
  db: Database,
  objectId: string,
  pay: (tx: Database) => void,
  today: string,
): PaidBeyond | null {
  const hasPrice = lastVerbal(db, objectId)?.lines.some(isForAll);
  if (getObject(db, objectId)?.status === 'active' && !hasPrice) return null;
  return rehearse(db, tx => {
    pay(tx);
    return toSettle(tx, objectId, neverBilled(tx, objectId, today), today);
  });
}

/** The same of work that is booked after its payment, on an object that nobody closes again. */
export function bookPaidWork(
  db: Database,
  objectId: string | null,
  book: () => void,
  today: string,
): PaidBeyond | null {
  const isClosed = objectId && getObject(db, objectId)?.status !== 'active';
  const ahead = isClosed ? aheadBy(neverBilled(db, objectId, today)) : 0;
  book();
  if (!isClosed || !isWorthReminding(ahead)) return null;
  const never = neverBilled(db, objectId, today);
  return isBargain(ahead, ahead - aheadBy(never)) ? toSettle(db, objectId, never, today) : null;
}

const aheadBy = ({received, due}: NeverBilled): Money => kopecks(received - due);

/** What can be settled now: with more work to book, nobody knows yet what was paid beyond it. */
function toSettle(
  db: Database,
  objectId: string,
  never: NeverBilled,
  today: string,
): PaidBeyond | null {
  if (outputDraftPool(db, objectId).some(({left}) => !left)) return null;
  const paid = paidBeyond(db, objectId, never, today);
  return paid && paid.settle.length > 0 ? paid : null;
}

/**
 * Paid after all work that is entered, when nothing was owed, or little of a price that was paid in part: who calls again
 * pays at the door, and his work is entered in the evening.
 */
function isForWorkToCome(db: Database, objectId: string, beyond: Money): boolean {
  const [payment, earlier] = db
    .select()
    .from(cashOps)
    .where(and(isCustomerPayment, eq(cashOps.object_id, objectId)))
    .orderBy(desc(cashOps.op_date), desc(cashOps.created_at))
    .limit(2)
    .all();
  const [work] = listOutputs(db, objectId, 1);
  if (!payment || !work || payment.op_date <= work.work_date) return false;
  const price = lastVerbal(db, objectId)?.lines.filter(isForAll) ?? [];
  // Who rounds up a rest gives less beyond it than the rest; a whole visit may cost several times its list price.
  const isRest = earlier !== undefined && earlier.op_date >= work.work_date;
  return payment.amount <= (isRest ? 2 : 1) * beyond && beyond > -reportTotals(price).billed;
}

/** Bills what was paid as the price for all that is open; nothing where a customer holds a bill of it. */
function priceForAll(db: Database, objectId: string, beyond: Money, today: string): Settling[] {
  const {billed} = reportTotals(nextBill(db, objectId, today)?.lines ?? []);
  // Otherwise more is open than this bill, or a price was typed in its draft.
  const isAll = isRounding(paidBeyondBills(db, objectId) - billed - beyond);
  return isAll && billRaisedBy(db, objectId, beyond, today)
    ? [{label: 'Это цена за всё', book: billing(objectId, beyond, today)}]
    : [];
}

const billing =
  (objectId: string, beyond: Money, today: string): Settling['book'] =>
  (db, deps) =>
    db.transaction(tx => {
      const bill = billRaisedBy(tx, objectId, beyond, today);
      if (bill) acceptVerbally(tx, {objectId, ...bill}, deps);
    });

/** The next bill, or the last one where the customer holds no copy of it, with what was paid beyond it. */
function billRaisedBy(
  db: Database,
  objectId: string,
  beyond: Money,
  today: string,
): ReportContent | null {
  const bill = nextBill(db, objectId, today) ?? lastVerbal(db, objectId);
  const lines = bill && raisedBy(bill.lines, beyond);
  return lines && {...bill, lines};
}

/** At a price for everything that is higher by this sum; null where nobody would have agreed to it. */
function raisedBy(lines: readonly ReportLine[], sum: Money): ReportLine[] | null {
  const others = lines.filter(line => !isForAll(line));
  const {billed} = reportTotals(others);
  const agreed = kopecks(reportTotals(lines).billed + sum);
  return others.some(isNamedOnBill) && isBargain(agreed, billed)
    ? [...others, ...upTo(agreed, billed)]
    : null;
}

function nextBill(db: Database, objectId: string, today: string): ReportContent | null {
  const draft = openDraft(db, objectId, today);
  if (draft) return {period: draft.period, lines: draftToStore(db, liveReport(db, draft.id))};
  const period = nextReportPeriod(db, objectId, today);
  const lines = linesToBill(db, objectId, period);
  if (!period || lines.length === 0) return null;
  const day = listOutputs(db, objectId, 1)[0]?.work_date ?? today;
  const isOver = day >= period.from && day < today && !firstDay(db, objectId, dayFrom(day, 1));
  // Who closes a visit later has earned its price on its day, and may be called again today.
  return {period: isOver ? {...period, to: day} : period, lines};
}

/** The last one that begins by this day, or the first where he has paid before. */
function lastVerbal(
  db: Database,
  objectId: string,
  day = LAST_DAY,
): (ReportContent & {id: string}) | null {
  const bills = sentPeriods(db, objectId);
  const last = bills.filter(({from}) => from <= day).at(-1) ?? bills[0];
  if (!last || liveReport(db, last.id).format !== 'verbal') return null;
  const {id, ...period} = last;
  return {id, period, lines: storedLines(db, id)};
}

/** The days of a price for everything that is the last word on the object: what is entered late belongs to it. */
export function daysPaidForAll(db: Database, objectId: string, today: string): Period | null {
  const last = lastVerbal(db, objectId);
  return last?.lines.some(isForAll) && !nextBill(db, objectId, today) ? last.period : null;
}

function billJobBefore(objectId: string, next: Period, db: Database, deps: ServiceDeps): void {
  db.transaction(tx => {
    const begun = openDraft(tx, objectId, localDay(deps.now()))?.id;
    if (begun) continueDraft(tx, begun, deps);
    billPaidJob(tx, objectId, next, deps, begun);
  });
}

/**
 * A visit that was entered on the wrong object leaves no debt there once its work and its payment are gone: where just
 * that is owed of a bill by word of mouth, it goes down to what the books have.
 */
export function dropGoneWork(db: Database, objectId: string, deps: ServiceDeps): boolean {
  const beyond = paidBeyondBills(db, objectId);
  if (beyond >= 0) return false;
  const payments = reportPayments(db, objectId);
  const withoutGone = ({id, ...period}: SentPeriod): ReportContent | null => {
    const report = liveReport(db, id);
    if (report.format !== 'verbal') return null;
    const lines = linesAnew(db, report).filter(line => !isForAll(line));
    const {billed} = reportTotals(lines);
    const gone = kopecks(report.total_billed - billed);
    const owed = kopecks(report.total_billed - payments.get(id)!.paid);
    // He may owe other bills, too.
    const isOwed = isRounding(owed - gone) || isRounding(beyond + gone);
    const told = storedLines(db, id).filter(line => !isForAll(line));
    return isOwed && reportTotals(told).billed > billed ? {period, lines} : null;
  };
  for (const bill of sentPeriods(db, objectId)) {
    const left = withoutGone(bill);
    if (!left) continue;
    db.transaction(tx => {
      if (left.lines.some(line => line.qty_billed !== 0)) {
        return void acceptVerbally(tx, {objectId, ...left}, deps);
      }
      unacceptReport(tx, bill.id, deps);
      withdrawReport(tx, bill.id, deps);
      deleteDraft(tx, bill.id, deps);
    });
    return true;
  }
  return false;
}

export const changePayment = (
  db: Database,
  id: string,
  change: (tx: Database) => void,
  deps: ServiceDeps,
): void => changePaid(db, findRow(db, cashOps, id), change, deps);

/** What wasn't paid after all is still owed, but for what was agreed beyond the list. */
export const deletePayment = (db: Database, id: string, deps: ServiceDeps): void =>
  changePaid(db, findRow(db, cashOps, id), tx => deleteCashOp(tx, id, deps), deps, true);

/**
 * Changes what the customer has paid, and with it the price for everything that was made of it: neither a debt nor an
 * advance stays.
 */
export function changePaid(
  db: Database,
  paid: Pick<CashInput, 'object_id' | 'op_date'> | undefined,
  change: (tx: Database) => void,
  deps: ServiceDeps,
  isOwed = false,
): void {
  db.transaction(tx => {
    const objectId = paid?.object_id;
    const bill = objectId ? lastVerbal(tx, objectId, paid.op_date) : null;
    const before = objectId ? paidBeyondBills(tx, objectId) : 0;
    // Later work may still be owed.
    const isForBill =
      bill?.lines.some(isForAll) &&
      isRounding(Math.max(0, before)) &&
      reportPayments(tx, objectId!).get(bill.id)!.status === 'paid';
    change(tx);
    if (objectId && dropGoneWork(tx, objectId, deps)) return;
    if (!bill || !isForBill) return;
    const more = kopecks(paidBeyondBills(tx, objectId!) - before);
    const agreedBeyond = Math.max(0, reportTotals(bill.lines.filter(isForAll)).billed);
    const beyond = isOwed ? Math.max(more, -agreedBeyond) : more;
    if (isRounding(beyond)) return;
    const lines = raisedBy(bill.lines, beyond) ?? bill.lines.filter(line => !isForAll(line));
    acceptVerbally(tx, {objectId: objectId!, ...bill, lines}, deps);
  });
}

/**
 * Takes what a customer who was quits got back off his payment and off the price for everything. Tells whether he is quits
 * again: of a bill that he holds he would owe it.
 */
export function lowerPaidPrice(tx: Database, refund: CashInput, deps: ServiceDeps): boolean {
  const objectId = refund.object_id!;
  const today = localDay(deps.now());
  const now = () => neverBilled(tx, objectId, today);
  const isQuits = () => !isWorthReminding(Math.abs(aheadBy(now())));
  if (!isQuits() || refund.amount > now().received) return false;
  changePaid(tx, refund, books => returnToCustomer(books, refund, deps), deps);
  if (!isQuits()) toSettle(tx, objectId, now(), today)?.settle[0]?.book(tx, deps);
  return isQuits();
}
