import {and, between, desc, eq, isNotNull, isNull, not, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {cashOps, outputs} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {brigadeLinks, brigadeReports, teamDrafts} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {BilledReport, Money, Period} from '#/domain';
import {
  groupBy,
  isWithin,
  isWorthReminding,
  kopecks,
  reportsInForce,
  sumKopecks,
  workBeyond,
} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {isListed} from '#/ledger/crews/revisions';
import {isCustomerPayment} from '#/ledger/money/cash';
import {reportContents} from './billing-amounts';

export interface ReportPayment {
  status: 'draft' | 'sent' | 'accepted' | 'paid';
  billed: Money;
  paid: Money;
}

/** When the report last took its present form: of two that share a day, the later one counts. */
function lastSentAt(report: {sent_at: string | null; edited_at: string | null}): string {
  const sent = report.sent_at ?? '';
  const edited = report.edited_at ?? '';
  return edited > sent ? edited : sent;
}

/** For queries over reports: whether the report is on an owner's object, and so is a crew member's to him. */
const isToOwner = sql`exists (
  select 1 from ${brigadeLinks} where ${brigadeLinks.object_id} = ${reports.object_id})`;

/** Sent, and on an owner's object accepted by him: only then the customer owes what it bills. */
const isCounted = and(
  isNull(reports.deleted_at),
  isNotNull(reports.sent_at),
  or(isNotNull(reports.accepted_at), not(isToOwner)),
);

const lastSent = sql`max(coalesce(${reports.sent_at}, ''), coalesce(${reports.edited_at}, ''))`;

const isAcceptedByOwner = eq(brigadeReports.status, 'accepted');

/**
 * A report to an owner covers just what it lists: late work of earlier periods too, but nothing that he
 * has refused. Books without such a report are spared the look-up for each output.
 */
const isBilledToOwner = sql`(
  exists (select 1 from ${brigadeReports} where ${isAcceptedByOwner})
  and ${isListed('outputs', outputs.id, isAcceptedByOwner)})`;

/** Work that no owner has accepted in a report. Sums want it without zeros. */
const isOpenWork = and(isNull(outputs.deleted_at), isNonzero(outputs.total), not(isBilledToOwner));

/** A sent report, without what its lines say. */
export type CountedReport = Omit<BilledReport, 'material' | 'work'>;

/** The reports that count as billed, by object and in storage order. */
export function countedReportsByObject(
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
      sent_at: reports.sent_at,
      edited_at: reports.edited_at,
    })
    .from(reports)
    .where(and(isCounted, objectIds && isOneOf(reports.object_id, objectIds)))
    .orderBy(storageOrder(reports))
    .all();

  const byObject = new Map<string, CountedReport[]>();
  for (const {objectId, sent_at, edited_at, ...report} of rows) {
    const ofObject = byObject.get(objectId) ?? [];
    byObject.set(objectId, ofObject);
    ofObject.push({...report, sentAt: lastSentAt({sent_at, edited_at})});
  }
  return byObject;
}

