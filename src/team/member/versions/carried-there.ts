import {and, eq, isNull, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {writeoffs} from '#/db/schema/ledger';
import {localDay, roundQty} from '#/domain';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {repaidObjects} from '#/ledger/crews/terms';
import type {Places} from '#/ledger/past/books';
import {addUp} from '#/ledger/past/books';
import {recordsOf} from '#/ledger/past/history';
import type {StockRecord, Used} from '#/ledger/past/records';
import {insertMove} from '#/ledger/stock/moves';
import {placeQty, placesOf} from '#/ledger/stock/places';
import {idsUnder} from '#/sync/name-ids';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';

/** A record that was entered from what the server knows of it. */
interface Entered {
  id: string;
  date: string | null;
}

/**
 * Moves aren't sent: what was used on an object and hadn't come there by then, the member had carried there from
 * another. The records are in the order in which they came to say what they say.
 */
export function carryLacking(tx: Database, entered: readonly Entered[], now: string): void {
  const repaid = repaidObjects(tx);
  const objects = [...brigadeObjectIds(tx)];
  const all = entered.map(record => ({...record, stock: stockRecords(tx, record.id)}));
  const books = new Map<string, Places>();
  for (const {material_id: id} of all.flatMap(({stock}) => stock)) {
    if (books.has(id)) continue;
    const since = all.flatMap(({stock}) => stock.filter(({material_id}) => material_id === id));
    books.set(id, addUp(since, -1, placesOf(tx, id)));
  }

  function carry({material_id, place, own}: Used, date: string | null, newId: () => string): void {
    const places = books.get(material_id)!;
    const lying = (object: string | null) => places.get(object)?.own ?? 0;
    const others = objects.filter(id => id !== place && repaid.get(id) === repaid.get(place));
    for (const from_object_id of others) {
      const lacking = Math.min(own, roundQty(-lying(place)));
      const left = placeQty(tx, material_id, from_object_id).own;
      const qty = Math.min(lacking, lying(from_object_id), left);
      if (qty <= 0) continue;
      const carried = {material_id, from_object_id, to_object_id: place, qty};
      const move = {...carried, move_date: date ?? localDay(now)};
      // One of the same moment as a write-off would be taken back with it.
      const deps = {newId, now: () => new Date(Date.parse(now) - 1).toISOString()};
      const id = insertMove(tx, move, deps, {agreed: true, entered_at: now});
      addUp(recordsOf(tx, [id]), 1, places);
    }
  }

  function follow({id, date, stock}: (typeof all)[number]): boolean {
    const newId = idsUnder(id, 'carried');
    for (const record of stock) {
      addUp([record], 1, books.get(record.material_id));
      if (record.kind === 'used') carry(record, date, newId);
    }
    return true;
  }
  mergeEach(tx, all, (_, record) => follow(record), warnAs('crew move'));
}

/** What a purchase, a work or a write-off did to stock. */
function stockRecords(tx: Database, id: string): StockRecord[] {
  const isIts = and(
    or(eq(writeoffs.id, id), eq(writeoffs.output_id, id)),
    isNull(writeoffs.deleted_at),
  );
  const used = tx.select({id: writeoffs.id}).from(writeoffs).where(isIts).all();
  return recordsOf(tx, [id, ...used.map(row => row.id)]);
}
