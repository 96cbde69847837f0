import {and, desc, eq, isNotNull, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {cashOps, objects} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {brigadeLinks, brigadeReports} from '#/db/schema/team';
import type {BilledReport, Money} from '#/domain';
import {
  bookDay,
  dayFrom,
  formatRub,
  groupBy,
  isBargain,
  isRounding,
  isSmallRest,
  isWorthReminding,
  kopecks,
  reportsInForce,
  startOfDay,
  sumKopecks,
} from '#/domain';
import {isOfEarlierAccount, isOwnObject} from '#/ledger/crews/links';
import {isCustomerPayment} from '#/ledger/money/cash';
import {firstEntered} from '#/ledger/trash/versions';
import {reportContents} from './billing-amounts';

export interface ReportPayment {
  status: 'draft' | 'sent' | 'accepted' | 'paid';
  billed: Money;
  paid: Money;
  /** The rest is paid to an earlier account of a crew member, and nobody tells this one. */
  unheard?: boolean;
  /** Nothing was paid in answer to what the customer has: an advance has covered it, or his version asks for more. */
  isUnanswered?: boolean;
  /** The last payment that went into it, where that paid other bills as well. */
  withOthers?: Money;
  /** What the text that went out with it says that he has paid of it. */
  told?: Money;
  /** What that text asks for, where another bill or a corrected payment leaves something else to pay. */
  asked?: AskedRest;
}

export interface AskedRest {
  sum: Money;
  /** What he has paid of it since. */
  paidSince: Money;
}

/** For queries over reports: one on an owner's object is a crew member's to him. */
const isToCustomer = isOwnObject(reports.object_id);

/** Sent, and on an owner's object accepted by him: only then the customer owes what it bills. */
const isCounted = and(
  isNull(reports.deleted_at),
  isNotNull(reports.sent_at),
  or(isNotNull(reports.accepted_at), isToCustomer),
);

/** Another device may have sent it anew since its words were stored. */
const isOfThisVersion = sql`json_extract(${reports.sent_words}, '$.sent_at') = ${reports.sent_at}`;

/** What the version that the customer has bills; null where nothing is known of it. */
const billedToHim = sql<Money | null>`case
  when ${reports.edited_at} is null then ${reports.total_billed}
  when ${isOfThisVersion} then ${reports.sent_words} ->> 'billed' end`;

export const billedToCustomer = (db: Database, id: string): Money | null =>
  db.select({billed: billedToHim}).from(reports).where(eq(reports.id, id)).get()!.billed;

/** When the report last took its present form: of two that share a day, the later one counts. */
const lastSent = sql<string>`max(coalesce(${reports.sent_at}, ''), coalesce(${reports.edited_at}, ''))`;

/** A sent report, without what its lines say. */
export interface CountedReport extends Omit<BilledReport, 'material' | 'work'> {
  objectId: string;
  /** The owner of a crew's object owes it from his acceptance on. */
  owedSince: string;
}

/** The reports that count as billed, by object and the first made first. */
function countedReportsByObject(
  db: Database,
  objectIds?: readonly string[],
): Map<string, CountedReport[]> {
  const rows = db
    .select({
      id: reports.id,
      objectId: reports.object_id,
      from: reports.period_from,
      to: reports.period_to,
      totalBilled: reports.total_billed,
      sentAt: lastSent,
      owedSince: sql<string>`iif(${isToCustomer}, ${reports.sent_at}, ${reports.accepted_at})`,
    })
    .from(reports)
    .where(and(isCounted, objectIds && isOneOf(reports.object_id, objectIds)))
    .orderBy(reports.created_at, reports.id)
    .all();
  return groupBy(rows, report => report.objectId);
}

/** The newest first. */
export function liveObjectIds(db: Database): string[] {
  return db
    .select({id: objects.id})
    .from(objects)
    .where(isNull(objects.deleted_at))
    .orderBy(desc(objects.created_at))
    .all()
    .map(({id}) => id);
}

/** The reports that count towards revenue, of these objects or of all live ones: the latest of each first. */
export function readReportsInForce(db: Database, objectIds?: readonly string[]): CountedReport[] {
  if (objectIds?.length === 0) return [];
  const counted = countedReportsByObject(db, objectIds);
  return (objectIds ?? liveObjectIds(db)).flatMap(id => reportsInForce(counted.get(id) ?? []));
}

/** Those of one object, the earliest days first. */
export const billsInForce = (db: Database, objectId: string): CountedReport[] =>
  readReportsInForce(db, [objectId]).sort((a, b) => (a.from < b.from ? -1 : 1));

export function billedReportsByObject(
  db: Database,
  objectIds?: readonly string[],
): Map<string, (BilledReport & CountedReport)[]> {
  const counted = countedReportsByObject(db, objectIds);
  const contents = reportContents(
    db,
    [...counted.values()].flat().map(report => report.id),
  );
  return new Map(
    [...counted].map(([objectId, ofObject]) => [
      objectId,
      ofObject.map(report => ({...report, ...contents.get(report.id)!})),
    ]),
  );
}

/** How the customer's payments cover each live report of the object. */
export const reportPayments = (db: Database, objectId: string): Map<string, ReportPayment> =>
  paymentsOn(db, [objectId]);

/** The same for the reports of several objects, by their ids. */
export function paymentsOn(db: Database, objectIds: readonly string[]): Map<string, ReportPayment> {
  const rows = db
    .select({
      id: reports.id,
      sent_at: reports.sent_at,
      edited_at: reports.edited_at,
      accepted_at: reports.accepted_at,
      billed: reports.total_billed,
      toHim: billedToHim,
    })
    .from(reports)
    .where(and(isOneOf(reports.object_id, objectIds), isNull(reports.deleted_at)))
    .orderBy(reports.created_at, reports.id)
    .all();
  const paid = paidBills(db, countedReportsByObject(db, objectIds));
  const unheard = reportsOfEarlierAccounts(db, objectIds);
  return new Map(
    rows.map(({id, sent_at, edited_at, accepted_at, billed, toHim}): [string, ReportPayment] => {
      const {sum: covered, at, last, offered, told, since} = paid.get(id) ?? UNPAID;
      const isOfOtherSum = edited_at === null || toHim !== billed;
      const isAhead = covered > 0 && sent_at !== null && at < sent_at && isOfOtherSum;
      const isPaid = covered > 0 && isRounding(billed - covered);
      const status = isPaid ? 'paid' : !sent_at ? 'draft' : accepted_at ? 'accepted' : 'sent';
      const asksMore = edited_at !== null && isWorthReminding((toHim ?? 0) - offered);
      const marks = {
        ...(unheard.has(id) && {unheard: true}),
        ...((isAhead || asksMore) && {isUnanswered: true}),
      };
      const paidWith = last > covered && {withOthers: last};
      const isOther = isWorthReminding(Math.abs(covered - since - told));
      const rest = {sum: kopecks(billed - told), paidSince: since};
      const asked = isOther && edited_at === null && {asked: rest};
      const named = told > 0 && {told, ...asked};
      return [id, {status, billed, paid: covered, ...marks, ...paidWith, ...named}];
    }),
  );
}

/** The open bill of which that much is left, but for kopecks: who pays it means this one, whatever older ones there are. */
export function billOfRest(db: Database, objectId: string, amount: Money): string | null {
  const payments = reportPayments(db, objectId);
  const inForce = new Set(readReportsInForce(db, [objectId]).map(({id}) => id));
  const isMeant = (id: string, {billed, paid}: ReportPayment) =>
    inForce.has(id) && isRounding(billed - paid - amount);
  return [...payments].find(([id, payment]) => isMeant(id, payment))?.[0] ?? null;
}

/** What is left of the reports on an owner's object that he pays to an earlier account. */
export function owedToEarlierAccounts(db: Database, objectId: string): Money {
  if (reportsOfEarlierAccounts(db, [objectId]).size === 0) return 0;
  const payments = [...reportPayments(db, objectId).values()].filter(({unheard}) => unheard);
  return sumKopecks(payments.map(({billed, paid}) => billed - paid));
}

function reportsOfEarlierAccounts(db: Database, objectIds: readonly string[]): Set<string> {
  const {report_id: id, account, object_id, status} = brigadeReports;
  const accepted = db
    .select({id, account, link: {account: brigadeLinks.account}})
    .from(brigadeReports)
    .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, object_id))
    .where(and(isOneOf(object_id, objectIds), eq(status, 'accepted')))
    .all();
  const earlier = accepted.filter(({account, link}) => isOfEarlierAccount(db, link, account));
  return new Set(earlier.map(report => report.id));
}

