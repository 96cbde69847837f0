import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {groupBy, roundQty} from '#/domain';
import {recordsOf} from '#/ledger/past/history';
import {addUp} from '#/ledger/past/replay';
import {addToPlace} from '#/ledger/stock/places';
import type {Entity} from '#/server/formats/team-records';
import {recountStock} from '#/sync/pass/pull/remote-rows';

/** The records that move stock, by the one that they go with. */
const MOVERS: Partial<Record<Entity, [table: string, link: string]>> = {
  purchases: ['purchases', 'id'],
  outputs: ['writeoffs', 'output_id'],
  writeoffs: ['writeoffs', 'id'],
  stock_moves: ['stock_moves', 'id'],
};

/**
 * The warehouse is each device's own, and no other tells of it. Where this one gives up what it has
 * made of these records, it also undoes what that did to its warehouse.
 */
export function undoneInWarehouse(
  tx: Database,
  entity: Entity,
  ids: readonly string[],
  deps: ServiceDeps,
  giveUp: () => void,
): void {
  const mover = MOVERS[entity];
  if (!mover || ids.length === 0) return giveUp();
  const [table, link] = mover;
  const taken = () => {
    const live = tx.values<[string]>(sql`
      SELECT id FROM ${sql.identifier(table)} WHERE deleted_at IS NULL
        AND ${isOneOf(sql`${sql.identifier(link)}`, ids)}`);
    const records = groupBy(recordsOf(tx, live.flat()), record => record.material_id);
    return new Map([...records].map(([id, moved]) => [id, addUp(moved).get(null)?.own ?? 0]));
  };
  const before = taken();
  giveUp();
  const after = taken();
  const materials = [...new Set([...before.keys(), ...after.keys()])];
  for (const id of materials) {
    const own = roundQty((after.get(id) ?? 0) - (before.get(id) ?? 0));
    addToPlace(tx, id, null, {own}, deps);
  }
  recountStock(tx, materials);
}
