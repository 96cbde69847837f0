/*
 * Merges the server's handover records into the owner's local rows and stock books. isNews decides
 * whether a record has anything to add, applyServerHandover books it and then stores the row, and
 * noteFailedMerge keeps the error when that did not work. The revision in the row links them: a
 * stored revision below the server's makes the record count as news again.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {teamHandovers} from '#/db/schema/team';
import {localDay} from '#/domain';
import type {OwnerHandover} from '#/server/formats/team/handovers';
import {applyReturn, bookGive, restoreGive, reverseGive} from './booking';
import type {GiveLine, HandoverRow} from './handover-rows';
import {changeHandover, findHandover} from './handover-rows';

const isAcceptedReturn = ({kind, status}: OwnerHandover) =>
  kind === 'return' && status === 'accepted';

/** Whether the server's record holds anything for the phone's row. */
export function isNews(
  remote: OwnerHandover,
  local: Pick<HandoverRow, 'rev' | 'status' | 'applied_at'> | undefined,
): boolean {
  if (!local) return true;
  // An older revision is dropped even if its status differs.
  if (remote.rev < local.rev) return false;
  // The owner's cancel has yet to go out.
  if (local.status === 'cancel_queued' && remote.status === 'sent') return false;
  if (remote.rev > local.rev || remote.status !== local.status) return true;
  // With equal revision and status, an accepted return still counts until applied_at shows that it
  // was booked.
  return isAcceptedReturn(remote) && !local.applied_at;
}

function linesOf(remote: OwnerHandover): GiveLine[] {
  return remote.lines.map(({material_id, name, unit, qty, part = 'own'}) => ({
    material_id,
    name: name ?? '',
    unit: unit ?? '',
    qty,
    part,
  }));
}

function columnsOf(remote: OwnerHandover, space: string, now: string) {
  const {member_id, kind, object_id, status, rev} = remote;
  return {
    ...{space, member_id, kind, object_id, status, rev},
    brigade: remote.brigade ?? null,
    source_object_id: remote.source_object_id ?? null,
    lines: JSON.stringify(linesOf(remote)),
    note: remote.note ?? null,
    member_note: remote.member_note ?? null,
    reason: remote.reject_reason ?? null,
    attempted: 1,
    updated_at: now,
  };
}

/** Takes the server's record into the row and the books. Part of the caller's transaction. */
export function applyServerHandover(
  db: Database,
  remote: OwnerHandover,
  space: string,
  deps: ServiceDeps,
): boolean {
  const {id, kind, status, created_at, decided_at} = remote;
  const local = findHandover(db, id);
  if (!isNews(remote, local)) return false;
  const now = deps.now();
  // Set once and then kept, so a later record doesn't change when the return was booked.
  const applied_at = local?.applied_at ?? (isAcceptedReturn(remote) ? now : null);
  // The phone took a refusal for the last word and has reversed the give: an earlier post got through.
  const isUnwanted = local?.status === 'cancelled' && status === 'sent';
  // When the row isn't unwanted this is false, and spreading false adds nothing. Otherwise it must
  // come after columnsOf, to replace the server's 'sent' with the queued cancel.
  const cancelling = isUnwanted && {status: 'cancel_queued'};
  const columns = {...columnsOf(remote, space, now), ...cancelling, applied_at, error: null};

  const handover = {id, created_at, ...columns, parsed: linesOf(remote)};
  const decidedOn = localDay(decided_at ?? now);
  if (isAcceptedReturn(remote)) applyReturn(db, handover, decidedOn, deps);
  else if (kind === 'give' && status === 'cancelled') reverseGive(db, handover, decidedOn, deps);
  else if (kind === 'give') bookGive(db, handover, localDay(created_at), deps);
  // Stands outside the chain above, so a received give is first booked and then restored, in that
  // order.
  if (status === 'received') restoreGive(db, handover, localDay(remote.received_at ?? now), deps);

  // The row is written after the bookings, and error: null in columns clears an earlier failure.
  db.insert(teamHandovers)
    .values({id, created_at, ...columns})
    .onConflictDoUpdate({target: teamHandovers.id, set: {...columns, created_at}})
    .run();
  return true;
}

/** Shows why a record could not be merged; the lowered revision brings it back with the next list. */
export function noteFailedMerge(
  db: Database,
  remote: OwnerHandover,
  space: string,
  error: string,
  now: string,
): void {
  const {id, kind, created_at} = remote;
  const local = findHandover(db, id);
  // Stays at least one below the server's revision, but not under 0: local 5 and remote 5 give 4,
  // local 3 and remote 5 give 3, and with no row remote 1 gives 0.
  const rev = Math.max(0, Math.min(local?.rev ?? Infinity, remote.rev - 1));
  if (local) {
    // The same failure repeated leaves the row untouched.
    if (local.rev !== rev || local.error !== error) changeHandover(db, id, {rev, error}, now);
  } else if (kind === 'give') {
    // No row is stored for a give, so the next list finds none and tries it again.
    console.warn('team handover', id, error);
  } else {
    // The lowered rev comes after the spread to override the server's. applied_at is left out, as
    // nothing was booked.
    db.insert(teamHandovers)
      .values({id, created_at, ...columnsOf(remote, space, now), rev, error})
      .run();
  }
}
