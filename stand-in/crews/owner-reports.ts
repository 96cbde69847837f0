/*
 * Lets the owner of a space list the reports of its crews and accept or return one. Both steps
 * first pass through ownReport, which ties the report to the caller's space, and then answer with
 * the owner's copy of the changed report.
 */
import {ReportStatus} from '#/server/formats/team/crew-reports';
import {AnyUuid} from '#/server/formats/team/values';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {readQuery} from '../frame/incoming';
import {ownSpace} from '../team/spaces';
import {acceptReport, returnReport} from './report-steps';
import {ownerReportCopy} from './report-views';
import type {CrewReport} from './reports';
import {findReport, selectReports, unknownReport} from './reports';
import {LongPaging, Rates, Rejection} from './request-inputs';

const ListQuery = LongPaging.extend({
  status: ReportStatus.optional(),
  object: AnyUuid.optional(),
});

export const ownerReports: Family = {
  routes: [
    route('GET /razu/spaces/:space/member-reports', {
      access: 'account',
      read: incoming => readQuery(incoming, ListQuery),
      answer(call, {status, object, limit, offset}) {
        const space_id = ownSpace(call, call.params.space).id;
        const filter = {space_id, status, object_id: object};
        // Filters that weren't given drop out, while space_id stays, so the condition is never
        // empty. With only a status it reads "space_id = ? AND status = ?", and the values below
        // follow in the same order.
        const given = Object.entries(filter).filter(([, value]) => value !== undefined);
        const found = selectReports(
          call.store,
          `${given.map(([column]) => `${column} = ?`).join(' AND ')}
            ORDER BY changed DESC LIMIT ${limit} OFFSET ${offset}`,
          ...given.map(([, value]) => value!),
        );
        return {reports: found.map(report => ownerReportCopy(call.store, report))};
      },
    }),
    route('POST /razu/spaces/:space/member-reports/:report/accept', {
      access: 'account',
      read: incoming => readQuery(incoming, Rates),
      answer: (call, {rates}) =>
        ownerReportCopy(call.store, acceptReport(call, ownReport(call), rates)),
    }),
    route('POST /razu/spaces/:space/member-reports/:report/return', {
      access: 'account',
      json: Rejection,
      answer: (call, {reason}) =>
        ownerReportCopy(call.store, returnReport(call, ownReport(call), reason)),
    }),
  ],
};

function ownReport(call: Call<'account'>): CrewReport {
  const space = ownSpace(call, call.params.space).id;
  const report = findReport(call.store, call.params.report ?? '');
  // A missing report gives undefined here, which never equals the space, so it is refused just
  // like a report of another space.
  if (report?.space_id !== space) throw unknownReport();
  return report;
}
