import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
import {getSetting, setSetting} from '#/db/settings';
import type {Pause} from '#/domain/waiting/pause';
import {neededFor} from '#/ledger/crews/carried-material';
import {makeGood} from '#/ledger/past/corrections';
import {sumStock} from '#/ledger/past/figures';
import type {Entity} from '#/server/formats/team-records';
import {readTeamState} from '#/sync/capture/state';
import {recountStock} from '#/sync/pass/pull/remote-rows';

// What lies on an object is the sum of what its records did there. All devices get the same sum from the
// same records, so whatever a pull has touched is summed anew here, and goes out only where it differs.

export const MOVES_STOCK: readonly Entity[] = ['purchase_items', 'writeoffs', 'stock_moves'];

/** The objects and materials that rows name, by the id of the record that is asked about. */
const PLACES: Partial<Record<Entity, string>> = {
  purchases: `SELECT p.id, p.object_id, i.material_id
    FROM purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id`,
  purchase_items: `SELECT i.id, p.object_id, i.material_id
    FROM purchase_items i JOIN purchases p ON p.id = i.purchase_id`,
  outputs: 'SELECT output_id AS id, object_id, material_id FROM writeoffs',
  writeoffs: 'SELECT id, object_id, material_id FROM writeoffs',
  stock_moves: `SELECT id, from_object_id AS object_id, material_id FROM stock_moves
    UNION ALL SELECT id, to_object_id, material_id FROM stock_moves`,
  material_stock: 'SELECT id, object_id, material_id FROM material_stock',
};

function placesWhere(tx: Database, entity: Entity, condition: SQL): [string, string][] {
  const places = PLACES[entity];
  if (!places) return [];
  return tx.values(sql`
    SELECT DISTINCT object_id, material_id FROM (${sql.raw(places)})
    WHERE ${condition} AND object_id IS NOT NULL`);
}

function sumAt(tx: Database, object: string, materials: readonly string[], deps: ServiceDeps) {
  sumStock(tx, object, materials, deps);
  recountStock(tx, materials);
  // Restored books don't know yet what is theirs.
  if (readTeamState(tx).restored) return;
  for (const id of usedWithout(tx, object, materials)) makeGood(tx, id, deps);
}

/** Those that lie on the object, and that this device's warehouse owes for what was used there. */
function usedWithout(tx: Database, object: string, materials: readonly string[]): string[] {
  return tx
    .values<[string]>(
      sql`SELECT here.material_id FROM material_stock here
      JOIN material_stock owing ON owing.material_id = here.material_id AND owing.object_id IS NULL
      WHERE here.object_id = ${object} AND ${isOneOf(sql`here.material_id`, materials)}
        AND here.deleted_at IS NULL AND (here.own_qty > 0 OR here.customer_qty > 0)
        AND owing.deleted_at IS NULL AND owing.own_qty < 0 AND EXISTS (
          SELECT 1 FROM writeoffs w
          WHERE w.material_id = here.material_id AND w.object_id = ${object} AND NOT w.elsewhere
            AND w.deleted_at IS NULL AND w.qty > w.customer_qty + w.object_own_qty)`,
    )
    .flat();
}

/** Those of which a move still stands whose work another device has deleted, or for which it has made one, too. */
function carriedInVain(tx: Database, materials: readonly string[]): string[] {
  const moves = tx.values<[string, string]>(sql`
    SELECT id, material_id FROM stock_moves
    WHERE ${isOneOf(sql`material_id`, materials)} AND deleted_at IS NULL`);
  const needed = neededFor(
    tx,
    moves.map(([id]) => id),
  );
  return [
    ...new Set(moves.flatMap(([id, material]) => (needed.get(id)?.qty === 0 ? material : []))),
  ];
}

/** The places that a pull touches, by what its records are before and after. */
export class TouchedPlaces {
  private readonly materials = new Map<string, Set<string>>();

  note(tx: Database, entity: Entity, ids: readonly string[]): void {
    for (const [object, material] of placesWhere(tx, entity, isOneOf(sql`id`, ids))) {
      this.materials.set(object, (this.materials.get(object) ?? new Set()).add(material));
    }
  }

  /** Capture must be on: what differs goes to the server. */
  sum(tx: Database, deps: ServiceDeps): void {
    for (const [object, materials] of this.materials) sumAt(tx, object, [...materials], deps);
    if (readTeamState(tx).restored) return;
    const touched = [...this.materials.values()].flatMap(materials => [...materials]);
    for (const id of carriedInVain(tx, touched)) makeGood(tx, id, deps);
  }
}

const UNSUMMED = 'team_unsummed';

const MATERIALS_AT_ONCE = 20;

/**
 * For a pull of many transactions, in the first of them: if the app is ended meanwhile, no later pull
 * brings these records again.
 */
export function noteUnsummed(tx: Database, deps: ServiceDeps): void {
  if (!getSetting(tx, UNSUMMED)) setSetting(tx, UNSUMMED, '1', deps);
}

export async function sumUnsummed(db: Database, deps: ServiceDeps, pause: Pause): Promise<void> {
  if (!getSetting(db, UNSUMMED)) return;
  // What lies on another owner's object no record tells: he has handed it over.
  const objects = sql`
    SELECT id FROM objects WHERE id NOT IN (SELECT object_id FROM brigade_links)`;
  for (const [id] of db.values<[string]>(objects)) {
    const isThere = sql`object_id = ${id}`;
    const places = [...MOVES_STOCK, 'material_stock' as const].flatMap(entity =>
      placesWhere(db, entity, isThere),
    );
    const materials = [...new Set(places.map(([, material]) => material))];
    for (let from = 0; from < materials.length; from += MATERIALS_AT_ONCE) {
      const some = materials.slice(from, from + MATERIALS_AT_ONCE);
      immediately(db, tx => sumAt(tx, id, some, deps));
      await pause();
    }
  }
  setSetting(db, UNSUMMED, '', deps);
}
