import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {objects} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import {isColorIndex} from '#/domain';
import type {BrigadeLink} from '#/ledger/crews/links';
import {brigadeLink, isActiveLink} from '#/ledger/crews/links';
import {materialTerms} from '#/ledger/crews/terms';
import type {SharedObjectView} from '#/server/formats/team/crews';
import {withoutCapture, writeTeamState} from '#/sync/capture/state';
import {uuid5} from '#/sync/name-ids';
import {mergeEach} from '#/sync/pass/merge-each';
import {leavePaidAhead} from '#/team/member/payouts/paid-to-earlier';
import type {OfferedWork} from './price-list';
import {mirrorPriceList} from './price-list';

/** An object that an owner shares with this member. */
export interface OfferedObject {
  space: string;
  space_name: string;
  brigade: string | null;
  color: number | null;
  member_id: string | null;
  /** The owner's id of it. */
  object_id: string;
  name: string;
  address: string | null;
  view: SharedObjectView | null;
}

/** The id that an owner's object has on the phones of his crews. */
export function brigadeObjectId(space: string, ownerObjectId: string): string {
  return uuid5(space, ownerObjectId);
}

/** Whether an owner may share an object although the answer, which could not be read whole, lacks it. */
export type MayBeOffered = (space: string, ownerObjectId: string) => boolean;

/**
 * Keeps the owners' objects among the member's own. One that can't be kept stays as it was and stops
 * no other. Gives the number of those that the phone now shows as the answer has them. Part of the
 * caller's transaction.
 */
export function materializeBrigadeObjects(
  db: Database,
  account: number,
  entries: readonly OfferedObject[],
  localObjects: boolean,
  now: string,
  mayBeOffered: MayBeOffered = () => false,
): number {
  return withoutCapture(db, () => {
    writeTeamState(db, {member_local: Number(localObjects)});
    const links = linksOf(db, account);
    if (!localObjects) {
      for (const link of links) close(db, link, 'disabled_at', now);
      return entries.length;
    }
    const kept = mergeEach(
      db,
      entries,
      (tx, entry) => materializeOne(tx, account, entry, now),
      (_, {object_id}, reason) => console.warn('shared object', object_id, reason),
    );
    const offered = new Set(entries.map(entry => brigadeObjectId(entry.space, entry.object_id)));
    for (const link of links) {
      if (offered.has(link.object_id) || mayBeOffered(link.space, link.owner_object_id)) continue;
      close(db, link, 'revoked_at', now);
    }
    return kept;
  });
}

/** The account works in no crew any more. Part of the caller's transaction. */
export function revokeBrigadeObjects(db: Database, account: number, now: string): void {
  for (const link of linksOf(db, account)) close(db, link, 'revoked_at', now);
}

function linksOf(db: Database, account: number): BrigadeLink[] {
  return db.select().from(brigadeLinks).where(eq(brigadeLinks.account, account)).all();
}

function changeLink(db: Database, objectId: string, values: Partial<BrigadeLink>): void {
  db.update(brigadeLinks).set(values).where(eq(brigadeLinks.object_id, objectId)).run();
}

/** The history stays. */
function close(db: Database, link: BrigadeLink, how: 'disabled_at' | 'revoked_at', now: string) {
  if (link[how]) return;
  changeLink(db, link.object_id, {[how]: now, updated_at: now});
  changeRow(db, objects, link.object_id, {status: 'archived', updated_at: now});
}

function hasWorkType(work: SharedObjectView['works'][number]): work is OfferedWork {
  return work.work_type_id !== undefined;
}

/** Null for an object that can't be mirrored: an older server doesn't say which works its lines are of. */
export function offeredWorks({view}: OfferedObject): OfferedWork[] | null {
  const works = view?.works ?? [];
  return view && works.every(hasWorkType) ? works : null;
}

/** False for one that is left as it is. */
function materializeOne(db: Database, account: number, entry: OfferedObject, now: string): boolean {
  const {space, name, address} = entry;
  const works = offeredWorks(entry);
  if (!works) return false;
  const id = brigadeObjectId(space, entry.object_id);
  const object = findRow(db, objects, id);
  const link = brigadeLink(db, id);
  if (object && !link) return false;

  const born = {created_at: now, updated_at: now};
  const reopened = link !== null && !isActiveLink(link);
  if (!object) {
    db.insert(objects)
      .values({id, name, address, status: 'active', ...born})
      .run();
  } else if (reopened || object.deleted_at || differs(object, {name, address})) {
    const live = {name, address, deleted_at: null, updated_at: now};
    changeRow(db, objects, id, {...live, ...(reopened && {status: 'active'})});
  }

  if (link && link.account !== account) leavePaidAhead(db, id, now);
  const crew = crewOf(account, entry);
  if (!link) {
    db.insert(brigadeLinks)
      .values({object_id: id, space, owner_object_id: entry.object_id, ...crew, ...born})
      .run();
  } else if (reopened || differs(link, crew)) {
    changeLink(db, id, {...crew, revoked_at: null, disabled_at: null, updated_at: now});
  }

  const rateChanged = mirrorPriceList(db, {object_id: id, space}, works, now);
  if (rateChanged) changeLink(db, id, {rates_at: now});
  return true;
}

function crewOf(account: number, {space_name, brigade, color, member_id, view}: OfferedObject) {
  return {
    ...{account, space_name, brigade, member_id},
    color: isColorIndex(color) ? color : null,
    material_terms: materialTerms(view?.material_terms),
  };
}

function differs<Row>(row: Row, values: Partial<Row>): boolean {
  return (Object.keys(values) as (keyof Row)[]).some(key => row[key] !== values[key]);
}
