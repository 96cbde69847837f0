import {and, count, eq, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {teamHandovers} from '#/db/schema/team';
import {roundQty} from '#/domain';
import type {TeamApi} from '#/server/client/team/team-api';
import {uuid5} from '#/sync/name-ids';
import {errorText, failureReason} from '#/sync/pass/failures';
import {usedSinceByPerson} from './booking';
import {applyServerHandover, noteFailedMerge} from './merge';

/** If the booking fails, the server keeps the decision and a later pass books it. */
export async function decideReturn(
  db: Database,
  api: Pick<TeamApi, 'acceptReturn' | 'rejectReturn'>,
  space: string,
  id: string,
  accept: boolean,
  deps: ServiceDeps,
  reason = '',
): Promise<void> {
  const answer = await (accept
    ? api.acceptReturn(space, id)
    : api.rejectReturn(space, id, reason.trim()));
  immediately(db, tx => applyServerHandover(tx, answer, space, deps));
}

/** Takes back all that the crew holds on the object by the server's count; gives the number of lines. */
export async function takeBackRemainder(
  db: Database,
  api: Pick<TeamApi, 'given' | 'takeBack'>,
  space: string,
  member: string,
  object_id: string,
  deps: ServiceDeps,
): Promise<number> {
  const {rows} = await api.given(space, member, object_id);
  const lines = rows
    .filter(row => row.object_id === object_id)
    .map(({material_id, balance}) => {
      const used = usedSinceByPerson(db, {member_id: member, object_id}, material_id);
      return {material_id, qty: roundQty(balance - used)};
    })
    .filter(({qty}) => qty > 0)
    .sort((a, b) => (a.material_id < b.material_id ? -1 : 1));
  if (lines.length === 0) return 0;
  // The same remainder asked for twice is one take-back.
  const booked = bookedReturns(db, member, object_id);
  const id = uuid5(space, `take-back:${member}:${object_id}:${booked}:${JSON.stringify(lines)}`);
  const answer = await api.takeBack(space, member, {id, object_id, note: 'Забрал остаток', lines});
  try {
    immediately(db, tx => applyServerHandover(tx, answer, space, deps));
  } catch (error) {
    const refusal = new DomainError(
      `Принят сервером, будет проведён при сверке: ${failureReason(error)}`,
    );
    immediately(db, tx => noteFailedMerge(tx, answer, space, errorText(refusal), deps.now()));
    throw refusal;
  }
  return lines.length;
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
