import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
import {teamHandovers} from '#/db/schema/team';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerHandover} from '#/server/formats/team/handovers';
import {
  errorStatus,
  errorText,
  failureReason,
  isNotOffered,
  isPermanentTeamError,
} from '#/team/sync/failures';
import {readPages} from '#/team/sync/pages';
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

export async function syncHandovers(
  db: Database,
  api: SendApi & ListApi,
  space: string,
  deps: ServiceDeps,
): Promise<void> {
  try {
    await sendHandovers(db, api, space, deps);
    await reconcileHandovers(db, api, space, deps);
  } catch (error) {
    if (!isNotOffered(error)) throw error;
  }
}

export async function sendHandovers(
  db: Database,
  api: SendApi,
  space: string,
  deps: ServiceDeps,
): Promise<{sent: number; failed: number}> {
  const counts = {sent: 0, failed: 0};
  for (const {id} of outgoingHandovers(db, space)) {
    const give = findHandover(db, id);
    if (give?.status !== 'queued' && give?.status !== 'cancel_queued') continue;
    try {
      await (give.status === 'queued' ? sendGive : sendCancel)(db, api, give, deps);
      counts.sent++;
    } catch (error) {
      if (!isPermanentTeamError(error)) throw error;
      noteRefusal(db, give, error, deps.now());
      counts.failed++;
    }
  }
  return counts;
}

async function sendGive(db: Database, api: SendApi, give: Handover, deps: ServiceDeps) {
  const {id, space, note, parsed} = give;
  // From here on a cancel has to ask the server.
  if (!give.attempted) changeHandover(db, id, {attempted: 1}, deps.now());
  const answer = await api.createHandover(space, {...give, note: note ?? '', lines: parsed});
  immediately(db, tx => merge(tx, answer, space, deps));
}

async function sendCancel(db: Database, api: SendApi, give: Handover, deps: ServiceDeps) {
  const {id, space, reason} = give;
  const answer = await api.cancelHandover(space, id, reason ?? '').catch((error: unknown) => {
    if (errorStatus(error) === 404) return null;
    throw error;
  });
  immediately(db, tx =>
    answer ? merge(tx, answer, space, deps) : cancelUnknownGive(tx, give, deps),
  );
}

function noteRefusal(db: Database, give: Handover, error: unknown, now: string): void {
  // A pass that has run out of time goes on beside the owner's own actions.
  if (findHandover(db, give.id)?.status !== give.status) return;
  const stands = errorStatus(error) === 409 ? 'received' : 'sent';
  const status = give.status === 'queued' ? 'failed' : stands;
  changeHandover(db, give.id, {status, error: errorText(error)}, now);
}

/** Gives the number of the server's rows that changed something. */
export async function reconcileHandovers(
  db: Database,
  api: ListApi,
  space: string,
  deps: ServiceDeps,
): Promise<number> {
  let changed = 0;
  await readPages(async paging => {
    const {handovers, enabled} = await api.handovers(space, paging);
    setHandoversEnabled(db, enabled);
    immediately(db, tx => {
      for (const remote of newsAmong(tx, handovers)) if (merge(tx, remote, space, deps)) changed++;
    });
    return handovers.length;
  });
  return changed;
}

/** One query for a page, of which most passes find nothing to merge. */
function newsAmong(db: Database, page: OwnerHandover[]): OwnerHandover[] {
  const {id, rev, status, applied_at} = teamHandovers;
  const ids = page.map(remote => remote.id);
  const rows = db.select({id, rev, status, applied_at}).from(teamHandovers).where(isOneOf(id, ids));
  const known = new Map(rows.all().map(row => [row.id, row]));
  return page.filter(remote => isNews(remote, known.get(remote.id)));
}

/** A record that can't be booked stops no other, and is not taken for the server's refusal. */
function merge(db: Database, remote: OwnerHandover, space: string, deps: ServiceDeps): boolean {
  try {
    return db.transaction(tx => applyServerHandover(tx, remote, space, deps));
  } catch (error) {
    noteFailedMerge(db, remote, space, failureReason(error), deps.now());
    return false;
  }
}
