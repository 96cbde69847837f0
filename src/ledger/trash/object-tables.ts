import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';

/** What is entered on an object, and can be moved to another. */
export const ENTERED: readonly string[] = [
  'outputs',
  'purchases',
  'writeoffs',
  'cash_ops',
  'stock_moves',
  'material_uses',
];

/** The same and the bills that the customer has: they keep an object from being deleted, here and elsewhere. */
export const KEEPING: readonly string[] = [...ENTERED, 'reports'];

type Card = 'work_types' | 'materials' | 'objects';
type Links = readonly [table: string, link: string][];

/** What is deleted together with a card, and the column that names it. */
export const DELETED_WITH: Record<Card, Links> = {
  work_types: [
    ['consumption_norms', 'work_type_id'],
    ['object_works', 'work_type_id'],
  ],
  materials: [['consumption_norms', 'material_id']],
  objects: [
    ['object_works', 'object_id'],
    ['reports', 'object_id'],
  ],
};

/** Whether anything that keeps the object stands on it, or was changed since. */
export function hasRecords(db: Database, objectId: string, since?: string): boolean {
  const time = since === undefined ? sql`` : sql`AND julianday(updated_at) > julianday(${since})`;
  const keeping = KEEPING.map(table => {
    const isHere =
      table === 'stock_moves'
        ? sql`(from_object_id = ${objectId} OR to_object_id = ${objectId})`
        : sql`object_id = ${objectId}`;
    const isSent = table === 'reports' ? sql`AND sent_at IS NOT NULL` : sql``;
    return sql`SELECT 1 FROM ${sql.identifier(table)}
      WHERE ${isHere} AND deleted_at IS NULL ${isSent} ${time}`;
  });
  return db.values(sql`${sql.join(keeping, sql` UNION ALL `)} LIMIT 1`).length > 0;
}

/** With the very time of the card itself. */
export function deleteWith(tx: Database, card: Card, id: string, now: string): void {
  for (const [table, link] of DELETED_WITH[card]) {
    tx.run(sql`
      UPDATE ${sql.identifier(table)} SET deleted_at = ${now}, updated_at = ${now}
      WHERE ${sql.identifier(link)} = ${id} AND deleted_at IS NULL`);
  }
}

export const deletedWith = (card: string): Links =>
  (DELETED_WITH as Partial<Record<string, Links>>)[card] ?? [];