/** What the customer of each object hasn't paid of his bills, and since when he owes it. */
export function openBills(
  db: Database,
  objectIds: readonly string[],
): Map<string, {id: string; since: string; total: Money; rest: Money}[]> {
  const counted = countedReportsByObject(db, objectIds);
  const paid = paidBills(db, counted);
  const restOf = ({id, totalBilled}: CountedReport) => kopecks(totalBilled - paid.get(id)!.sum);
  const unheard = reportsOfEarlierAccounts(db, objectIds);
  const open = Array.from(counted, ([id, bills]) => {
    const isOpen = (bill: CountedReport) => !unheard.has(bill.id) && isWorthReminding(restOf(bill));
    return [id, reportsInForce(bills).filter(isOpen)] as const;
  });
  return new Map(
    open.map(([objectId, bills]) => [
      objectId,
      bills.map(bill => ({
        ...{id: bill.id, since: bill.owedSince},
        ...{total: bill.totalBilled, rest: restOf(bill)},
      })),
    ]),
  );
}

interface Paid {
  sum: Money;
  /** When he paid the last of it. */
  at: string;
  /** What that payment came to, with what it paid of other bills. */
  last: Money;
  /** What he would have paid of it, had it been larger. */
  offered: Money;
  /** What the text that went out with the bill says of it. */
  told: Money;
  /** What was entered after that. */
  since: Money;
}

