import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';

/** What the deletion of a row has added to one material on one object. */
interface Undoing extends PlaceQty {
  object_id: string | null;
  material_id: string;
  deleted_at: string;
  /** Own material of a deleted purchase: the object gives no more of it than it has. */
  taken: number;
}

const UNDOINGS: Partial<Record<Entity, string>> = {
  // An edit deletes the old version too, but not into the trash, and takes all of it back on the spot.
  purchase_items: `
    SELECT object_id, material_id, deleted_at, -qty * is_customer AS customer,
      -qty * NOT (is_customer OR is_trashed) AS own, qty * (is_trashed AND NOT is_customer) AS taken
    FROM (SELECT gone.*, object_id, is_customer_supplied AS is_customer,
        purchase_id IN (SELECT record_id FROM trash) AS is_trashed
      FROM gone JOIN purchases ON purchases.id = purchase_id)`,
  writeoffs: `
    SELECT object_id, material_id, deleted_at, customer_qty AS customer, object_own_qty AS own,
      0 AS taken
    FROM gone`,
  stock_moves: `
    SELECT from_object_id AS object_id, material_id, deleted_at, 0 AS customer, qty AS own, 0 AS taken
    FROM gone
    UNION ALL SELECT to_object_id, material_id, deleted_at, 0, -qty, 0 FROM gone`,
};

export const movesStock = (entity: Entity) => entity in UNDOINGS;

const placeKey = ({object_id, material_id}: Record<'object_id' | 'material_id', unknown>) =>
  JSON.stringify([object_id, material_id]);

/** Rows that a restored phone has deleted, and the server too: each side has moved the stock for them. */
export class UndoneTwice {
  private readonly byPlace = new Map<string, Undoing[]>();

  /** `ids` are rows that the server has deleted. */
  note(db: Database, entity: Entity, ids: readonly string[]): void {
    const query = UNDOINGS[entity];
    if (!query || ids.length === 0) return;
    const undoings = db.all<Undoing>(sql`
      WITH gone AS (SELECT * FROM ${sql.identifier(entity)}
        WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND deleted_at IS NOT NULL)
      ${sql.raw(query)}`);
    for (const undoing of undoings) {
      const key = placeKey(undoing);
      this.byPlace.set(key, [...(this.byPlace.get(key) ?? []), undoing]);
    }
  }

  /** What the stock row held at `heldAt`, after those deletions that came later. */
  after({data: {object_id, material_id}}: RemoteRecord, held: PlaceQty, heldAt: string): PlaceQty {
    const later = (this.byPlace.get(placeKey({object_id, material_id})) ?? []).filter(
      ({deleted_at}) => Date.parse(deleted_at) > Date.parse(heldAt),
    );
    const total = (part: keyof PlaceQty | 'taken') =>
      later.reduce((sum, one) => sum + one[part], 0);
    const own = held.own + total('own');
    return {
      own: roundQty(own - Math.min(total('taken'), Math.max(0, own))),
      customer: roundQty(held.customer + total('customer')),
    };
  }
}
