import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {isAccepted} from '#/ledger/crews/revisions';
import type {RecordRef} from '#/ledger/crews/origins';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {isUnsupportedRequest, UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {errorStatus, errorText} from '#/sync/pass/failures';
import {carryOutDecision} from '#/team/owner/inbox/add-lying';
import {storeAnswer} from '#/team/owner/inbox/stored-requests';
import type {ApplyContext} from './application';
import {applyNow, assertSupported} from './application';
import {markReported} from './journal';
import {knownChoices} from './known-choices';
import {isOnItsWay} from './lost-records';
import type {MaterialChoices} from './material-choice';
import {forgetOutcome, isSettled, rememberApplyError, settle} from './outcomes';
import {genOf, materialFirst} from './request-terms';
import {serial} from './serial';

export const PROPOSAL_FIRST =
  'Бригада предложила новую работу - откройте запись, добавьте работу в прайс или отклоните строку, потом примите';

type Deciding = Pick<TeamApi, 'approve' | 'applied'>;

/**
 * Approves a waiting request on the server, enters it in the books and tells the server so. Gives no
 * records when another phone was quicker.
 */
export function acceptRequest(
  db: Database,
  api: Deciding,
  space: string,
  shown: OwnerRequest,
  context: ApplyContext,
  choices: MaterialChoices = knownChoices(db, shown),
  rates?: AcceptedRates,
): Promise<RecordRef[]> {
  return serial(async () => {
    try {
      const request = await approved(api, space, shown, rates);
      // What the crew has yet to bill is read from there, and the next refresh may be half a minute away.
      storeAnswer(db, request);
      if (shown.status === 'pending' && isOnItsWay(db, request, context.now())) return [];
      const records = await applyNow(db, request, context, choices);
      carryOutDecision(db, request, records, context);
      if (await report(api, space, request, records)) {
        // The server was not asked about one that it had as applied: the next pass tests that.
        if (shown.status !== 'applied') markReported(db, request, context.now());
        forgetOutcome(request.id);
      } else {
        settle(request.id);
      }
      return records;
    } catch (error) {
      rememberApplyError(shown.id, error);
      throw error;
    }
  });
}

/** The server's answer has the frozen prices and the generation, and may be newer than what was shown. */
async function approved(
  api: Deciding,
  space: string,
  shown: OwnerRequest,
  rates?: AcceptedRates,
): Promise<OwnerRequest> {
  assertSupported(shown);
  assertNoUndo(shown);
  const isWaiting = shown.status === 'pending';
  if (isWaiting && shown.proposals?.some(({status}) => status === 'open')) {
    throw new DomainError(PROPOSAL_FIRST);
  }
  const request = isWaiting ? await api.approve(space, shown.id, rates) : shown;
  assertNoUndo(request);
  if (!isAccepted(request)) throw new DomainError('Заявка уже отклонена или отменена');
  return request;
}

function assertNoUndo({unaccept_phase}: OwnerRequest): void {
  if (unaccept_phase === 'requested') {
    throw new DomainError('Приёмку этой записи отменяют - дождитесь отката');
  }
}

/** False when the server refuses an application that made nothing. */
async function report(
  api: Deciding,
  space: string,
  request: OwnerRequest,
  records: readonly RecordRef[],
): Promise<boolean> {
  try {
    if (request.status !== 'applied') await api.applied(space, request.id, records, genOf(request));
    return true;
  } catch (error) {
    const status = errorStatus(error);
    if (records.length === 0 && (status === 400 || status === 422)) return false;
    throw error;
  }
}

interface AppliedBatch {
  applied: number;
  errors: {id: string; reason: string}[];
}

/** Enters all that is approved and not yet in the books; one that fails holds up no other. */
export async function applyApprovedRequests(
  db: Database,
  api: Deciding & Pick<TeamApi, 'toApply'>,
  space: string,
  context: ApplyContext,
): Promise<AppliedBatch> {
  const batch: AppliedBatch = {applied: 0, errors: []};
  for (const request of materialFirst(await api.toApply(space))) {
    const {id} = request;
    if (isUnsupportedRequest(request)) {
      batch.errors.push({id, reason: UPDATE_APP_TO_APPLY});
    } else if (!isSettled(id)) {
      await acceptRequest(db, api, space, request, context).then(
        () => batch.applied++,
        (error: unknown) => batch.errors.push({id, reason: errorText(error)}),
      );
    }
  }
  return batch;
}

/** How many requests of the object wait for the owner or for his books. */
export async function unsettledRequests(
  api: Pick<TeamApi, 'requests' | 'toApply'>,
  space: string,
  object: string,
): Promise<number> {
  const [waiting, toApply] = await Promise.all([
    api.requests(space, {status: 'pending', object}),
    api.toApply(space, object),
  ]);
  return waiting.length + toApply.filter(request => request.object_id === object).length;
}
