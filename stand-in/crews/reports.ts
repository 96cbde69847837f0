import type {MemberReportLine, ReportStatus} from '#/server/formats/team/crew-reports';
import type {Family} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import {jsonRows} from './json-rows';
import type {CrewRequest} from './requests';
import {findRequest} from './requests';

export interface Figures {
  lines: MemberReportLine[];
  works_total: number;
  materials_total: number;
  total: number;
  unpriced: number;
}

/** A crew's bill for a period of one object. */
export interface CrewReport {
  id: string;
  space_id: string;
  member_id: string;
  account_id: number;
  object_id: string;
  period_from: string;
  period_to: string;
  note: string | null;
  status: ReportStatus;
  /** Its requests, each with the owner's revision that it had at the submission. */
  listed: {id: string; owner_rev: number}[];
  /** Null while it is submitted: then the figures follow the requests and the rates. */
  frozen: Figures | null;
  /** What the member learned by his submission. */
  as_sent: {object_name: string; figures: Figures};
  submitted_at: string;
  decided_at: string | null;
  return_reason: string | null;
  withdrawn_at: string | null;
}

export const reports: Family = {
  tables: `
    CREATE TABLE crew_reports (
      id TEXT PRIMARY KEY,
      member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
      changed INTEGER NOT NULL UNIQUE,
      report TEXT NOT NULL,
      space_id TEXT AS (report ->> 'space_id'),
      account_id INTEGER AS (report ->> 'account_id'),
      object_id TEXT AS (report ->> 'object_id'),
      status TEXT AS (report ->> 'status')
    );
    CREATE INDEX crew_reports_by_space ON crew_reports (space_id, status, changed);
    CREATE INDEX crew_reports_by_sender ON crew_reports (account_id, changed);`,
  routes: [],
};

export const {
  save: saveReport,
  select: selectReports,
  find: findReport,
  pageOfMember: reportsOfMember,
} = jsonRows<CrewReport>('crew_reports', 'report');

/** In the order of `listed`. */
export function requestsOf(store: Store, {listed}: Pick<CrewReport, 'listed'>): CrewRequest[] {
  return listed.map(({id}) => findRequest(store, id)!);
}

export function unknownReport(): Refusal {
  return new Refusal(404, 'Отчёт не найден');
}
