import {and, desc, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {reports} from '#/db/schema/records';
import type {Money, Period} from '#/domain';
import type {AskedRest, ReportPayment} from '#/ledger/bills/billing';
import {holdsEarlierVersion, reportPayments} from '#/ledger/bills/billing';
import {IS_WAITING_DRAFT} from '#/ledger/bills/waiting-drafts';
import {isBrigadeObject} from '#/ledger/crews/links';
import {returnedReports} from '#/ledger/crews/returned-reports';
import {billedAnew} from '#/reports/lines/report-changes';
import type {Report} from '#/reports/records/records';
import {isLiveReportOf, periodOf} from '#/reports/records/records';

export interface ReportListItem {
  id: string;
  period: Period;
  billed: Money;
  format: string | null;
  status: ReportPayment['status'];
  paid: Money;
  unheard?: boolean | undefined;
  /** When it was sent; for a draft, last changed. */
  at: string;
  accepted_by: string | null;
  accepted_at: string | null;
  edited: boolean;
  asked?: AskedRest | undefined;
  /** What it would bill now, where the books have changed since and ask for a new version; the list finds out later. */
  anew?: Money;
  /** Records of crews wait on its days, by which it may change again. */
  crewsWait?: boolean | undefined;
  /** A draft again, since the owner of a crew's object has given it back. */
  returned: boolean;
}

export interface ReportDraft extends Pick<ReportListItem, 'id' | 'period' | 'billed'> {
  updated_at: string;
  /** What to say where it was sent and given back. */
  returned?: string;
}

type CrewReportSum = (db: Database, objectId: string, period: Period) => Money;

let crewReportSum: CrewReportSum | null = null;

/** What a member's report to the owner bills for these days only the crews' engine knows. */
export function setCrewReportSum(sum: CrewReportSum | null): void {
  crewReportSum = sum;
}

/** What the report bills, as its own screen shows it: a draft follows the books until it is sent. */
export function billedSum(db: Database, report: Report): Money {
  if (report.sent_at) return report.total_billed;
  try {
    return draftSum(db, report);
  } catch {
    // Its screen tells what is wrong with it; a list must not fail for one report.
    return report.total_billed;
  }
}

function draftSum(db: Database, report: Report): Money {
  const {object_id, total_billed} = report;
  if (!isBrigadeObject(db, object_id)) return billedAnew(db, report);
  return crewReportSum?.(db, object_id, periodOf(report)) ?? total_billed;
}

const summaryOf = (db: Database, report: Report) => ({
  id: report.id,
  period: periodOf(report),
  billed: billedSum(db, report),
});

/** The object's reports that wait to be sent, the last changed first. */
export function reportDrafts(db: Database, objectId: string): ReportDraft[] {
  const returned = returnedReports(db);
  return db
    .select()
    .from(reports)
    .where(and(eq(reports.object_id, objectId), IS_WAITING_DRAFT))
    .orderBy(desc(reports.updated_at), desc(reports.id))
    .all()
    .map(report => ({
      ...summaryOf(db, report),
      updated_at: report.updated_at,
      returned: returned.get(report.id),
    }));
}

/** Drafts first, then the latest period. */
export function listObjectReports(db: Database, objectId: string): ReportListItem[] {
  const payments = reportPayments(db, objectId);
  const returned = returnedReports(db);
  return db
    .select()
    .from(reports)
    .where(isLiveReportOf(objectId))
    .orderBy(
      sql`${reports.sent_at} is not null`,
      desc(reports.period_to),
      desc(reports.period_from),
      desc(sql`coalesce(${reports.sent_at}, ${reports.updated_at})`),
    )
    .all()
    .map(report => ({
      ...summaryOf(db, report),
      format: report.format,
      status: payments.get(report.id)?.status ?? 'draft',
      paid: payments.get(report.id)?.paid ?? 0,
      unheard: payments.get(report.id)?.unheard,
      asked: payments.get(report.id)?.asked,
      at: report.sent_at ?? report.updated_at,
      accepted_by: report.accepted_by,
      accepted_at: report.accepted_at,
      edited: holdsEarlierVersion(report, payments.get(report.id)),
      returned: report.sent_at === null && returned.has(report.id),
    }));
}
