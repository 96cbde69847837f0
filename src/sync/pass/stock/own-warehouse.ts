import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import type {Quantity} from '#/domain';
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

/** What these records took from the warehouse or brought there, by material; `cards` keeps each one's first. */
function didInWarehouse(
  tx: Database,
  ids: readonly string[],
  cards = new Map<string, string>(),
): Map<string, Quantity> {
  const records = groupBy(recordsOf(tx, ids), ({id, material_id}) => {
    const card = cards.get(id) ?? material_id;
    cards.set(id, card);
    return card;
  });
  return new Map([...records].map(([id, moved]) => [id, addUp(moved).get(null)?.own ?? 0]));
}

/** The warehouse goes from what the one did to it to what the other did. */
function changeWarehouse(
  tx: Database,
  before: ReadonlyMap<string, Quantity>,
  after: ReadonlyMap<string, Quantity>,
  deps: ServiceDeps,
): void {
  const materials = [...new Set([...before.keys(), ...after.keys()])];
  for (const id of materials) {
    const own = roundQty((after.get(id) ?? 0) - (before.get(id) ?? 0));
    addToPlace(tx, id, null, {own}, deps);
  }
  recountStock(tx, materials);
}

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
  // What lies on a card that was merged elsewhere follows it there by itself, at the price that it has.
  const cards = new Map<string, string>();
  const taken = () => {
    const live = tx.values<[string]>(sql`
      SELECT id FROM ${sql.identifier(table)} WHERE deleted_at IS NULL
        AND ${isOneOf(sql`${sql.identifier(link)}`, ids)}`);
    return didInWarehouse(tx, live.flat(), cards);
  };
  const before = taken();
  change();
  changeWarehouse(tx, before, taken(), deps);
}

/**
 * This device has corrected or deleted the record, and the other one's act stands: its own never was. Of
 * what it had made of the record, `made` went before this device heard why.
 */
export function takeBackInWarehouse(
  tx: Database,
  entity: Entity,
  {id, made}: {id: string; made: readonly string[]},
  deps: ServiceDeps,
): void {
  const mover = MOVERS[entity];
  // Restored books have followed every record by itself.
  if (!mover || readTeamState(tx).restored) return;
  const [table, link] = mover;
  // Together with the whole: what had left it earlier was no part of it any more.
  const did = (ids: readonly string[]) =>
    didInWarehouse(
      tx,
      tx
        .values<[string]>(
          sql`SELECT part.id FROM ${sql.identifier(table)} part
          JOIN ${sql.identifier(entity)} whole ON whole.id = part.${sql.identifier(link)}
          WHERE ${isOneOf(sql`whole.id`, ids)} AND part.deleted_at IS whole.deleted_at`,
        )
        .flat(),
    );
  changeWarehouse(tx, did(made), did([id]), deps);
}