const UNPAID: Paid = {sum: 0, at: '', last: 0, offered: 0, told: 0, since: 0};

/** What the customers have paid of each bill in force, by its id. */
function paidBills(
  db: Database,
  counted: ReadonlyMap<string, readonly CountedReport[]>,
): Map<string, Paid> {
  const payments = groupBy(customerPayments(db, [...counted.keys()]), ({object_id}) => object_id!);
  const told = toldPayments(db, [...counted.keys()]);
  return new Map(
    [...counted].flatMap(([objectId, bills]) => {
      const inForce = new Set(reportsInForce(bills));
      const oldestFirst = bills.filter(bill => inForce.has(bill));
      return [...allocatePayments(oldestFirst, payments.get(objectId) ?? [], told)];
    }),
  );
}

/** How much of each bill its text has called paid. */
function toldPayments(db: Database, objectIds: readonly string[]): Map<string, Money> {
  const told = sql<Money>`${reports.sent_words} ->> 'paid'`;
  const rows = db
    .select({id: reports.id, told})
    .from(reports)
    .where(and(isOneOf(reports.object_id, objectIds), isOfThisVersion, sql`${told} > 0`))
    .all();
  return new Map(rows.map(row => [row.id, row.told]));
}

type CustomerPayment = Pick<typeof cashOps.$inferSelect, 'object_id' | 'amount' | 'report_id'> & {
  /** When it was entered; of one that was entered on a later day, the end of its own. */
  at: string;
};

function customerPayments(db: Database, objectIds: readonly string[]): CustomerPayment[] {
  const {id, object_id, amount, report_id, op_date} = cashOps;
  const payments = db
    .select({id, object_id, amount, report_id, op_date})
    .from(cashOps)
    .where(and(isOneOf(object_id, objectIds), isCustomerPayment))
    .orderBy(id)
    .all();
  const ids = payments.map(payment => payment.id);
  const entered = firstEntered(db, 'cash', ids);
  return payments.map(payment => {
    const at = entered.get(payment.id)!;
    const isLate = payment.op_date < bookDay(at);
    return {...payment, at: isLate ? startOfDay(dayFrom(payment.op_date, 1)) : at};
  });
}

/**
 * A payment pays the report that it was made for, and then the oldest ones. Where a text has named what was paid of a
 * report, money of that time pays no more of it, unless something is left; and those before it come first, as they were
 * paid when it went out. The kopecks by which a round sum misses a bill are settled with it, and the next one begins at
 * nothing.
 */
function allocatePayments(
  oldestFirst: readonly CountedReport[],
  payments: readonly CustomerPayment[],
  toldPaid: ReadonlyMap<string, Money>,
): Map<string, Paid> {
  const paid = new Map<string, Paid>(
    oldestFirst.map(({id, totalBilled}) => {
      return [id, {...UNPAID, sum: Math.min(0, totalBilled), told: toldPaid.get(id) ?? 0}];
    }),
  );
  const givenBack = oldestFirst.map(({totalBilled, owedSince}) => {
    return {amount: -Math.min(0, totalBilled), report_id: null, at: owedSince};
  });
  const inTurn = [...givenBack, ...payments].sort((a, b) => (a.at < b.at ? -1 : 1));
  const upToLastTold = oldestFirst.filter((_, place) =>
    oldestFirst.slice(place).some(({id}) => toldPaid.has(id)),
  );
  const whole = (bill: CountedReport) => ({bill, upTo: bill.totalBilled});
  for (const {amount, report_id, at} of inTurn) {
    const asTold = (bill: CountedReport) => {
      const told = at <= bill.owedSince && toldPaid.get(bill.id);
      return {bill, upTo: Math.min(bill.totalBilled, told || bill.totalBilled)};
    };
    let left = amount;
    for (const {bill, upTo} of [
      ...oldestFirst.filter(({id}) => id === report_id).map(whole),
      ...upToLastTold.map(asTold),
      ...oldestFirst.map(whole),
    ]) {
      const before = paid.get(bill.id)!;
      const rest = upTo - before.sum;
      if (isRounding(left) || rest < 0 || isRounding(rest)) continue;
      const share = Math.min(left, rest);
      const since = before.since + (at > bill.owedSince ? share : 0);
      const offered = before.sum + left;
      paid.set(bill.id, {...before, sum: before.sum + share, at, last: amount, offered, since});
      left -= share;
    }
  }
  return paid;
}

