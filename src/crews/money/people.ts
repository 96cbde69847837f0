import {groupBy} from '#/domain';
import type {Settlement} from '#/server/formats/team/crew-reports';
import type {Member} from '#/server/formats/team/crews';

export interface Crew {
  member_id: string;
  brigade: string | null;
}

export const crewName = ({brigade}: Pick<Crew, 'brigade'>) => brigade || 'Бригада';

type Account = Settlement['members'][number];

/** Whoever joins again is another crew to the server, and the same man to pay: his last account comes first. */
export type Person = readonly [Account, ...Account[]];

export function peopleToPay(accounts: readonly Account[], members: readonly Member[]): Person[] {
  const crewOf = ({member_id}: Crew) => members.find(({id}) => id === member_id);
  // He can join again only after his access has ended.
  const endOf = (account: Account) => Date.parse(crewOf(account)?.revoked_at ?? '9999-12-31');
  const people = groupBy(accounts, account => crewOf(account)?.account_id ?? account.member_id);
  return [...people.values()].map(person => person.sort((a, b) => endOf(b) - endOf(a)));
}

export const memberIds = (crews: readonly Crew[]) => crews.map(({member_id}) => member_id);

export function isOneOfCrews(crews: readonly Crew[]): (row: Pick<Crew, 'member_id'>) => boolean {
  const ids = new Set(memberIds(crews));
  return ({member_id}) => ids.has(member_id);
}

/** Whether he can still report his work on the object, under whichever of his crews he did it. */
export function hasAccess(members: readonly Member[], {member_id}: Crew, object: string): boolean {
  const account = members.find(({id}) => id === member_id)?.account_id;
  return members.some(
    ({account_id, revoked_at, objects}) =>
      account_id === account && !revoked_at && objects.includes(object),
  );
}
