import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {TrashKind} from './trash';

interface Versioned {
  table: string;
  /**
   * What tells the new version `r` of an `old` row: it was made at the very moment at which that one
   * went. A purchase and an output take over the time of making, but their lines don't.
   */
  madeInstead: string;
}

/** The records of which an edit makes new ones. */
const VERSIONED: Partial<Record<TrashKind, Versioned>> = {
  purchase: {
    table: 'purchases',
    madeInstead: `r.created_at = old.created_at AND r.id IN (
      SELECT purchase_id FROM purchase_items WHERE created_at = old.gone_at)`,
  },
  output: {
    table: 'outputs',
    madeInstead: 'r.id IN (SELECT output_id FROM output_items WHERE created_at = old.gone_at)',
  },
  writeoff: {
    table: 'writeoffs',
    madeInstead: 'r.created_at = old.gone_at AND r.output_id IS NULL',
  },
  cash: {
    table: 'cash_ops',
    madeInstead: 'r.created_at = old.gone_at AND r.purchase_id IS NULL',
  },
  move: {table: 'stock_moves', madeInstead: 'r.created_at = old.gone_at'},
  use: {
    table: 'material_uses',
    madeInstead: 'r.created_at = old.gone_at AND r.output_id IS NULL',
  },
};

/** For a change that reaches deleted rows, too: their time tells other devices which version came of them. */
export function timeOfTouch(
  {deleted_at, updated_at}: Record<'deleted_at' | 'updated_at', SQLiteColumn>,
  now: string,
): SQL {
  return sql`CASE WHEN ${deleted_at} IS NULL THEN ${now} ELSE ${updated_at} END`;
}

export interface Version {
  id: string;
  deleted_at: string | null;
}

/** What edits have made of a record since it went, one of the other; none after a deletion. */
export function versionsSince(
  db: Database,
  kind: TrashKind,
  {created_at, gone_at}: {created_at: string; gone_at: string},
): Version[] {
  const versioned = VERSIONED[kind];
  if (!versioned) return [];
  return db.all<Version>(sql`
    WITH RECURSIVE old (id, created_at, gone_at) AS (
      SELECT NULL, ${created_at}, ${gone_at}
      UNION
      SELECT r.id, r.created_at, r.deleted_at FROM old JOIN ${sql.identifier(versioned.table)} r
      ON ${sql.raw(versioned.madeInstead)})
    SELECT id, gone_at AS deleted_at FROM old WHERE id IS NOT NULL`);
}

interface Trashed {
  kind: TrashKind;
  recordId: string;
  trashedAt: string;
}

/** Two devices have deleted or corrected the record, and a version that came of it stands. */
export function hasLaterVersion(db: Database, {kind, recordId, trashedAt}: Trashed): boolean {
  const versioned = VERSIONED[kind];
  if (!versioned) return false;
  // A record that only this device has deleted went when it came into the trash.
  const gone = db.all<{created_at: string; gone_at: string}>(sql`
    SELECT created_at, deleted_at AS gone_at FROM ${sql.identifier(versioned.table)}
    WHERE id = ${recordId} AND deleted_at <> ${trashedAt}`);
  return gone.some(record => versionsSince(db, kind, record).some(({deleted_at}) => !deleted_at));
}
