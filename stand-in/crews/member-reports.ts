/*
 * Lets a crew member bundle his requests on one object into a report for a period, withdraw it and
 * page through his reports. A new report goes through submit, which claims the requests by writing
 * the report's id into them and then saves the report with a copy of its figures. Answers to
 * posting and listing pass through copyFor, which picks the form by whether the caller is still a
 * member.
 */
import {z} from 'zod';
import type {MemberReport} from '#/server/formats/team/crew-reports';
import {AnyUuid} from '#/server/formats/team/values';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {checked, readQuery} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Crew} from './crew';
import {isMember, membership, visibleObject} from './crew';
import {createdByMember, Identified, isSentByCaller} from './repeats';
import {withdrawReport} from './report-steps';
import {figuresOf, formerMemberReportCopy, memberReportCopy, objectNameOf} from './report-views';
import type {CrewReport} from './reports';
import {findReport, reportsOfMember, saveReport, unknownReport} from './reports';
import {Day, LongPaging, Remark} from './request-inputs';
import type {CrewRequest} from './requests';
import {changeRequest, findRequest} from './requests';

/**
 * Both days may be the same, which gives a period of one day.
 */
const Submission = z
  .object({
    id: AnyUuid,
    object_id: AnyUuid,
    period_from: Day,
    period_to: Day,
    requests: z.array(AnyUuid).min(1).max(500),
    note: Remark,
  })
  .refine(({period_from, period_to}) => period_from <= period_to, 'Начало периода позже его конца');

export const memberReports: Family = {
  routes: [
    route('POST /razu/shared/spaces/:space/reports', {
      access: 'account',
      json: Identified,
      // The route asks for no more than Identified. The full check sits in the callback, which
      // createdByMember gets together with the report already stored under this id, if there is
      // one.
      answer(call, body) {
        const report = createdByMember(call, findReport(call.store, body.id), crew =>
          submit(call, crew, checked(Submission, body)),
        );
        return copyFor(call, report);
      },
    }),
    route('POST /razu/shared/spaces/:space/reports/:report/withdraw', {
      access: 'account',
      answer(call) {
        membership(call);
        const report = findReport(call.store, call.params.report ?? '');
        // Somebody else's report gets the same answer as one that does not exist.
        if (!report || !isSentByCaller(call, report)) throw unknownReport();
        return memberReportCopy(call.store, withdrawReport(call, report));
      },
    }),
    route('GET /razu/shared/reports', {
      access: 'account',
      read: incoming => readQuery(incoming, LongPaging),
      // The form is chosen for each report, since one page can mix spaces he belongs to with
      // spaces he has left.
      answer: (call, page) => ({
        reports: reportsOfMember(call, page).map(report => copyFor(call, report)),
      }),
    }),
  ],
};

function copyFor(call: Call<'account'>, report: CrewReport): MemberReport {
  const copy = isMember(call, report.space_id) ? memberReportCopy : formerMemberReportCopy;
  return copy(call.store, report);
}

function submit(
  call: Call<'account'>,
  crew: Crew,
  {requests: ids, ...head}: z.infer<typeof Submission>,
): CrewReport {
  const {store, clock} = call;
  visibleObject(store, crew, head.object_id);
  // An id sent twice is listed once. All requests are checked before the loop below changes the
  // first, so a refusal here leaves none of them claimed.
  const requests = [...new Set(ids)].map(id => freeRequest(call, head.object_id, id));
  for (const request of requests) changeRequest(store, request, {report_id: head.id});
  const report: Omit<CrewReport, 'as_sent'> = {
    ...head,
    space_id: crew.space_id,
    member_id: crew.id,
    account_id: crew.account_id,
    status: 'submitted',
    listed: requests.map(({id, owner_rev}) => ({id, owner_rev})),
    frozen: null,
    submitted_at: clock.now(),
    decided_at: null,
    return_reason: null,
    withdrawn_at: null,
  };
  // The name and figures are worked out from the report itself, so it is built first without
  // `as_sent`.
  const as_sent = {object_name: objectNameOf(store, report), figures: figuresOf(store, report)};
  return saveReport(store, {...report, as_sent});
}

function freeRequest(call: Call<'account'>, object: string, id: string): CrewRequest {
  const request = findRequest(call.store, id);
  // A missing request, another sender's and one on another object are refused alike.
  if (!request || !isSentByCaller(call, request) || request.object_id !== object) {
    throw new Refusal(409, 'Одной из записей нет на этом объекте - соберите отчёт заново');
  }
  // A request belongs to one report at a time; otherwise its work would be counted twice.
  if (request.report_id) {
    throw new Refusal(409, 'Одна из записей уже в другом отчёте - соберите отчёт заново');
  }
  return request;
}
