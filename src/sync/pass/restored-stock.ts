import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {settings} from '#/db/schema/records';
import {getSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {RemoteRecord} from '#/server/formats/team-records';
import type {Twin} from './twins';
import type {UndoneTwice} from './undone-twice';

// Stock is a counter: where the server and a restored phone have both moved a row of the copy,
// neither figure is right. What the copy held is kept until the first pull, to tell them apart.

const KEY = 'team_restored_stock';

type Held = [own: number, customer: number, updatedAt: string];

/** For the transaction that replaces the books. */
export const NOTE_RESTORED_STOCK = `
  INSERT INTO main.settings (id, key, value, created_at, updated_at)
  SELECT '5c0f7d1e-3b52-4a86-9e41-7f2a6c8d90b3', '${KEY}',
    json_group_object(id, json_array(own_qty, customer_qty, updated_at)),
    strftime('%Y-%m-%dT%H:%M:%fZ'), strftime('%Y-%m-%dT%H:%M:%fZ')
  FROM main.material_stock WHERE object_id IS NOT NULL
  ON CONFLICT (key) DO UPDATE SET value = excluded.value`;

export function forgetRestoredStock(db: Database): void {
  db.delete(settings).where(eq(settings.key, KEY)).run();
}

/** The objects' stock as the copy had it; it knows nothing when the books were not restored. */
export class RestoredStock {
  private readonly held: Partial<Record<string, Held>> | null;

  constructor(
    db: Database,
    private readonly undone: UndoneTwice,
  ) {
    this.held = storedJson(getSetting(db, KEY)) as typeof this.held;
  }

  /** Of a rebuilt space there is no copy to tell. */
  get isKnown(): boolean {
    return this.held !== null;
  }

  /** Whether the server has counted on from the copy's row, or from none. */
  isPassedBy({id, deleted, updated_at}: RemoteRecord): boolean {
    if (!this.held || deleted) return false;
    const held = this.held[id];
    return !held || Date.parse(updated_at) > Date.parse(held[2]);
  }

  /** What the phone alone has added to the record's row since the restore, as a row of its own. */
  entriesSince(db: Database, record: RemoteRecord): Twin[] {
    const held = this.held?.[record.id];
    const {own, customer} = held
      ? this.undone.after(record, {own: held[0], customer: held[1]}, held[2])
      : {own: 0, customer: 0};
    return db
      .all<Twin['row']>(
        sql`SELECT id, updated_at, own_qty - ${own} AS own_qty, customer_qty - ${customer} AS customer_qty
        FROM material_stock WHERE id = ${record.id} AND (own_qty, customer_qty) <> (${own}, ${customer})`,
      )
      .map(row => ({row, record}));
  }
}
