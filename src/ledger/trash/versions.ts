import type {SQL} from 'drizzle-orm';
import {eq, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {trash} from '#/db/schema/records';
import {isRestoredId, originalsOf, restoredBeside, restoredFrom} from './restored-ids';
import type {TrashKind} from './trash';

interface Versioned {
  table: string;
  /** The records, each with the moments `at` which versions of it were made. */
  made: string;
}

/**
 * The records of which an edit makes new ones, at the very moment at which the old ones go. A purchase and
 * an output take over the time of making, but their lines don't.
 */
const VERSIONED: Partial<Record<TrashKind, Versioned>> = {
  purchase: {
    table: 'purchases',
    // A new one is as old as its lines. Two devices may have booked a crew's at their own times.
    made: `SELECT purchase_id AS id, line.created_at AS at FROM purchase_items line
      JOIN purchases whole ON whole.id = purchase_id AND whole.created_at <> line.created_at`,
  },
  output: {
    table: 'outputs',
    made: 'SELECT output_id AS id, created_at AS at FROM output_items',
  },
  writeoff: {
    table: 'writeoffs',
    made: 'SELECT id, created_at AS at FROM writeoffs WHERE output_id IS NULL',
  },
  cash: {
    table: 'cash_ops',
    made: 'SELECT id, created_at AS at FROM cash_ops WHERE purchase_id IS NULL',
  },
  move: {table: 'stock_moves', made: 'SELECT id, created_at AS at FROM stock_moves'},
  use: {
    table: 'material_uses',
    made: 'SELECT id, created_at AS at FROM material_uses WHERE output_id IS NULL',
  },
};

/** For a change that reaches deleted rows, too: their time tells other devices which version came of them. */
export function timeOfTouch(
  {deleted_at, updated_at}: Record<'deleted_at' | 'updated_at', SQLiteColumn>,
  now: string,
): SQL {
  return sql`CASE WHEN ${deleted_at} IS NULL THEN ${now} ELSE ${updated_at} END`;
}

const madeAt = ({made}: Versioned, moment: SQL) =>
  sql`SELECT id FROM (${sql.raw(made)}) WHERE at = ${moment}`;

export interface Version {
  id: string;
  deleted_at: string | null;
}

/** What edits have made of a record that went at this moment, one of the other; none after a deletion. */
export function versionsSince(db: Database, kind: TrashKind, goneAt: string): Version[] {
  const versioned = VERSIONED[kind];
  if (!versioned) return [];
  return db.all<Version>(sql`
    WITH RECURSIVE old (id, gone_at) AS (
      SELECT NULL, ${goneAt}
      UNION
      SELECT r.id, r.deleted_at FROM old JOIN ${sql.raw(versioned.table)} r
      ON r.id IN (${madeAt(versioned, sql`old.gone_at`)}))
    SELECT id, gone_at AS deleted_at FROM old WHERE id IS NOT NULL`);
}

interface Trashed {
  kind: TrashKind;
  recordId: string;
  trashedAt: string;
}

/** What the edits of other devices have made of a record that lies in this one's trash. */
export function versionsElsewhere(db: Database, {kind, recordId, trashedAt}: Trashed): string[] {
  const versioned = VERSIONED[kind];
  if (!versioned) return [];
  // A record that only this device has deleted went when it came into the trash.
  const gone = db.values<[string]>(sql`
    SELECT deleted_at FROM ${sql.identifier(versioned.table)}
    WHERE id = ${recordId} AND deleted_at <> ${trashedAt}`);
  return gone.flatMap(([at]) => versionsSince(db, kind, at).map(({id}) => id));
}

/**
 * Two devices have deleted or corrected the record, and what came of the other one's act is in the
 * books, or came back into them.
 */
export function hasOtherVersion(db: Database, trashed: Trashed): boolean {
  const {kind, recordId} = trashed;
  const versioned = VERSIONED[kind];
  if (!versioned) return false;
  const table = sql.identifier(versioned.table);
  if (standing(db, kind, versionsElsewhere(db, trashed)).length > 0) return true;

  const broughtBack = db.values<[string, string]>(sql`
    SELECT r.deleted_at, t.restored_id
    FROM trash t JOIN ${table} r ON r.id = t.record_id AND r.deleted_at <> t.created_at
    WHERE t.kind = ${kind} AND t.restored_id IS NOT NULL`);
  return broughtBack.some(
    ([goneAt, restored]) =>
      versionsSince(db, kind, goneAt).some(({id}) => id === recordId) &&
      standing(db, kind, [restored]).length > 0,
  );
}

/** Another device had it in its trash, too, and what it brought back is in the books. */
export function isBackFromElsewhere(db: Database, kind: TrashKind, recordId: string): boolean {
  const table = VERSIONED[kind]?.table;
  if (!table) return false;
  const versions = descendants(db, kind, [recordId]);
  const restored = versions.flatMap(({id}) => (id !== recordId && isRestoredId(id) ? id : []));
  // The other one may have corrected it before that went, too. What was deleted here at one moment has a line each.
  const rivals = rivalsOf(db, kind, versions).filter(
    id => !hasAny(db, trash, eq(trash.record_id, id)),
  );
  const ids = [...restored, ...rivals.flatMap(id => restoredFrom(db, table, id))];
  return standing(db, kind, ids).length > 0;
}

export const live = (versions: readonly Version[]): string[] =>
  versions.flatMap(({id, deleted_at}) => (deleted_at ? [] : id));

/** Those of the records that are in the books, as they were or as edits and restores have made them since. */
export function standing(db: Database, kind: TrashKind, ids: readonly string[]): string[] {
  return live(descendants(db, kind, ids));
}

/** What stands in the record's place. After a split that is no one record, so the id stays. */
export function recordNow(db: Database, kind: TrashKind, id: string): string {
  const [now = id, ...others] = standing(db, kind, [id]);
  return others.length === 0 ? now : id;
}

/**
 * The records and all that edits and restores have made of them, on whichever device. What was booked at
 * such a moment for another reason passes for a version, too: `isOther` tells it apart.
 */
export function descendants(
  db: Database,
  kind: TrashKind,
  ids: readonly string[],
  isOther: (id: string) => boolean = () => false,
): Version[] {
  const versioned = VERSIONED[kind]!;
  const {table: name} = versioned;
  const table = sql.identifier(name);
  const found: Version[] = [];
  const heirs = new Set(ids);
  // Those that are added on the way have their turn, too.
  for (const id of heirs) {
    const [row] = db.all<{deleted_at: string | null}>(
      sql`SELECT deleted_at FROM ${table} WHERE id = ${id}`,
    );
    if (!row || (!ids.includes(id) && isOther(id))) continue;
    const {deleted_at} = row;
    found.push({id, deleted_at});
    if (deleted_at === null) continue;
    // Step by step: what came of a record that `isOther` is no version of these either.
    const versions = db.values<[string]>(madeAt(versioned, sql`${deleted_at}`));
    const restored = db.values<[string]>(
      sql`SELECT restored_id FROM trash WHERE record_id = ${id} AND restored_id IS NOT NULL`,
    );
    for (const heir of [
      ...versions.flat(),
      ...restored.flat(),
      ...restoredFrom(db, name, id),
      // Of two that devices have brought back, one gives way to the other.
      ...restoredBeside(db, name, id),
    ]) {
      heirs.add(heir);
    }
  }
  return found;
}

/**
 * What other devices had made of the same records, until it gave way to these versions: it went when the last
 * of them changed or was deleted.
 */
export function rivalsOf(db: Database, kind: TrashKind, versions: readonly Version[]): string[] {
  const ids = versions.map(({id}) => id);
  const moments = versions.flatMap(({deleted_at}) => deleted_at ?? []);
  return db
    .values<[string]>(
      sql`SELECT id FROM ${sql.identifier(VERSIONED[kind]!.table)}
        WHERE ${isOneOf(sql`deleted_at`, moments)} AND NOT ${isOneOf(sql`id`, ids)}`,
    )
    .flat();
}

/** Of which records edits and restores have made these, on whichever device, by their ids. */
export function ancestors(
  db: Database,
  kind: TrashKind,
  ids: readonly string[],
): Map<string, ReadonlySet<string>> {
  const found = new Map(ids.map(id => [id, new Set<string>()]));
  let lines = ids.map(id => ({id, at: id}));
  while (lines.length > 0) {
    const parents = parentsOf(
      db,
      kind,
      lines.map(({at}) => at),
    );
    lines = lines.flatMap(({id, at}) => {
      const known = found.get(id)!;
      const earlier = [...parents.get(at)!].filter(parent => parent !== id && !known.has(parent));
      for (const parent of earlier) known.add(parent);
      return earlier.map(parent => ({id, at: parent}));
    });
  }
  return found;
}

/** When each of the records was first entered, whatever edits and restores have made of it since. */
export function firstEntered(
  db: Database,
  kind: TrashKind,
  ids: readonly string[],
): Map<string, string> {
  const versions = ancestors(db, kind, ids);
  const all = Array.from(versions, ([id, earlier]) => [id, ...earlier]);
  const made = new Map(
    db.values<[string, string]>(
      sql`SELECT id, created_at FROM ${sql.identifier(VERSIONED[kind]!.table)}
        WHERE ${isOneOf(sql`id`, all.flat())}`,
    ),
  );
  return new Map(all.map(line => [line[0]!, line.map(id => made.get(id)!).sort()[0]!]));
}

/** Each once, though several of its moments may tell it: or a long story would double with every edit. */
function parentsOf(
  db: Database,
  kind: TrashKind,
  ids: readonly string[],
): Map<string, ReadonlySet<string>> {
  const {table, made} = VERSIONED[kind]!;
  const edited = db.values<[string, string]>(sql`
    WITH made AS MATERIALIZED (
      SELECT r.id, r.at FROM json_each(${JSON.stringify(ids)})
      CROSS JOIN (${sql.raw(made)}) r ON r.id = value)
    SELECT r.id, old.id FROM ${sql.raw(table)} old CROSS JOIN made ON made.at = old.deleted_at
    JOIN ${sql.raw(table)} r ON r.id = made.id`);
  const parents = new Map(ids.map(id => [id, new Set(originalsOf(db, table, id))]));
  for (const [id, parent] of edited) parents.get(id)!.add(parent);
  return parents;
}

/**
 * The server hears only of what belongs to an object. Once a correction has given a record one, its earlier
 * versions go along: a restored copy that still has one of them must hear that it stands no more.
 */
export function takeVersionsAlong(tx: Database, kind: TrashKind, id: string): void {
  const table = sql.identifier(VERSIONED[kind]!.table);
  const objectsOf = (ids: readonly string[]) =>
    tx
      .values<[string | null]>(sql`SELECT object_id FROM ${table} WHERE ${isOneOf(sql`id`, ids)}`)
      .flat();
  function objectGiven(version: string): string | null {
    if (objectsOf([version])[0] !== null) return null;
    const objects = objectsOf(standing(tx, kind, [version]));
    // Of a purchase that was split the server would lack what stays in the warehouse.
    return objects.includes(null) ? null : (objects[0] ?? null);
  }
  if (!objectGiven(id)) return;
  for (const version of [id, ...ancestors(tx, kind, [id]).get(id)!]) {
    const object = objectGiven(version);
    if (!object) continue;
    tx.run(sql`UPDATE ${table} SET object_id = ${object} WHERE id = ${version}`);
    if (kind !== 'purchase') continue;
    tx.run(sql`UPDATE cash_ops SET object_id = ${object} WHERE purchase_id = ${version}`);
  }
}
