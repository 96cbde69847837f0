import type {Database} from '#/db/database';
import type {GivenBalance} from '#/domain';
import {givenBalance, groupBy, mapById, roundQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {TeamApi} from '#/server/client/team/team-api';
import type {GivenRow} from '#/server/formats/team/handovers';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {sentLength} from '#/server/formats/team/rows';
import {readPages} from '#/sync/pass/pages';
import {givenLines} from '#/team/owner/apply/given-rows';

interface CrewRow extends GivenRow {
  member_id: string;
}

/** One material on one object, over all crews that a person was and is. */
export interface PersonsRow extends GivenRow {
  crews: readonly CrewRow[];
}

export type GivenApi = Pick<TeamApi, 'given' | 'requests'>;

/** By the server, which counts what a crew has used only where it was given such material itself. */
export async function givenToPerson(
  db: Database,
  api: GivenApi,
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
  const groups = [...groupBy(lists.flat(), row => `${row.object_id}:${row.material_id}`).values()];
  const othersThan = (crews: readonly CrewRow[]) =>
    ids.filter(id => !crews.some(({member_id}) => member_id === id));
  const records = await recordsOf(api, space, new Set(groups.flatMap(othersThan)), object);
  return groups.map(crews => {
    const others = othersThan(crews);
    const theirs = records.filter(({member_id}) => others.includes(member_id));
    return {...crews[0], ...summed([...crews, usedIn(theirs, crews[0])]), crews};
  });
}

/** By the server, too: one may have come, or been accepted on another device, since this one last heard. */
async function recordsOf(
  api: GivenApi,
  space: string,
  crews: ReadonlySet<string>,
  object?: string,
): Promise<OwnerRequest[]> {
  const records: OwnerRequest[] = [];
  for (const member of crews) {
    await readPages(async paging => {
      const page = await api.requests(space, {status: null, member, object, ...paging});
      records.push(...page.filter(({member_id}) => member_id === member));
      return sentLength(page);
    });
  }
  // What comes while they are read moves the others on to the next page.
  return [...mapById(records).values()];
}

function usedIn(records: readonly OwnerRequest[], {object_id, material_id}: CrewRow): GivenBalance {
  const used = records
    .filter(record => record.object_id === object_id)
    .flatMap(record => givenLines(record).map(line => ({...line, status: record.status})))
    .filter(line => line.material_id === material_id);
  return givenBalance(used.map(({status, qty}) => ({type: 'writeoff', status, qty})));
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
