import {and, count, eq, gte, isNotNull, isNull, lte, not, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {cashOps, outputs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {brigadeLinks, brigadeReports, teamDrafts} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {BilledReport, Money, Period, ReportLineKind} from '#/domain';
import {groupBy, kopecks, reportsInForce, sumKopecks} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {isListed} from '#/ledger/crews/revisions';
import {isCustomerPayment} from '#/ledger/money/cash';
import {sumOfLineAmounts} from './billing-amounts';

export interface ReportPayment {
  status: 'draft' | 'sent' | 'accepted' | 'paid';
  billed: Money;
  paid: Money;
}

/** A sent report whose work no longer matches the records of its period. */
export interface ReportDrift {
  id: string;
  period: Period;
  inReport: Money;
  now: Money;
}

/** The moment up to which a report covers recorded work: what came in later is not billed yet. */
export function coveredUntil(report: {sent_at: string | null; edited_at: string | null}): string {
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

export const isWorkOfPeriod = and(
  isNull(outputs.deleted_at),
  eq(outputs.object_id, reports.object_id),
  gte(outputs.work_date, reports.period_from),
  lte(outputs.work_date, reports.period_to),
);

export const coveredMoment = sql`max(coalesce(${reports.sent_at}, ''), coalesce(${reports.edited_at}, ''))`;

/** `reportCovers`, with `coveredUntil` as the moment of sending. A report to an owner goes by its list. */
const isCovered = and(
  isWorkOfPeriod,
  sql`${outputs.created_at} <= ${coveredMoment}`,
  not(isToOwner),
);

const isAcceptedByOwner = eq(brigadeReports.status, 'accepted');

/**
 * A report to an owner covers just what it lists: late work of earlier periods too, but nothing that he
 * has refused. Books without such a report are spared the look-up for each output.
 */
const isBilledToOwner = sql`(
  exists (select 1 from ${brigadeReports} where ${isAcceptedByOwner})
  and ${isListed('outputs', outputs.id, isAcceptedByOwner)})`;

const isLiveLineOf = (kind: ReportLineKind) =>
  and(eq(reportLines.kind, kind), isNull(reportLines.deleted_at));

/** For queries over outputs: whether any counted report covers the output. */
export const isReported = sql`(
  exists (select 1 from ${reports} where ${and(isCounted, isCovered)}) or ${isBilledToOwner})`;

/** The reports that count as billed, by object and in storage order; without their material. */
export function countedReportsByObject(
  db: Database,
  objectIds?: readonly string[],
): Map<string, BilledReport[]> {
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

  const byObject = new Map<string, BilledReport[]>();
  for (const {objectId, sent_at, edited_at, ...report} of rows) {
    const ofObject = byObject.get(objectId) ?? [];
    byObject.set(objectId, ofObject);
    ofObject.push({...report, sentAt: coveredUntil({sent_at, edited_at})});
  }
  return byObject;
}

export function billedReportsByObject(
  db: Database,
  objectIds?: readonly string[],
): Map<string, BilledReport[]> {
  const counted = countedReportsByObject(db, objectIds);
  const material = materialInReports(
    db,
    [...counted.values()].flat().map(report => report.id),
  );
  return new Map(
    [...counted].map(([objectId, ofObject]) => [
      objectId,
      ofObject.map(report => ({...report, material: material.get(report.id) ?? 0})),
    ]),
  );
}

export function billedReports(db: Database, objectId: string): BilledReport[] {
  return billedReportsByObject(db, [objectId]).get(objectId) ?? [];
}

/** What each of the given reports bills for material, by report id. */
export function materialInReports(db: Database, reportIds: readonly string[]): Map<string, Money> {
  const rows = db
    .select({
      id: reportLines.report_id,
      billed: sumOfLineAmounts(reportLines.qty_billed, reportLines.price_billed),
    })
    .from(reportLines)
    .where(and(isOneOf(reportLines.report_id, reportIds), isLiveLineOf('material')))
    .groupBy(reportLines.report_id)
    .all();
  return new Map(rows.map(({id, billed}) => [id, kopecks(billed)]));
}

/** The recorded work that each of the given reports covers, by report id. */
export function workInReports(db: Database, reportIds: readonly string[]): Map<string, Money> {
  const rows = db
    .select({id: reports.id, work: sql<number>`sum(${outputs.total})`})
    .from(reports)
    .innerJoin(outputs, isCovered)
    .where(isOneOf(reports.id, reportIds))
    .groupBy(reports.id)
    .all();
  const covered = new Map<string, Money>();
  for (const {id, work} of [...rows, ...workBilledToOwners(db, reportIds)]) {
    covered.set(id, kopecks((covered.get(id) ?? 0) + work));
  }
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
): Map<string, Money> {
  const given = db
    .select({
      object: sql`${reports.object_id}`.as('object'),
      since: sql`${reports.period_from}`.as('since'),
      till: sql`${reports.period_to}`.as('till'),
      moment: coveredMoment.as('moment'),
    })
    .from(reports)
    .where(and(isOneOf(reports.id, inForce), not(isToOwner)));
  const isOpen = and(isNull(outputs.deleted_at), isNonzero(outputs.total), not(isBilledToOwner));
  const rows = db.all<{object: string; work: number}>(sql`
    with given as materialized ${given}
    select object, sum(work) as work from (
      select ${outputs.object_id} as object, sum(${outputs.total}) as work
      from ${outputs}
      where ${and(isOpen, objectIds && isOneOf(outputs.object_id, objectIds))}
      group by ${outputs.object_id}
      union all
      select object, (
        select -sum(${outputs.total}) from ${outputs}
        where ${outputs.object_id} = given.object
          and ${outputs.work_date} between given.since and given.till
          and ${outputs.created_at} <= given.moment
          and ${isOpen}
      ) from given
    )
    group by object having sum(work) <> 0`);
  return new Map(rows.map(({object, work}) => [object, kopecks(work)]));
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
      const isPaid = billed > 0 && covered >= billed;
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
      sentAt: sql<string>`${coveredMoment}`,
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
    const open = oldestFirst.filter(({id, billed}) => paid.get(id)! < billed);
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

export function paymentNote(
  {status, billed, paid}: ReportPayment,
  format: (amount: Money) => string,
): string {
  if (status === 'paid') return 'оплачен';
  if (paid <= 0) return `ждём оплату ${format(billed)}`;
  return `оплачено ${format(paid)} из ${format(billed)}, осталось ${format(kopecks(billed - paid))}`;
}

const DRIFT_TOLERANCE = 100;

/** A difference of a kopeck a line is only rounding. */
export function reportDrift(db: Database, objectId: string): ReportDrift[] {
  if (isBrigadeObject(db, objectId)) return [];
  const isSentHere = and(
    eq(reports.object_id, objectId),
    isNull(reports.deleted_at),
    isNotNull(reports.sent_at),
  );
  const inReports = db
    .select({
      id: reports.id,
      from: reports.period_from,
      to: reports.period_to,
      lines: count(reportLines.id),
      work: sumOfLineAmounts(reportLines.qty_fact, reportLines.price_fact),
    })
    .from(reports)
    .leftJoin(reportLines, and(eq(reportLines.report_id, reports.id), isLiveLineOf('work')))
    .where(isSentHere)
    .groupBy(storageOrder(reports))
    .orderBy(reports.period_from, storageOrder(reports))
    .all();
  const recorded = db
    .select({id: reports.id, work: sql<number>`sum(${outputs.total})`})
    .from(reports)
    .innerJoin(outputs, isWorkOfPeriod)
    .where(isSentHere)
    .groupBy(reports.id)
    .all();
  const now = new Map(recorded.map(({id, work}) => [id, work]));

  return inReports
    .map(({id, from, to, lines, work}) => ({
      lines,
      drift: {id, period: {from, to}, inReport: kopecks(work), now: kopecks(now.get(id) ?? 0)},
    }))
    .filter(({lines, drift}) => Math.abs(drift.inReport - drift.now) >= DRIFT_TOLERANCE + lines)
    .map(({drift}) => drift);
}

/** The day of the oldest work that no counted report covers, by object. */
export function oldestUnbilledDays(
  db: Database,
  objectIds: readonly string[],
): Map<string, string> {
  const days = db
    .select({object: outputs.object_id, date: sql<string>`min(${outputs.work_date})`})
    .from(outputs)
    .where(and(isOneOf(outputs.object_id, objectIds), isNull(outputs.deleted_at), not(isReported)))
    .groupBy(outputs.object_id)
    .all();
  return new Map(days.map(({object, date}) => [object, date]));
}

export function oldestUnbilledWork(db: Database, objectId: string): string | null {
  return oldestUnbilledDays(db, [objectId]).get(objectId) ?? null;
}