/** He rounds what he pays: the rest stays owed until it is forgiven, but he has agreed to the bill. */
export const isAllButPaid = ({billed, paid}: ReportPayment): boolean =>
  paid > 0 && !isWorthReminding(billed - paid);

/** Whether the customer had agreed to a version before the present one. */
const hadAgreed = sql`json_extract(${reports.sent_words}, '$.had_agreed') = 1 and ${isOfThisVersion}`;

/** Whether he has accepted a sent report or paid it, in this version or before: then its prices are settled. */
export function hasAgreedTo(db: Database, objectId: string, id: string): boolean {
  const payment = reportPayments(db, objectId).get(id)!;
  const hasAgreed = payment.status !== 'sent' || isAllButPaid(payment);
  return hasAgreed || hasAny(db, reports, and(eq(reports.id, id), hadAgreed));
}

/** When he first did; nothing where that was a version before. */
export function agreedAt(db: Database, objectId: string, id: string): string {
  const {accepted_at} = reports;
  const isHis = eq(reports.id, id);
  if (hasAny(db, reports, and(isHis, hadAgreed))) return '';
  const {accepted} = db.select({accepted: accepted_at}).from(reports).where(isHis).get()!;
  const paid = paidBills(db, countedReportsByObject(db, [objectId])).get(id)?.at;
  return [accepted, paid].flatMap(at => at || []).sort()[0] ?? '';
}

type SentForm = Pick<
  typeof reports.$inferSelect,
  'format' | 'edited_at' | 'accepted_at' | 'link_id'
>;

/** Whether the customer was sent a version that asks for something else, and has agreed to no other since. */
export const holdsEarlierVersion = (report: SentForm, payment?: ReportPayment | null): boolean =>
  report.format !== 'verbal' && knowsEarlierVersion(report, payment);

/** The same also where he was only told of it. */
export function knowsEarlierVersion(
  {edited_at, accepted_at, link_id}: Omit<SentForm, 'format'>,
  payment?: ReportPayment | null,
): boolean {
  if (payment?.status === 'draft') return false;
  if (payment && isAllButPaid(payment) && !payment.isUnanswered) return false;
  if (edited_at === null) return payment?.asked !== undefined;
  // A link goes on showing what it was made for.
  return link_id !== null || accepted_at === null || accepted_at <= edited_at;
}

export function paymentNote({status, billed, paid, unheard}: ReportPayment): string {
  if (status === 'paid') return 'оплачен';
  if (billed <= 0) return 'оплаты не ждём';
  if (unheard) return 'об оплате узнает прежний аккаунт';
  if (paid <= 0) return `ждём оплату ${formatRub(billed)}`;
  return `оплачено ${formatRub(paid)} из ${formatRub(billed)}, осталось ${formatRub(kopecks(billed - paid))}`;
}

/** «Шестьдесят отдал, четыре с половиной я простил»: so much is let go when bills are paid in cash. */
const FORGIVEN_PART = 10;

/**
 * What is left of a bill that is nearly paid, and may have been let go. With what all bills of a job came to, the last of
 * them may be short by more: a bargain at the end is one on the whole.
 */
export function restToForgive(payment: ReportPayment, wholeJob: Money = 0): Money | null {
  const {status, billed, paid, withOthers = 0} = payment;
  const rest = kopecks(billed - paid);
  const isOpen = status !== 'draft' && status !== 'paid' && paid > 0;
  const whole = Math.max(billed, withOthers, isBargain(paid, billed) ? wholeJob : 0);
  return isOpen && isSmallRest(rest, whole, FORGIVEN_PART) ? rest : null;
}

/** Who has let the rest go must say so, or it is owed for good. */
export function restNote(payment: ReportPayment): string | null {
  const rest = restToForgive(payment);
  return rest === null
    ? null
    : `Если ${formatRub(rest)} простили, нажмите в отчёте «Простить», и долга не будет.`;
}
