import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isAccepted} from '#/ledger/crews/revisions';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {hasPulled} from '#/sync/capture/state';
import {errorText} from '#/sync/pass/failures';
import {markReported, unreportedRequests} from '#/team/owner/apply/journal';
import {genOf} from '#/team/owner/apply/request-terms';
import {recoverJournal, recoverJournalRow} from './recovery';
import {reverseLocal} from './reversal';
import {IS_OPEN_UNACCEPT, storeAnswer, viewsWhere} from './stored-requests';

const LOOKUP_PORTION = 200;

type Undoing = Pick<TeamApi, 'unacceptConfirm' | 'unacceptFailed'>;

/** Takes the request out of the books and tells the server how that went. A lost report leaves it out. */
export async function finishUnaccept(
  db: Database,
  api: Undoing,
  space: string,
  request: OwnerRequest,
  deps: ServiceDeps,
): Promise<'done' | 'failed'> {
  const {id} = request;
  const gen = genOf(request);
  const keep = (answer: OwnerRequest) => answer.id === id && storeAnswer(db, answer);
  await recoverJournalRow(db, request, deps);
  try {
    if (!(await reverseLocal(db, id, gen, deps))) return 'done';
  } catch (error) {
    // Or a reconcile without a fresh feed would take the undo for one that still runs.
    keep(await api.unacceptFailed(space, id, errorText(error)));
    return 'failed';
  }
  keep(await api.unacceptConfirm(space, id, gen));
  return 'done';
}

/** The stored row may be old: an undo that has failed since may have been answered with "kept". */
async function resumeUnaccept(
  db: Database,
  api: Undoing & Pick<TeamApi, 'lookup'>,
  space: string,
  stored: OwnerRequest,
  deps: ServiceDeps,
): Promise<'done' | 'failed' | null> {
  const [request] = await api.lookup(space, [stored.id]);
  if (!request) return null;
  if (request.unaccept_phase === 'requested') return finishUnaccept(db, api, space, request, deps);
  storeAnswer(db, request);
  return null;
}

/**
 * Finishes the undos that have begun, and reverses what the server no longer counts as accepted;
 * gives how many. Whatever fails is met again by the next call.
 */
export async function reconcileOwner(
  db: Database,
  api: Undoing & Pick<TeamApi, 'lookup'>,
  space: string,
  deps: ServiceDeps,
): Promise<number> {
  let count = 0;
  const counting = (step: Promise<unknown>) =>
    step.then(
      acted => acted && count++,
      () => {},
    );

  if (hasPulled(db)) await recoverJournal(db, deps);
  for (const request of viewsWhere(db, IS_OPEN_UNACCEPT)) {
    await counting(
      request.unaccept_phase === 'requested'
        ? resumeUnaccept(db, api, space, request, deps)
        : recoverJournalRow(db, request, deps),
    );
  }

  // Read before the server is asked: its answer says nothing of what is applied meanwhile.
  const gens = unreportedRequests(db);
  const ids = [...gens.keys()];
  for (let from = 0; from < ids.length; from += LOOKUP_PORTION) {
    const portion = ids.slice(from, from + LOOKUP_PORTION);
    for (const request of await api.lookup(space, portion).catch(() => [])) {
      const gen = gens.get(request.id);
      if (gen === undefined) continue;
      if (!isAccepted(request) || gen < genOf(request)) {
        await counting(reverseLocal(db, request.id, gen, deps));
      } else if (request.status === 'applied') {
        markReported(db, request, deps.now());
      }
    }
  }
  return count;
}
