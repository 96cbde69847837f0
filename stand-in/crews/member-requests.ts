/*
 * Answers the calls a crew's own account makes about its requests: sending one, cancelling it,
 * asking for an accepted one to be undone, and reading them back. Sending goes through take, which
 * checks content and files, weighs the other requests for the same record, and stores the result
 * as pending or cancelled. A cancel may arrive before the request it names; it then leaves a row
 * in crew_early_cancels, and take stores that request as cancelled when it comes.
 */
import {z} from 'zod';
import {MemberCommand} from '#/server/formats/team/requests';
import {AnyUuid, Count} from '#/server/formats/team/values';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {checked, readQuery} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import type {Crew} from './crew';
import {membership, visibleObject} from './crew';
import {Identified, idTaken, isSentByCaller} from './repeats';
import {checkContent, ratesOfDay} from './request-content';
import {hasUploaded} from './request-files';
import {Paging, Remark} from './request-inputs';
import {memberCopy} from './request-views';
import type {CrewRequest} from './requests';
import {
  assertRoomInInbox,
  changeRequest,
  findRequest,
  isAccepted,
  NO_UNDO,
  requestsOfMember,
  saveRequest,
  selectRequests,
  unknownRequest,
} from './requests';
import {askToUndo} from './undo';

const PageQuery = Paging.extend({space: AnyUuid.optional()});

export const memberRequests: Family = {
  tables: `
    CREATE TABLE crew_early_cancels (
      account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
      request_id TEXT NOT NULL,
      PRIMARY KEY (account_id, request_id)
    );`,
  routes: [
    route('POST /razu/shared/spaces/:space/requests', {
      access: 'account',
      json: Identified,
      answer(call, body) {
        const crew = membership(call);
        // Looked up before the body is checked against MemberCommand: a repeat of a stored id gets
        // the stored request back, and neither the checks nor take run again.
        const known = findRequest(call.store, body.id);
        if (known && !isSentByCaller(call, known)) throw idTaken();
        return memberCopy(call.store, known ?? take(call, crew, checked(MemberCommand, body)));
      },
    }),
    route('POST /razu/shared/spaces/:space/requests/:request/cancel', {
      access: 'account',
      json: z.object({seen_owner_rev: Count.default(0)}),
      answer(call, {seen_owner_rev}) {
        const {store} = call;
        const crew = membership(call);
        const id = checked(AnyUuid, call.params.request);
        const request = findRequest(store, id);
        // Another account's request is treated like an unknown one. The row written below carries
        // the caller's account, so it can't cancel what someone else sends under the same id.
        if (request && isSentByCaller(call, request)) {
          return memberCopy(store, cancel(store, request, seen_owner_rev));
        }
        // Its post may still be on the way.
        store.run('INSERT OR IGNORE INTO crew_early_cancels VALUES (?, ?)', crew.account_id, id);
        return unknownRequest();
      },
    }),
    route('POST /razu/shared/spaces/:space/requests/:request/unaccept', {
      access: 'account',
      json: z.object({reason: Remark}),
      answer(call, {reason}) {
        const {store, params} = call;
        membership(call);
        const request = findRequest(store, params.request ?? '');
        if (!request || !isSentByCaller(call, request)) throw unknownRequest();
        return memberCopy(store, changeRequest(store, request, askToUndo(call, request, reason)));
      },
    }),
    route('GET /razu/shared/requests', {
      access: 'account',
      read: incoming => readQuery(incoming, PageQuery),
      answer: (call, query) => ({
        requests: requestsOfMember(call, query).map(request => memberCopy(call.store, request)),
      }),
    }),
  ],
};

function take(services: Services, crew: Crew, command: MemberCommand): CrewRequest {
  const {store, clock} = services;
  visibleObject(store, crew, command.object_id);
  const request = arrived(crew, command, clock.now());
  checkContent(store, request);
  if (!request.files.every(file => hasUploaded(store, crew, file))) {
    throw new Refusal(422, 'Файл записи не загружен.');
  }
  const revisions = otherRevisions(store, request);
  if (revisions.some(isAccepted)) {
    throw new Refusal(409, 'Заказчик уже принял прежнюю версию записи');
  }
  // A missing rev counts as 0, and equal ones are not outdated: with rev 3 stored, an incoming 2
  // is late, an incoming 3 is not.
  const isOutdated = revisions.some(({rev = 0}) => rev > (request.rev ?? 0));
  // Stored as cancelled rather than refused, so a repeat of the post finds its id. This has to
  // come before the loop below, or a late rev 2 would cancel a pending rev 3.
  if (isOutdated || wasCancelledEarly(store, request)) {
    return saveRequest(store, {...request, status: 'cancelled'});
  }
  // One that the owner has edited gives way only to a cancel that names his revision.
  for (const earlier of revisions) if (earlier.status === 'pending') cancel(store, earlier, 0);
  assertRoomInInbox(store, request);
  // Cancelled revisions count too, so the flag is set even after the edited one was withdrawn.
  const after_owner_edit = revisions.some(({owner_rev}) => owner_rev > 0);
  // Highest rev first, so revs 1, 3, 2 give 3; last is undefined when the record has no other
  // requests.
  const [last] = revisions.sort((a, b) => (b.rev ?? 0) - (a.rev ?? 0));
  const rates_before = ratesOfDay(services, request, last);
  return saveRequest(store, {...request, after_owner_edit, rates_before});
}

function arrived(
  crew: Crew,
  {proposals = [], ...command}: MemberCommand,
  now: string,
): CrewRequest {
  // The fields set here come after the spread and win over any of the same name in the command.
  return {
    ...command,
    space_id: crew.space_id,
    member_id: crew.id,
    account_id: crew.account_id,
    status: 'pending',
    proposals: proposals.map(proposal => ({...proposal, status: 'open'})),
    created_at: now,
    decided_at: null,
    reject_reason: null,
    frozen: null,
    consent: false,
    owner_rev: 0,
    owner_edited_at: null,
    after_owner_edit: false,
    apply_gen: 0,
    applied_at: null,
    applied_record_ids: null,
    report_id: null,
    in_accepted_report: false,
    ...NO_UNDO,
  };
}

function otherRevisions(store: Store, {account_id, record_id}: CrewRequest): CrewRequest[] {
  // Without a record there is nothing to be a revision of, so such requests never replace one
  // another.
  if (!record_id) return [];
  return selectRequests(store, 'account_id = ? AND record_id = ?', account_id, record_id);
}

function wasCancelledEarly(store: Store, {account_id, id}: CrewRequest): boolean {
  const sql = 'SELECT 1 FROM crew_early_cancels WHERE account_id = ? AND request_id = ?';
  return store.get(sql, account_id, id) !== undefined;
}

function cancel(store: Store, request: CrewRequest, seenOwnerRev: number): CrewRequest {
  // Comes first, so that repeating a cancel changes nothing and isn't refused, whatever owner
  // revision it names.
  if (request.status === 'cancelled') return request;
  if (isAccepted(request)) throw new Refusal(409, 'Заказчик уже рассмотрел эту запись');
  if (request.report_id) throw new Refusal(409, 'Запись в отчёте - сначала отзовите отчёт');
  // With owner_rev 1, a seen 0 is refused and a seen 1 passes. A rejected request gets this far
  // too and can still be cancelled.
  if (seenOwnerRev < request.owner_rev) throw new Refusal(409, 'Заказчик уже изменил эту запись');
  return saveRequest(store, {...request, status: 'cancelled'});
}
