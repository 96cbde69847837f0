import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ObjectStock} from './desk';

interface Version {
  made: string;
  gone: string | null;
}

/** A correction, or a deletion when nothing came of it. */
interface Act {
  at: string;
  came: string[];
}

/** Who has corrected which purchase into what, on whichever device: of two acts on one only the later counts. */
export class PurchaseVersions {
  private readonly acts = new Map<string, Act[]>();
  private readonly brought = new Map<string, ObjectStock>();

  track(db: Database, work: () => void): void {
    const before = versionsIn(db);
    try {
      work();
    } finally {
      const after = versionsIn(db);
      const fresh = [...after].filter(([id, {gone}]) => !gone && !before.has(id));
      for (const [id, {made, gone}] of after) {
        if (!gone || before.get(id)?.gone !== null) continue;
        const came = fresh.filter(([, version]) => version.made === made).map(([newId]) => newId);
        this.acts.set(id, [...(this.acts.get(id) ?? []), {at: gone, came}]);
        for (const version of [id, ...came]) this.brought.set(version, broughtBy(db, version));
      }
    }
  }

  /** What the acts that don't count have done to the stock on objects, each with its sign. */
  *overruled(): Generator<[ObjectStock, sign: 1 | -1]> {
    const standing = (id: string): string[] => {
      const [last] = [...(this.acts.get(id) ?? [])].sort((a, b) => this.lastOf(b) - this.lastOf(a));
      return last ? last.came.flatMap(standing) : [id];
    };
    const later = new Set([...this.acts.values()].flatMap(acts => acts.flatMap(act => act.came)));
    for (const first of this.acts.keys()) {
      if (later.has(first)) continue;
      for (const id of standing(first)) yield [this.brought.get(id)!, -1];
      yield [this.brought.get(first)!, 1];
    }
    for (const [id, acts] of this.acts) {
      for (const {came} of acts) {
        yield [this.brought.get(id)!, -1];
        for (const next of came) yield [this.brought.get(next)!, 1];
      }
    }
  }

  private lastOf({at, came}: Act): number {
    const next = came.flatMap(id => this.acts.get(id) ?? []).map(act => this.lastOf(act));
    return Math.max(Date.parse(at), ...next);
  }
}

function versionsIn(db: Database): Map<string, Version> {
  const rows = db.values<[string, string, string | null]>(
    sql`SELECT id, created_at, deleted_at FROM purchases`,
  );
  return new Map(rows.map(([id, made, gone]) => [id, {made, gone}]));
}

function broughtBy(db: Database, purchase: string): ObjectStock {
  const rows = db.values<[string, number, number]>(sql`
    SELECT p.object_id || ' ' || coalesce(m.preset_key, m.id),
      total(i.qty * NOT p.is_customer_supplied), total(i.qty * p.is_customer_supplied)
    FROM purchases p JOIN purchase_items i ON i.purchase_id = p.id
    JOIN materials m ON m.id = i.material_id JOIN objects o ON o.id = p.object_id
    WHERE p.id = ${purchase} AND o.shared_at IS NOT NULL GROUP BY 1`);
  return new Map(rows.map(([place, ...qty]) => [place, qty]));
}

/**
 * A correction of a purchase may share a write-off out anew between the customer's material, the
 * user's own and the warehouse. On whichever device that was, it counts for as long as the write-off stands.
 */
export class WriteoffShares {
  private readonly first = new Map<string, [own: number, customer: number]>();

  /** By how much stock lies otherwise than it did when the write-offs were entered. */
  changed(db: Database): ObjectStock {
    const rows = db.values<[string, string, number, number]>(sql`
      SELECT w.id, w.object_id || ' ' || coalesce(m.preset_key, m.id), w.object_own_qty, w.customer_qty
      FROM writeoffs w JOIN materials m ON m.id = w.material_id JOIN objects o ON o.id = w.object_id
      WHERE w.deleted_at IS NULL AND o.shared_at IS NOT NULL`);
    const stock: ObjectStock = new Map();
    for (const [id, place, own, customer] of rows) {
      const first = this.first.get(id) ?? [own, customer];
      this.first.set(id, first);
      const sum = stock.get(place) ?? [0, 0];
      stock.set(place, [sum[0] + first[0] - own, sum[1] + first[1] - customer]);
    }
    return stock;
  }
}
