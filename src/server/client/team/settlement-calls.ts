/*
 * Carries the money side between an owner and a crew: reports are read, accepted or returned, and
 * payouts are listed, made, edited or cancelled. Lists of reports drop rows that can't be read,
 * while settlements and payouts are parsed as whole replies. `allMemberReports` is built on
 * `memberReports` and reads page after page until a short one or the last offset.
 */
import type {ReportStatus} from '#/server/formats/team/crew-reports';
import {OwnerReport, Settlement} from '#/server/formats/team/crew-reports';
import {OwnerPayout, OwnerPayoutList} from '#/server/formats/team/payouts';
import {sentLength} from '#/server/formats/team/rows';
import type {AcceptedRates, CrewFilter} from './request-calls';
import {ratesAsked} from './request-calls';
import type {TeamCalls} from './team-call';
import {cut, idPath, largePage, withQuery} from './team-call';

/** Payouts to one crew on one day. */
export interface PayoutBatch {
  member_id: string;
  /** Null for a payout made alone. */
  batch_id: string | null;
  pay_date: string;
  note: string;
  lines: {id: string; object_id: string; report_id: string | null; amount: number}[];
}

/** The revision that the edit starts from, and the fields that it changes. */
export interface PayoutEdit {
  /**
   * Goes to the server with the changed fields, as part of the same body.
   */
  base_rev: number;
  amount?: number;
  pay_date?: string;
  note?: string;
  object_id?: string;
  report_id?: string | null;
}

const REPORTS_PAGE = 100;
/**
 * The loop includes this offset, so it makes at most 101 requests and returns at most 10 100
 * reports.
 */
const LAST_REPORTS_OFFSET = 10_000;

const ofReport = (space: string, id: string) => idPath`/razu/spaces/${space}/member-reports/${id}`;
const ofPayouts = (space: string) => idPath`/razu/spaces/${space}/payouts`;

/** The reports that make the owner's debt to a crew, and the payouts that settle it. */
export function settlementCalls({call, rows}: TeamCalls) {
  async function memberReports(space: string, filter: CrewFilter<ReportStatus> = {}) {
    // With no status given, the list is of submitted reports; null takes the condition out of the
    // query.
    const {status = 'submitted', object, member, limit, offset} = filter;
    const path = idPath`/razu/spaces/${space}/member-reports`;
    return rows('reports', OwnerReport, withQuery(path, {status, object, member, limit, offset}));
  }

  return {
    memberReports,

    // `status` has to be given, so that the default of `memberReports` doesn't narrow the list
    // unnoticed. Null asks for reports of any status.
    allMemberReports: async (space: string, status: ReportStatus | null) => {
      const reports: OwnerReport[] = [];
      // Pages are read one after another because the length of each decides whether another is
      // needed.
      for (let offset = 0; offset <= LAST_REPORTS_OFFSET; offset += REPORTS_PAGE) {
        const page = await memberReports(space, {status, limit: REPORTS_PAGE, offset});
        reports.push(...page);
        // `rows` leaves out unreadable reports, so a full page may hold fewer than 100 of them;
        // `page.length` would then end the loop early. For 250 reports the pages are 100, 100 and
        // 50; for exactly 200 a third, empty page ends it.
        if (sentLength(page) < REPORTS_PAGE) break;
      }
      return reports;
    },

    acceptReport: async (space: string, report: string, rates: AcceptedRates = 'today') => {
      // Today's rates add nothing to the query; `'before'` adds `rates=before` after
      // `handovers=true`.
      const asked = {handovers: true, ...ratesAsked(rates)};
      return call(OwnerReport, withQuery(`${ofReport(space, report)}/accept`, asked), 'POST');
    },
    returnReport: async (space: string, report: string, reason: string) =>
      call(OwnerReport, `${ofReport(space, report)}/return`, 'POST', {reason}),

    settlement: async (space: string, filter: {object?: string | null} = {}) =>
      call(Settlement, withQuery(idPath`/razu/spaces/${space}/settlement`, filter)),

    // Without a limit it asks for 500, but a limit of 7 is kept. No status is filled in here, and
    // the reply comes back whole, with its `enabled` beside the payouts.
    payouts: async (space: string, filter: CrewFilter<string> = {}) =>
      call(OwnerPayoutList, withQuery(ofPayouts(space), largePage(filter))),
    createPayouts: async (space: string, batch: PayoutBatch) =>
      call(OwnerPayoutList, ofPayouts(space), 'POST', batch),
    editPayout: async (space: string, payout: string, edit: PayoutEdit) =>
      call(OwnerPayout, ofPayouts(space) + idPath`/${payout}/edit`, 'POST', edit),
    // The reason is optional and is sent even when empty, as `{reason: ''}`, after being cut to
    // 300 characters.
    cancelPayout: async (space: string, payout: string, reason = '') =>
      call(OwnerPayout, ofPayouts(space) + idPath`/${payout}/cancel`, 'POST', {
        reason: cut(reason),
      }),
  };
}
