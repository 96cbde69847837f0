import {eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {groupBy, inRussian, zoneKey} from '#/domain';
import type {BrigadeLink} from './links';
import type {JoinedCrew} from './joined-crews';
import {joinedCrews} from './joined-crews';
import {isActiveLink, memberLocalObjects} from './links';
import {ownerDisplayName} from './owner-name';

/** An owner for whom this phone's user works or has worked, with the objects mirrored from him. */
export interface Membership {
  space: string;
  space_name: string;
  owner_name: string | null;
  brigade: string | null;
  color: number | null;
  mark_id: string;
  /** Whether an object is open to him. */
  active: boolean;
  /** Whether he belongs to it, even if none is. */
  joined: boolean;
  objects: {id: string; name: string; active: boolean}[];
}

export function memberBrigades(db: Database): Membership[] {
  const mirrors = db
    .select({link: brigadeLinks, name: objects.name})
    .from(brigadeLinks)
    .innerJoin(objects, eq(objects.id, brigadeLinks.object_id))
    .where(isNull(objects.deleted_at))
    .orderBy(storageOrder(brigadeLinks))
    .all();
  const bySpace = groupBy(mirrors, ({link}) => link.space);
  // While the server keeps owners' objects off this phone, none being open says nothing.
  const joined = new Map(
    memberLocalObjects(db) ? joinedCrews(db).map(crew => [crew.space, crew]) : [],
  );
  return [...new Set([...bySpace.keys(), ...joined.keys()])]
    .map(space => membershipOf(bySpace.get(space) ?? [], joined.get(space)))
    .sort(activeFirst(({owner_name, space_name}) => owner_name ?? space_name));
}

/** To be said of an object that he doesn't have: entered as his own, the work would never reach its owner. */
export function perhapsNotOpen(db: Database): string | null {
  const isInCrew = memberBrigades(db).some(({active, joined}) => active || joined);
  return isInCrew
    ? 'Если это объект бригады, попросите заказчика открыть его вам, а запись пока оставьте черновиком.'
    : null;
}

/** The open object of a crew that the member means when he types this name for one of his own. */
export function crewObjectNamed(db: Database, typed: string) {
  const key = zoneKey(typed);
  for (const {objects: listed, owner_name} of memberBrigades(db)) {
    const found = listed.find(({name, active}) => active && zoneKey(name) === key);
    if (found) return {id: found.id, name: found.name, owner: owner_name};
  }
  return null;
}

function membershipOf(
  mirrors: readonly {link: BrigadeLink; name: string}[],
  joined?: JoinedCrew,
): Membership {
  const {space, space_name, brigade, color, member_id} = joined ?? newestOf(mirrors);
  const listed = mirrors
    .map(({link, name}) => ({id: link.object_id, name, active: isActiveLink(link)}))
    .sort(activeFirst(({name}) => name));
  return {
    ...{space, space_name, brigade, color},
    owner_name: ownerDisplayName(space_name),
    mark_id: member_id ?? space,
    active: listed.some(({active}) => active),
    joined: joined !== undefined,
    objects: listed,
  };
}

function newestOf(mirrors: readonly {link: BrigadeLink}[]): BrigadeLink {
  return mirrors
    .map(({link}) => link)
    .reduce((newest, link) => (link.updated_at > newest.updated_at ? link : newest));
}

function activeFirst<T extends {active: boolean}>(nameOf: (item: T) => string) {
  return (a: T, b: T) => Number(b.active) - Number(a.active) || inRussian(nameOf(a), nameOf(b));
}
