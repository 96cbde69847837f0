import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {brigadeGiven, teamApplied, teamInbox} from '#/db/schema/team';
import type {GivenBalance} from '#/domain';
import {givenBalance, groupBy, roundQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {TeamApi} from '#/server/client/team/team-api';
import type {GivenRow} from '#/server/formats/team/handovers';
import {givenLines} from '#/team/owner/apply/given-rows';
import {viewsWhere} from '#/team/owner/inbox/stored-requests';
import {presentCard} from './booking';

interface CrewRow extends GivenRow {
  member_id: string;
}

/** One material on one object, over all crews that a person was and is. */
export interface PersonsRow extends GivenRow {
  crews: readonly CrewRow[];
}

/** By the server, which counts what a crew has used only where it was given such material itself. */
export async function givenToPerson(
  db: Database,
  api: Pick<TeamApi, 'given'>,
  space: string,
  crew: string,
  object?: string,
): Promise<PersonsRow[]> {
  const ids = crewsOfPerson(db, crew);
  const lists = await Promise.all(
    ids.map(async member_id => {
      const {rows} = await api.given(space, member_id, object);
      return rows.map(row => ({...row, member_id}));
    }),
  );
  const groups = groupBy(lists.flat(), row => `${row.object_id}:${row.material_id}`);
  return [...groups.values()].map(crews => {
    const others = ids.filter(id => !crews.some(({member_id}) => member_id === id));
    return {...crews[0], ...summed([...crews, usedBy(db, others, crews[0])]), crews};
  });
}

function usedBy(
  db: Database,
  crews: readonly string[],
  {object_id, material_id, member_id}: CrewRow,
): GivenBalance {
  if (crews.length === 0) return givenBalance([]);
  const isWaiting = and(
    eq(teamInbox.status, 'pending'),
    eq(teamInbox.object_id, object_id),
    isOneOf(teamInbox.member_id, crews),
  );
  const waiting = viewsWhere(db, isWaiting)
    .flatMap(givenLines)
    .filter(line => line.material_id === material_id)
    .map(({qty}) => ({type: 'writeoff', status: 'pending', qty}));
  const isBooked = and(
    eq(brigadeGiven.source, 'writeoff'),
    eq(brigadeGiven.object_id, object_id),
    eq(brigadeGiven.material_id, presentCard(db, {member_id, object_id}, material_id)),
    isOneOf(teamApplied.member_id, crews),
  );
  const booked = db
    .select({qty: sql`-${brigadeGiven.qty}`.mapWith(roundQty)})
    .from(brigadeGiven)
    .innerJoin(teamApplied, eq(teamApplied.request_id, brigadeGiven.ref_id))
    .where(isBooked)
    .all()
    .map(({qty}) => ({type: 'writeoff', status: 'applied', qty}));
  return givenBalance([...waiting, ...booked]);
}

function summed(balances: readonly GivenBalance[]): GivenBalance {
  const sum = (figure: keyof GivenBalance) =>
    roundQty(balances.reduce((total, balance) => total + balance[figure], 0));
  return {
    in_transit: sum('in_transit'),
    received: sum('received'),
    written_pending: sum('written_pending'),
    written_accepted: sum('written_accepted'),
    returned_pending: sum('returned_pending'),
    returned: sum('returned'),
    balance: sum('balance'),
  };
}
