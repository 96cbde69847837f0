import {eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {groupBy, inRussian} from '#/domain';
import type {BrigadeLink} from './links';
import {isActiveLink} from './links';
import {ownerDisplayName} from './owner-name';

/** An owner for whom this phone's user works or has worked, with the objects mirrored from him. */
export interface Membership {
  space: string;
  space_name: string;
  owner_name: string | null;
  brigade: string | null;
  color: number | null;
  mark_id: string;
  active: boolean;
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
  return [...groupBy(mirrors, ({link}) => link.space).values()]
    .map(membershipOf)
    .sort(activeFirst(({owner_name, space_name}) => owner_name ?? space_name));
}

function membershipOf(mirrors: readonly {link: BrigadeLink; name: string}[]): Membership {
  const {space, space_name, brigade, color, member_id} = mirrors
    .map(({link}) => link)
    .reduce((newest, link) => (link.updated_at > newest.updated_at ? link : newest));
  const listed = mirrors
    .map(({link, name}) => ({id: link.object_id, name, active: isActiveLink(link)}))
    .sort(activeFirst(({name}) => name));
  return {
    ...{space, space_name, brigade, color},
    owner_name: ownerDisplayName(space_name),
    mark_id: member_id ?? space,
    active: listed.some(({active}) => active),
    objects: listed,
  };
}

function activeFirst<T extends {active: boolean}>(nameOf: (item: T) => string) {
  return (a: T, b: T) => Number(b.active) - Number(a.active) || inRussian(nameOf(a), nameOf(b));
}