export function billedReportsByObject(
  db: Database,
  objectIds?: readonly string[],
): Map<string, BilledReport[]> {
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

export function billedReports(db: Database, objectId: string): BilledReport[] {
  return billedReportsByObject(db, [objectId]).get(objectId) ?? [];
}

type Contents = ReadonlyMap<string, Pick<BilledReport, 'work'>>;

interface ReportDays extends Period {
  id: string;
  object: string;
  recorded: Money;
}

/** The recorded work of each report's days, and the part that its lines don't hold. */
function workOfReports(db: Database, reportIds: readonly string[], contents: Contents) {
  const {id, object_id, period_from, period_to} = reports;
  // A join would take three times as long.
  const rows = db.all<ReportDays>(sql`
    select ${id} as id, ${object_id} as object, ${period_from} as "from", ${period_to} as "to", (
      select coalesce(sum(${outputs.total}), 0) from ${outputs}
      where ${outputs.object_id} = ${object_id}
        and ${outputs.work_date} between ${period_from} and ${period_to}
        and ${isOpenWork}
    ) as recorded
    from ${reports} where ${isOneOf(id, reportIds)} and not ${isToOwner}`);
  return rows.map(report => ({
    ...report,
    beyond: workBeyond(report.recorded, contents.get(report.id)!.work),
  }));
}

/** The recorded work that each of the given reports covers, by report id. */
export function workInReports(
  db: Database,
  reportIds: readonly string[],
  contents: Contents = reportContents(db, reportIds),
): Map<string, Money> {
  const covered = new Map<string, Money>();
  const add = (id: string, work: Money) => covered.set(id, kopecks((covered.get(id) ?? 0) + work));
  for (const {id, recorded, beyond} of workOfReports(db, reportIds, contents)) {
    add(id, recorded - beyond);
  }
  for (const {id, work} of workBilledToOwners(db, reportIds)) add(id, work);
  return covered;
}

/** Each output that one of the given reports lists, as the owner has accepted it. */
function workBilledToOwners(db: Database, reportIds: readonly string[]) {
  const accepted = db
    .select({id: brigadeReports.report_id, requests: brigadeReports.request_ids})
    .from(brigadeReports)
    .where(and(isAcceptedByOwner, isOneOf(brigadeReports.report_id, reportIds)))
    .all();
  if (accepted.length === 0) return [];
  const reportOf = new Map(
    accepted.flatMap(({id, requests}) => jsonList(requests).map(request => [String(request), id])),
  );
  return db
    .select({request: teamDrafts.request_id, work: outputs.total})
    .from(teamDrafts)
    .innerJoin(outputs, and(eq(outputs.id, teamDrafts.local_id), isNull(outputs.deleted_at)))
    .where(isOneOf(teamDrafts.request_id, [...reportOf.keys()]))
    .all()
    .map(({request, work}) => ({id: reportOf.get(request)!, work}));
}

/**
 * The recorded work that none of the reports in force covers, by object: of these objects, or of all.
 * As no two of them share a day, it is all the work less what each covers: sums that an index answers.
 */
export function workOutsideReports(
  db: Database,
  inForce: readonly string[],
  objectIds?: readonly string[],
  contents: Contents = reportContents(db, inForce),
): Map<string, Money> {
  const recorded = db
    .select({object: outputs.object_id, work: sql<Money>`sum(${outputs.total})`})
    .from(outputs)
    .where(and(isOpenWork, objectIds && isOneOf(outputs.object_id, objectIds)))
    .groupBy(outputs.object_id)
    .all();
  const outside = new Map(recorded.map(({object, work}) => [object, work]));
  for (const {object, recorded: work, beyond} of workOfReports(db, inForce, contents)) {
    if (work !== beyond) outside.set(object, outside.get(object)! - work + beyond);
  }
  return new Map([...outside].filter(([, work]) => work !== 0));
}

interface UnbilledDay {
  object: string;
  date: string;
  work: Money;
}

/**
 * The days of that work, on these objects or in this period. Where the lines of a report hold only a part
 * of its days' work, they hold what was recorded first.
 */
function unbilledDays(
  db: Database,
  inForce: readonly string[],
  {objectIds, period}: {objectIds?: readonly string[]; period?: Period},
): UnbilledDay[] {
  const day = {
    object: outputs.object_id,
    date: outputs.work_date,
    work: sql<Money>`sum(${outputs.total})`,
  };
  const isWanted = and(
    isOpenWork,
    objectIds && isOneOf(outputs.object_id, objectIds),
    period && between(outputs.work_date, period.from, period.to),
  );
  const days = db
    .select(day)
    .from(outputs)
    .where(isWanted)
    .groupBy(outputs.object_id, outputs.work_date)
    .all();
  const reported = groupBy(
    workOfReports(db, inForce, reportContents(db, inForce)),
    report => report.object,
  );
  const onOpenDays = days.filter(
    ({object, date}) => !reported.get(object)?.some(report => isWithin(date, report)),
  );
  const beyond = [...reported.values()].flat().flatMap(report => lastRecorded(db, report));
  return [...onOpenDays, ...beyond.filter(({date}) => !period || isWithin(date, period))];
}

/** The work of a report's days that it takes, from the last recorded on, to make up what is beyond it. */
function lastRecorded(
  db: Database,
  {object, from, to, beyond}: ReturnType<typeof workOfReports>[number],
): UnbilledDay[] {
  if (beyond === 0) return [];
  let left = beyond;
  return db
    .select({date: outputs.work_date, total: outputs.total})
    .from(outputs)
    .where(and(isOpenWork, eq(outputs.object_id, object), between(outputs.work_date, from, to)))
    .orderBy(desc(outputs.created_at), desc(outputs.id))
    .all()
    .flatMap(({date, total}) => {
      const work = Math.min(left, total);
      left = kopecks(left - work);
      return work > 0 ? [{object, date, work}] : [];
    });
}

/** How the customer's payments cover each live report of the object. */
export function reportPayments(db: Database, objectId: string): Map<string, ReportPayment> {
  const rows = db
    .select({
      id: reports.id,
      sent_at: reports.sent_at,
      accepted_at: reports.accepted_at,
      billed: reports.total_billed,
    })
    .from(reports)
    .where(and(eq(reports.object_id, objectId), isNull(reports.deleted_at)))
    .orderBy(reports.created_at, reports.id)
    .all();
  const acceptedOnly = isBrigadeObject(db, objectId);
  const counted = rows.filter(row => row.sent_at && (row.accepted_at || !acceptedOnly));
  const paid = allocatePayments(counted, customerPayments(db, [objectId]));

  return new Map(
    rows.map(({id, sent_at, accepted_at, billed}): [string, ReportPayment] => {
      const covered = paid.get(id);
      if (covered === undefined) return [id, {status: sent_at ? 'sent' : 'draft', billed, paid: 0}];
      const isPaid = covered > 0 && !isWorthReminding(billed - covered);
      const status = isPaid ? 'paid' : accepted_at ? 'accepted' : 'sent';
      return [id, {status, billed, paid: covered}];
    }),
  );
}

/** Since when the customer of each object owes the oldest bill that he hasn't paid in full. */
export function owedSince(db: Database, objectIds: readonly string[]): Map<string, string> {
  const bills = db
    .select({
      id: reports.id,
      objectId: reports.object_id,
      from: reports.period_from,
      to: reports.period_to,
      billed: reports.total_billed,
      sentAt: sql<string>`${lastSent}`,
      since: sql<string>`iif(${isToOwner}, ${reports.accepted_at}, ${reports.sent_at})`,
    })
    .from(reports)
    .where(and(isCounted, isOneOf(reports.object_id, objectIds)))
    .orderBy(reports.created_at, reports.id)
    .all();
  const payments = groupBy(customerPayments(db, objectIds), payment => payment.object_id!);
  const oldest = new Map<string, string>();
  for (const [objectId, ofObject] of groupBy(bills, bill => bill.objectId)) {
    const inForce = new Set(reportsInForce(ofObject));
    const oldestFirst = ofObject.filter(bill => inForce.has(bill));
    const paid = allocatePayments(oldestFirst, payments.get(objectId) ?? []);
    const open = oldestFirst.filter(({id, billed}) => isWorthReminding(billed - paid.get(id)!));
    const [since] = open.map(bill => bill.since).sort();
    if (since) oldest.set(objectId, since);
  }
  return oldest;
}

type CustomerPayment = Pick<typeof cashOps.$inferSelect, 'object_id' | 'amount' | 'report_id'>;

function customerPayments(db: Database, objectIds: readonly string[]): CustomerPayment[] {
  return db
    .select({object_id: cashOps.object_id, amount: cashOps.amount, report_id: cashOps.report_id})
    .from(cashOps)
    .where(and(isOneOf(cashOps.object_id, objectIds), isCustomerPayment))
    .all();
}

/** A payment made for a report pays it first; everything else pays the oldest reports. */
function allocatePayments(
  oldestFirst: readonly {id: string; billed: Money}[],
  payments: readonly CustomerPayment[],
): Map<string, Money> {
  const amounts = (of: readonly CustomerPayment[]) => sumKopecks(of.map(({amount}) => amount));
  const paid = new Map(
    oldestFirst.map(({id, billed}) => {
      const tied = amounts(payments.filter(payment => payment.report_id === id));
      return [id, Math.min(tied, billed)];
    }),
  );
  let pool = amounts(payments) - sumKopecks([...paid.values()]);
  for (const {id, billed} of oldestFirst) {
    const tied = paid.get(id) ?? 0;
    const share = Math.min(pool, Math.max(0, billed - tied));
    pool -= share;
    paid.set(id, tied + share);
  }
  return paid;
}

export function reportStatuses(
  db: Database,
  objectId: string,
): Map<string, ReportPayment['status']> {
  const payments = reportPayments(db, objectId);
  return new Map([...payments].map(([id, {status}]) => [id, status]));
}

type SentForm = Pick<
  typeof reports.$inferSelect,
  'format' | 'edited_at' | 'accepted_at' | 'link_id'
>;

/** Whether the customer was sent a version before the present one, and has agreed to no other since. */
export function holdsEarlierVersion(
  {format, edited_at, accepted_at, link_id}: SentForm,
  status: ReportPayment['status'] | undefined,
): boolean {
  if (edited_at === null || status === 'draft' || format === 'verbal') return false;
  const isAgreed = status === 'paid' || (accepted_at !== null && accepted_at > edited_at);
  // A link goes on showing what it was made for.
  return link_id !== null || !isAgreed;
}

export function paymentNote(
  {status, billed, paid}: ReportPayment,
  format: (amount: Money) => string,
): string {
  if (status === 'paid') return 'оплачен';
  if (paid <= 0) return `ждём оплату ${format(billed)}`;
  return `оплачено ${format(paid)} из ${format(billed)}, осталось ${format(kopecks(billed - paid))}`;
}

/** The work of the period that no report in force covers. */
export function workOutsideReportsIn(
  db: Database,
  inForce: readonly CountedReport[],
  period: Period,
): Money {
  const ofPeriod = inForce.filter(({from, to}) => from <= period.to && period.from <= to);
  const ids = ofPeriod.map(report => report.id);
  return sumKopecks(unbilledDays(db, ids, {period}).map(day => day.work));
}

/** The day of the oldest work that no report in force covers, by object. */
export function oldestUnbilledDays(
  db: Database,
  objectIds: readonly string[],
): Map<string, string> {
  const inForce = [...countedReportsByObject(db, objectIds).values()].flatMap(reportsInForce);
  const ids = inForce.map(report => report.id);
  const oldest = new Map<string, string>();
  for (const {object, date} of unbilledDays(db, ids, {objectIds})) {
    if (date < (oldest.get(object) ?? '~')) oldest.set(object, date);
  }
  return oldest;
}

export function oldestUnbilledWork(db: Database, objectId: string): string | null {
  return oldestUnbilledDays(db, [objectId]).get(objectId) ?? null;
}
