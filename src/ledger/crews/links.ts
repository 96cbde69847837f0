import type {SQL} from 'drizzle-orm';
import {and, eq, isNull, ne, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {brigadeLinks, brigadeMaterials, teamState} from '#/db/schema/team';
import {isColorIndex} from '#/domain';
import {joinedCrews, memberAccount} from './joined-crews';
import {ownerDisplayName} from './owner-name';

export const OWNER_PRICES = 'На объекте бригады цены заказчика: их меняет заказчик';
export const NO_MOVES =
  'С объектом бригады материал не перемещается: купите его на объект или спишите здесь';
export const NO_CUSTOMER_MATERIAL =
  'На объекте бригады нет «Материала заказчика»: материал от заказчика придёт передачей. Внесите как свою закупку';

/** Ties a local object to the owner's object that it mirrors on a crew member's phone. */
export type BrigadeLink = typeof brigadeLinks.$inferSelect;

/** The records a crew member's phone reports to the owner. */
export type CrewEntity = 'outputs' | 'purchases' | 'writeoffs';

export function brigadeLink(db: Database, objectId: string | null | undefined): BrigadeLink | null {
  if (!objectId) return null;
  return db.select().from(brigadeLinks).where(eq(brigadeLinks.object_id, objectId)).get() ?? null;
}

export function isBrigadeObject(db: Database, objectId: string | null | undefined): boolean {
  return brigadeLink(db, objectId) !== null;
}

export const isActiveLink = (link: BrigadeLink): boolean => !link.revoked_at && !link.disabled_at;

/**
 * Whether another account than the present one has the object, or has sent something from there: that one alone hears
 * what the owner decides and pays.
 */
export function isOfEarlierAccount(
  db: Database,
  link: Pick<BrigadeLink, 'account'>,
  account = link.account,
): boolean {
  return account !== (memberAccount(db) ?? link.account);
}

export function isActiveBrigadeObject(db: Database, objectId: string | null | undefined): boolean {
  const link = brigadeLink(db, objectId);
  return link !== null && isActiveLink(link) && !isOfEarlierAccount(db, link);
}

/** Whether the member still works for the owner, though no object may be open to him. */
export function worksFor(db: Database, space: string): boolean {
  const {revoked_at, disabled_at} = brigadeLinks;
  const isOpen = and(eq(brigadeLinks.space, space), isNull(revoked_at), isNull(disabled_at));
  return hasAny(db, brigadeLinks, isOpen) || joinedCrews(db).some(crew => crew.space === space);
}

export function brigadeObjectIds(db: Database): Set<string> {
  return new Set(objectOwners(db).keys());
}

/** The owner's space by the member's object. */
export function objectOwners(db: Database): Map<string, string> {
  const {object_id: id, space} = brigadeLinks;
  const links = db.select({id, space}).from(brigadeLinks).all();
  return new Map(links.map(link => [link.id, link.space]));
}

/** For queries: whether the object isn't one of an owner's. */
export const isOwnObject = (objectId: SQLiteColumn): SQL =>
  sql`not exists (select 1 from ${brigadeLinks} where ${brigadeLinks.object_id} = ${objectId})`;

/** Whether owners' objects stand among the member's own ones. */
export function memberLocalObjects(db: Database): boolean {
  const state = db.select({on: teamState.member_local}).from(teamState).get();
  return state?.on === 1;
}

export interface MemberBrigadeMark {
  id: string;
  name: string;
  color: number | null;
  owner: string | null;
  brigade: string | null;
  active: boolean;
}

/** The crew behind each object that mirrors an owner's, by object id. */
export function memberBrigadeMarks(db: Database): Map<string, MemberBrigadeMark> {
  const marks = new Map<string, MemberBrigadeMark>();
  for (const link of db.select().from(brigadeLinks).all()) {
    const owner = ownerDisplayName(link.space_name);
    const brigade = link.brigade?.trim() || null;
    marks.set(link.object_id, {
      id: link.member_id ?? link.space,
      name: brigade ?? owner ?? 'Бригада',
      color: isColorIndex(link.color) ? link.color : null,
      owner,
      brigade,
      active: isActiveLink(link),
    });
  }
  return marks;
}

export function memberMarkLabel(mark: MemberBrigadeMark): string {
  return mark.owner ? `Бригада · ${mark.owner}` : 'Бригада';
}

/** Material that came from another owner than the object's: not to be chosen there. */
export function hiddenBrigadeMaterials(
  db: Database,
  objectId: string | null | undefined,
): Set<string> {
  const space = brigadeLink(db, objectId)?.space;
  const foreign = db
    .select({id: brigadeMaterials.material_id})
    .from(brigadeMaterials)
    .where(space ? ne(brigadeMaterials.space, space) : undefined)
    .all();
  return new Set(foreign.map(material => material.id));
}

export function assertNotBrigadePrice(db: Database, objectId: string | null | undefined): void {
  if (isBrigadeObject(db, objectId)) throw new DomainError(OWNER_PRICES);
}
