import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {revertOutputUses} from '#/ledger/output/output-tools';
import type {Version} from '#/ledger/trash/versions';
import type {Entity} from '#/server/formats/team-records';
import type {TouchedPlaces} from '#/sync/pass/stock/object-stock';
import {followInWarehouse} from '#/sync/pass/stock/own-warehouse';
import {noteReceived} from '#/sync/pass/stock/received-prices';
import {handOnPhotos, isPhotos} from './kept-photos';
import {heirOnObject} from './kept-tools';

// What goes when one version of a record gives way to another.

interface Parts {
  /** The column in which they name the whole. */
  link: string;
  tables: readonly Entity[];
}

/** All that a purchase or an output says beside its own row, and that goes together with it. */
export const PARTS: Partial<Record<Entity, Parts>> = {
  purchases: {link: 'purchase_id', tables: ['purchase_items', 'purchase_photos', 'cash_ops']},
  outputs: {link: 'output_id', tables: ['output_items', 'output_photos', 'writeoffs']},
};

interface LostVersions {
  entity: Entity;
  ids: readonly string[];
  /** The moment at which they go. */
  at: string;
}

/** With all that they did to stock and prices; the places are still to be summed. Capture must be on. */
export function retireVersions(
  tx: Database,
  {entity, ids, at}: LostVersions,
  deps: ServiceDeps,
  places?: TouchedPlaces,
): void {
  followInWarehouse(tx, entity, ids, deps, () => {
    for (const id of ids) retire(tx, entity, id, {...deps, now: () => at});
  });
  places?.note(tx, entity, ids);
  noteReceived(tx, entity, ids, deps);
}

function retire(tx: Database, entity: Entity, id: string, deps: ServiceDeps): void {
  const at = deps.now();
  const end = (table: Entity, link: string) =>
    tx.run(sql`
      UPDATE ${sql.identifier(table)} SET deleted_at = ${at}, updated_at = ${at}
      WHERE ${sql.identifier(link)} = ${id} AND deleted_at IS NULL`);
  const parts = PARTS[entity];
  parts?.tables.forEach(table => end(table, parts.link));
  end(entity, 'id');
  // Those of a version that gives way to another on its object are handed on at the end of the pull.
  if (entity === 'outputs' && !heirOnObject(tx, id)) revertOutputUses(tx, id, deps);
}

/** No correction is to bring them back. */
export function restoreAskedQty(tx: Database, moves: readonly Version[]): void {
  const ids = moves.map(({id}) => id);
  tx.run(sql`
    UPDATE stock_moves SET qty = asked_qty, asked_qty = NULL
    WHERE deleted_at IS NOT NULL AND asked_qty IS NOT NULL AND ${isOneOf(sql`id`, ids)}`);
}

/**
 * A large pull takes many steps, and what it has brought may be deleted before the rest of it comes: the
 * rest goes, too. Capture must be on.
 */
export function followParent(tx: Database, entity: Entity, ids: readonly string[]): void {
  if (isPhotos(entity)) handOnPhotos(tx);
  for (const [whole, {link, tables}] of Object.entries(PARTS)) {
    if (!tables.includes(entity)) continue;
    tx.run(sql`
      UPDATE ${sql.identifier(entity)} SET deleted_at = whole.deleted_at, updated_at = whole.deleted_at
      FROM ${sql.identifier(whole)} whole
      WHERE ${isOneOf(sql`${sql.identifier(entity)}.id`, ids)}
        AND ${sql.identifier(entity)}.deleted_at IS NULL
        AND whole.id = ${sql.identifier(link)} AND whole.deleted_at IS NOT NULL`);
  }
}
