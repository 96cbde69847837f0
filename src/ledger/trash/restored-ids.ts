import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sha256Hex} from '#/domain/sha256';

// Several devices may hold one deleted record in their trash, and each could bring it back. Whatever
// comes of it has ids that begin alike on all of them, which is how they know the record for restored.

const HEAD_LENGTH = 'xxxxxxxx-xxxx-8'.length;

function headOf(recordId: string): string {
  const digest = sha256Hex(recordId);
  return `${digest.slice(0, 8)}-${digest.slice(8, 12)}-8`;
}

export function depsOfRestore(recordId: string, deps: ServiceDeps): ServiceDeps {
  const head = headOf(recordId);
  return {now: () => deps.now(), newId: () => head + deps.newId().slice(HEAD_LENGTH)};
}

/** What any device has brought back of the deleted record. */
export function restoredFrom(db: Database, table: string, recordId: string): string[] {
  return startingWith(db, table, headOf(recordId));
}

/** What other devices have brought back of the same record as this restored one came of. */
export function restoredBeside(db: Database, table: string, restoredId: string): string[] {
  if (!isRestoredId(restoredId)) return [];
  return startingWith(db, table, restoredId.slice(0, HEAD_LENGTH)).filter(id => id !== restoredId);
}

/** The deleted record that came back as this one, on the same object. */
export function originalsOf(db: Database, table: string, restoredId: string): string[] {
  if (!isRestoredId(restoredId)) return [];
  const from = sql.identifier(table);
  return db
    .values<[string]>(
      sql`SELECT old.id FROM ${from} r JOIN ${from} old ON old.object_id IS r.object_id
        WHERE r.id = ${restoredId} AND old.deleted_at IS NOT NULL`,
    )
    .flat()
    .filter(id => restoredId.startsWith(headOf(id)));
}

/** No other ids have this place in them. */
export const isRestoredId = (id: string) => id[HEAD_LENGTH - 1] === '8';

function startingWith(db: Database, table: string, head: string): string[] {
  return db
    .values<[string]>(
      sql`SELECT id FROM ${sql.identifier(table)} WHERE id > ${head} AND id < ${`${head}~`}`,
    )
    .flat();
}
