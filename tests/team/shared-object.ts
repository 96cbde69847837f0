/*
 * Puts an object shared by an owner straight into a member's database, without a server.
 * `shareObject` writes the member's account and then the object's row, and returns the object as
 * the member's own code reads it. Both writes replace what is there, so a test can call it again
 * to change what is shared.
 */
import type {Database} from '#/db/database';
import {teamMemberObjects, teamState} from '#/db/schema/team';
import type {SharedObjectView} from '#/server/formats/team/crews';
import {memberObject} from '#/team/member/mirror/member-objects';

/**
 * Fills the last group to twelve digits: 2 gives an id that ends in 000000000002.
 */
const id = (last: number) => `0190aaaa-0000-7000-8000-${String(last).padStart(12, '0')}`;

export const SPACE = id(1);
export const CABLE = {id: id(2), name: 'Прокладка кабеля', unit: 'м', price: 5400};
export const SOCKET = {id: id(3), name: 'Розетка', unit: 'шт', price: null};
export const PIPE = {id: id(4), name: 'Гофра', unit: 'м'};

type Shared = Partial<Pick<SharedObjectView, 'works' | 'name'>> & {
  /** Tells one object from another; sharing the same again replaces it. */
  number?: number;
  /**
   * An explicit null is stored as null; the default brigade stands in just for a field left out.
   */
  brigade?: string | null;
};

/** Stores an owner's object as a member's pass does while the server allows no mirrors. */
export function shareObject(
  db: Database,
  {number = 1, name = 'Дом 1-й', brigade = 'Электрики', works = [CABLE, SOCKET]}: Shared = {},
) {
  const member = {member_account: 7};
  db.insert(teamState)
    .values({id: 1, ...member})
    .onConflictDoUpdate({target: teamState.id, set: member})
    .run();
  // Object 1 gets `id(101)`, which keeps it apart from the ids 1 to 4 taken above.
  const key = {account: 7, space: SPACE, object_id: id(100 + number)};
  const view = JSON.stringify({id: key.object_id, name, works, materials: [PIPE]});
  // Holds no key columns, so the same values serve the insert and the update.
  const row = {name, brigade, view, space_name: 'Петров', fetched_at: '2026-03-10T08:00:00.000Z'};
  const {account, space, object_id} = teamMemberObjects;
  db.insert(teamMemberObjects)
    .values({...key, ...row})
    .onConflictDoUpdate({target: [account, space, object_id], set: row})
    .run();
  return memberObject(db, SPACE, key.object_id)!;
}
