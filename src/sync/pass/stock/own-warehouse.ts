import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {groupBy, roundQty} from '#/domain';
import {addUp} from '#/ledger/past/books';
import {recordsOf} from '#/ledger/past/history';
import {addToPlace} from '#/ledger/stock/places';
import type {Entity} from '#/server/formats/team-records';
import {readTeamState} from '#/sync/capture/state';
import {recountStock} from '#/sync/pass/pull/remote-rows';

/** The records that move stock, by the one that they go with. */
const MOVERS: Partial<Record<Entity, [table: string, link: string]>> = {
  purchases: ['purchases', 'id'],
  outputs: ['writeoffs', 'output_id'],
  writeoffs: ['writeoffs', 'id'],
  stock_moves: ['stock_moves', 'id'],
};

/** A change of records that is under way. */
interface RecordChange {
  entity: Entity;
  /** Those that this device gives up or takes back: what they did to its warehouse goes with them. */
  own: readonly string[];
  /** Those that another device has brought, from a warehouse of its own. */
  others: readonly string[];
}

/**
 * The warehouse is each device's own, and no other tells of it. But restored books lack what their own
 * phone has done since the copy was made: till they have heard it, whatever comes is theirs.
 */
export function followInWarehouse(
  tx: Database,
  {entity, own, others}: RecordChange,
  deps: ServiceDeps,
  change: () => void,
): void {
  const ids = readTeamState(tx).restored ? [...own, ...others] : own;
  const mover = MOVERS[entity];
  if (!mover || ids.length === 0) return change();
  const [table, link] = mover;
  const taken = () => {
    const live = tx.values<[string]>(sql`
      SELECT id FROM ${sql.identifier(table)} WHERE deleted_at IS NULL
        AND ${isOneOf(sql`${sql.identifier(link)}`, ids)}`);
    const records = groupBy(recordsOf(tx, live.flat()), record => record.material_id);
    return new Map([...records].map(([id, moved]) => [id, addUp(moved).get(null)?.own ?? 0]));
  };
  const before = taken();
  change();
  const after = taken();
  const materials = [...new Set([...before.keys(), ...after.keys()])];
  for (const id of materials) {
    const own = roundQty((after.get(id) ?? 0) - (before.get(id) ?? 0));
    addToPlace(tx, id, null, {own}, deps);
  }
  recountStock(tx, materials);
}
