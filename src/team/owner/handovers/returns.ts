import {and, count, eq, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {teamHandovers} from '#/db/schema/team';
import type {MaterialQty} from '#/domain';
import {groupBy, roundQty} from '#/domain';
import {saveFormerCrews} from '#/ledger/crews/former-crews';
import {givenRowsOf} from '#/ledger/crews/reserve';
import {createMove, getMove} from '#/ledger/stock/moves';
import {freeOwn} from '#/ledger/stock/places';
import type {OwnerHandover} from '#/server/formats/team/handovers';
import type {TeamApi} from '#/server/client/team/team-api';
import {uuid5} from '#/sync/name-ids';
import {errorText, failureReason} from '#/sync/pass/failures';
import {formerCrews} from '#/team/crews/continued-crews';
import type {GivenApi, PersonsRow} from './held-by-person';
import {givenToPerson} from './held-by-person';
import {applyServerHandover, noteFailedMerge} from './merge';
import type {HandoverApi} from './sync-handovers';
import {syncHandovers} from './sync-handovers';

/** If the booking fails, the server keeps the decision and a later pass books it. */
export async function decideReturn(
  db: Database,
  api: HandoverApi & Pick<TeamApi, 'acceptReturn' | 'rejectReturn'>,
  space: string,
  id: string,
  accept: boolean,
  deps: ServiceDeps,
  reason = '',
): Promise<void> {
  // Another device may have given since: the last give tells to whose warehouse it goes.
  await syncHandovers(db, api, space, deps);
  const answer = await (accept
    ? api.acceptReturn(space, id)
    : api.rejectReturn(space, id, reason.trim()));
  immediately(db, tx => applyServerHandover(tx, answer, space, deps));
}

/**
 * Takes back all that the crew holds on the object by the server's count, also what the same person was given as
 * another crew; gives the number of lines. Where some `isUsed`, all of it stays on the object to be written off there.
 */
export async function takeBackRemainder(
  db: Database,
  api: HandoverApi & GivenApi & Pick<TeamApi, 'members' | 'takeBack'>,
  space: string,
  member: string,
  object_id: string,
  deps: ServiceDeps,
  {isUsed = false} = {},
): Promise<number> {
  await syncHandovers(db, api, space, deps);
  // He may have joined again since this device last heard, and used some as another crew.
  saveFormerCrews(db, formerCrews(await api.members(space)), deps);
  const held = await givenToPerson(db, api, space, member, object_id);
  const shares = held.filter(row => row.object_id === object_id).flatMap(sharesOf);
  for (const [crew, lines] of groupBy(shares, share => share.member_id)) {
    await takeBack(db, api, space, {member: crew, object_id, shares: lines, isUsed}, deps);
  }
  return shares.length;
}

/** The server lets each crew's material go by itself, also what the person has used as another one. */
function sharesOf({material_id, balance, crews}: PersonsRow) {
  let left = balance;
  return crews.flatMap(({member_id, balance}) => {
    const qty = Math.min(balance, left);
    if (qty <= 0) return [];
    left = roundQty(left - qty);
    return {member_id, material_id, qty};
  });
}

interface TakenBack {
  member: string;
  object_id: string;
  shares: readonly MaterialQty[];
  isUsed: boolean;
}

async function takeBack(
  db: Database,
  api: Pick<TeamApi, 'takeBack'>,
  space: string,
  {member, object_id, shares, isUsed}: TakenBack,
  deps: ServiceDeps,
): Promise<void> {
  const lines = shares
    .map(({material_id, qty}) => ({material_id, qty}))
    .sort((a, b) => (a.material_id < b.material_id ? -1 : 1));
  // The same remainder asked for twice is one take-back.
  const booked = bookedReturns(db, member, object_id);
  const id = uuid5(space, `take-back:${member}:${object_id}:${booked}:${JSON.stringify(lines)}`);
  const answer = await api.takeBack(space, member, {id, object_id, note: 'Забрал остаток', lines});
  try {
    immediately(db, tx => {
      applyServerHandover(tx, answer, space, deps);
      if (isUsed) carryToObject(tx, answer, deps);
    });
  } catch (error) {
    const refusal = new DomainError(
      `Принят сервером, будет проведён при сверке: ${failureReason(error)}`,
    );
    immediately(db, tx => noteFailedMerge(tx, answer, space, errorText(refusal), deps.now()));
    throw refusal;
  }
}

/** Only what the return has brought to this device's warehouse, but for what was taken from there meanwhile. */
function carryToObject(
  tx: Database,
  {id, object_id: to_object_id}: Pick<OwnerHandover, 'id' | 'object_id'>,
  deps: ServiceDeps,
): void {
  for (const {move_id} of givenRowsOf(tx, id, 'return')) {
    const back = move_id && getMove(tx, move_id);
    if (!back) continue;
    const {material_id, move_date} = back;
    const qty = Math.min(back.qty, freeOwn(tx, material_id, null));
    if (qty > 0) createMove(tx, {material_id, to_object_id, qty, move_date}, deps);
  }
}

function bookedReturns(db: Database, member: string, object: string): number {
  const {kind, member_id, object_id, applied_at} = teamHandovers;
  const ofCrew = and(eq(member_id, member), eq(object_id, object));
  return db
    .select({rows: count()})
    .from(teamHandovers)
    .where(and(ofCrew, eq(kind, 'return'), isNotNull(applied_at)))
    .get()!.rows;
}
