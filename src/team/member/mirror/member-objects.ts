/*
 * Keeps the owners' objects as the server last listed them, apart from the ledger's mirrored
 * copies. Storing replaces an account's rows with the new answer and carries over those that the
 * answer may have missed. Reading is limited to the present account and parses the stored view
 * again.
 */
import type {SQL} from 'drizzle-orm';
import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamMemberObjects} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import {inRussian} from '#/domain';
import {memberAccount} from '#/ledger/crews/joined-crews';
import {SharedObjectView} from '#/server/formats/team/crews';
import type {MayBeOffered, OfferedObject} from './materialize';

/** An owner's object as the server last listed it; `object_id` is the owner's id. */
export interface MemberObject extends Omit<typeof teamMemberObjects.$inferSelect, 'view'> {
  /**
   * Null also when the stored text no longer fits the format, so a reader must expect an object
   * without its view.
   */
  view: SharedObjectView | null;
}

export function memberObjects(db: Database): MemberObject[] {
  return readObjects(db).sort((a, b) => inRussian(a.name, b.name));
}

export function memberObject(db: Database, space: string, objectId: string): MemberObject | null {
  const which = and(eq(teamMemberObjects.space, space), eq(teamMemberObjects.object_id, objectId));
  return readObjects(db, which)[0] ?? null;
}

function readObjects(db: Database, which?: SQL): MemberObject[] {
  const account = memberAccount(db);
  // Without an account there is no list, even if rows of an earlier one are still stored.
  if (account === null) return [];
  return db
    .select()
    .from(teamMemberObjects)
    .where(and(eq(teamMemberObjects.account, account), which))
    .all()
    .map(row => ({...row, view: SharedObjectView.safeParse(storedJson(row.view)).data ?? null}));
}

/** Replaces the list, but for what could not be read now. */
export function storeMemberObjects(
  tx: Database,
  account: number,
  entries: readonly OfferedObject[],
  fetched_at: string,
  mayBeOffered: MayBeOffered,
): void {
  const ofAccount = eq(teamMemberObjects.account, account);
  // Read before the delete, or there would be nothing left to carry over.
  const stored = tx.select().from(teamMemberObjects).where(ofAccount).all();
  // Until the inserts are done the account has no rows, so the caller's transaction has to cover
  // both.
  tx.delete(teamMemberObjects).where(ofAccount).run();
  const listed = entries.map(({space, space_name, brigade, object_id, name, address, view}) => ({
    ...{account, space, space_name, brigade, object_id, name, address, fetched_at},
    view: JSON.stringify(view),
  }));
  const kept = stored.filter(({space, object_id}) => mayBeOffered(space, object_id));
  // New entries go first: where a carried-over row clashes with one, the insert is ignored and the
  // fresh one stands.
  for (const row of [...listed, ...kept]) {
    tx.insert(teamMemberObjects).values(row).onConflictDoNothing().run();
  }
}
