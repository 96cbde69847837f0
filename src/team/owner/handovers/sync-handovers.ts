/*
 * Runs one exchange of handovers between the owner's device and the server. Local rows in `queued`
 * or `cancel_queued` are posted first, then the server's list is read page by page and what is
 * news in it is merged. The server's answer to a post and a listed handover end in the same merge,
 * so both are booked by the same rules. The rows' status is the state shared between the steps: it
 * tells what is still to be sent, and it is read again after waits because other code may have
 * changed it.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
import {teamHandovers} from '#/db/schema/team';
import {mapById} from '#/domain';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerHandover} from '#/server/formats/team/handovers';
import {sentLength} from '#/server/formats/team/rows';
import {hasPulled} from '#/sync/capture/state';
import {errorStatus, errorText, ifOffered, outcomeOf} from '#/sync/pass/failures';
import {mergeEach} from '#/sync/pass/merge-each';
import {readPages} from '#/sync/pass/pages';
import {wasCarriedBack} from './booking';
import {cancelUnknownGive} from './gives';
import type {Handover} from './handover-rows';
import {
  changeHandover,
  findHandover,
  outgoingHandovers,
  setHandoversEnabled,
} from './handover-rows';
import {applyServerHandover, isNews, noteFailedMerge} from './merge';

type SendApi = Pick<TeamApi, 'createHandover' | 'cancelHandover'>;
type ListApi = Pick<TeamApi, 'handovers'>;
export type HandoverApi = SendApi & ListApi;

export async function syncHandovers(
  db: Database,
  api: HandoverApi,
  space: string,
  deps: ServiceDeps,
): Promise<void> {
  // Restored books would carry material a second time whose move is yet to come from the server.
  if (!hasPulled(db)) return;
  // Must come before sending: a queued give that was carried back becomes `cancel_queued`, so the
  // same pass posts its cancel and not the give.
  cancelCarriedBack(db, space, deps.now());
  const sent = sendHandovers(db, api, space, deps);
  // The list is read only once sending has ended, and one `ifOffered` covers a failure of either
  // step.
  await ifOffered(sent.then(() => reconcileHandovers(db, api, space, deps)));
}

function cancelCarriedBack(db: Database, space: string, now: string): void {
  for (const give of outgoingHandovers(db, space)) {
    if (give.status !== 'queued' || !wasCarriedBack(db, give)) continue;
    changeHandover(db, give.id, {status: 'cancel_queued'}, now);
  }
}

async function sendHandovers(
  db: Database,
  api: SendApi,
  space: string,
  deps: ServiceDeps,
): Promise<void> {
  for (const {id} of outgoingHandovers(db, space)) {
    // The loop's list was taken before the first request, and each wait lets the owner act, so the
    // row is read anew and passed over if it no longer waits to be sent.
    const give = findHandover(db, id);
    if (give?.status !== 'queued' && give?.status !== 'cancel_queued') continue;
    const outcome = await outcomeOf(post(db, api, give, deps));
    if ('answer' in outcome) {
      mergeHandovers(db, [outcome.answer], space, deps);
    } else if (give.status === 'cancel_queued' && errorStatus(outcome.refusal) === 404) {
      // A 404 to a cancel means that the server doesn't know this give, so there is nothing to
      // call off there and it is cancelled in the local books alone.
      immediately(db, tx => cancelUnknownGive(tx, give, deps));
    } else {
      noteRefusal(db, give, outcome.refusal, deps.now());
    }
  }
}

function post(db: Database, api: SendApi, give: Handover, deps: ServiceDeps) {
  const {id, space, note, parsed} = give;
  if (give.status === 'cancel_queued') return api.cancelHandover(space, id);
  // From here on a cancel has to ask the server.
  if (!give.attempted) changeHandover(db, id, {attempted: 1}, deps.now());
  // The body carries the row's own id; a null note goes as an empty string, and the lines are the
  // parsed ones.
  return api.createHandover(space, {...give, note: note ?? '', lines: parsed});
}

function noteRefusal(db: Database, give: Handover, error: unknown, now: string): void {
  // A pass that has run out of time goes on beside the owner's own actions.
  if (findHandover(db, give.id)?.status !== give.status) return;
  // A refused cancel leaves the give in force: 409 makes it `received`, any other error `sent`. A
  // refused give becomes `failed` whatever the code, so a 409 to a queued one is `failed` too.
  const stands = errorStatus(error) === 409 ? 'received' : 'sent';
  const status = give.status === 'queued' ? 'failed' : stands;
  changeHandover(db, give.id, {status, error: errorText(error)}, now);
}

async function reconcileHandovers(
  db: Database,
  api: ListApi,
  space: string,
  deps: ServiceDeps,
): Promise<void> {
  await readPages(async paging => {
    const {handovers, enabled} = await api.handovers(space, paging);
    setHandoversEnabled(db, enabled);
    // Each page is compared and merged before its length is returned, so the next one is checked
    // against rows that already hold this one.
    mergeHandovers(db, newsAmong(db, handovers), space, deps);
    return sentLength(handovers);
  });
}

/** One query for a page, of which most passes find nothing to merge. */
function newsAmong(db: Database, page: OwnerHandover[]): OwnerHandover[] {
  const {id, rev, status, applied_at} = teamHandovers;
  const ids = page.map(remote => remote.id);
  const rows = db.select({id, rev, status, applied_at}).from(teamHandovers).where(isOneOf(id, ids));
  const known = mapById(rows.all());
  const news = page.filter(remote => isNews(remote, known.get(remote.id)));
  // The newest come first, but to whom a return goes is told by the gives before it.
  const isGive = ({kind}: OwnerHandover) => kind === 'give';
  // A page of return R, give B, give A is merged as B, A, R: the gives keep their order among
  // themselves and the returns follow. The order holds within one page.
  return [...news.filter(isGive), ...news.filter(remote => !isGive(remote))];
}

function mergeHandovers(
  db: Database,
  remotes: OwnerHandover[],
  space: string,
  deps: ServiceDeps,
): void {
  mergeEach(
    db,
    remotes,
    (tx, remote) => applyServerHandover(tx, remote, space, deps),
    (tx, remote, reason) => noteFailedMerge(tx, remote, space, reason, deps.now()),
  );
}
