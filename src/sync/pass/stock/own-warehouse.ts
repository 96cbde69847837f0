import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import type {Quantity} from '#/domain';
import {groupBy, roundQty} from '#/domain';
import {addUp} from '#/ledger/past/books';
import {recordsOf} from '#/ledger/past/history';
import {addToPlace} from '#/ledger/stock/places';
import {isRestoredId, restoredFrom} from '#/ledger/trash/restored-ids';
import type {Entity} from '#/server/formats/team-records';
import {readTeamState, withoutCapture} from '#/sync/capture/state';
import {recountStock} from '#/sync/pass/pull/remote-rows';

// Each device has a warehouse of its own, of which no other tells. It is moved by the records that were first
// entered there, through all that any device makes of them.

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
  cards: Map<string, string>,
): Map<string, Quantity> {
  const records = groupBy(recordsOf(tx, ids), ({id, material_id}) => {
    const card = cards.get(id) ?? material_id;
    cards.set(id, card);
    return card;
  });
  return new Map([...records].map(([id, moved]) => [id, addUp(moved).get(null)?.own ?? 0]));
}

/** The warehouse goes from what these records did to it to what they do after the change. */
export function followInWarehouse(
  tx: Database,
  entity: Entity,
  ids: readonly string[],
  deps: ServiceDeps,
  change: () => void,
): void {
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
  const after = taken();
  const materials = [...new Set([...before.keys(), ...after.keys()])];
  for (const id of materials) {
    const own = roundQty((after.get(id) ?? 0) - (before.get(id) ?? 0));
    addToPlace(tx, id, null, {own}, deps);
  }
  recountStock(tx, materials);
}

/** All versions of a purchase are as old as the first one, and belong to the device that entered it. */
function notePurchases(tx: Database, news: readonly string[]): void {
  const {restored} = readTeamState(tx);
  const are = isOneOf(sql`id`, news);
  withoutCapture(tx, () =>
    tx.run(sql`
      UPDATE purchases SET elsewhere = coalesce((
        SELECT min(known.elsewhere) FROM purchases known
        WHERE known.created_at = purchases.created_at AND NOT ${isOneOf(sql`known.id`, news)}
      ), ${restored ? 0 : 1}) WHERE ${are}`),
  );
}

type Marked = 'writeoffs' | 'stock_moves';

const isMarked = (entity: string): entity is Marked =>
  entity === 'writeoffs' || entity === 'stock_moves';

/**
 * Records that are new here were entered elsewhere. But restored books lack what their own phone has done since
 * the copy was made: till they have heard it, whatever comes is theirs.
 */
export function noteElsewhere(tx: Database, entity: Entity, news: readonly string[]): void {
  if (entity === 'purchases' && news.length > 0) return notePurchases(tx, news);
  if (isMarked(entity) && !readTeamState(tx).restored) mark(tx, entity, news, 1);
}

/** What an edit or the trash has made of a record moves the same warehouse, whichever of them comes first. */
export function followHeirs(
  tx: Database,
  entity: Entity,
  ids: readonly string[],
  deps: ServiceDeps,
): void {
  const [table, link] = MOVERS[entity] ?? [];
  if (!table || !isMarked(table)) return;
  const asked = tx.values<[string]>(sql`
    SELECT id FROM ${sql.identifier(table)} WHERE ${isOneOf(sql`${sql.identifier(link!)}`, ids)}`);
  // What is new has been taken for the other kind.
  const kind = readTeamState(tx).restored ? 1 : 0;
  // Another one may have been made of an heir.
  for (let heirs = heirsOf(tx, table, asked.flat(), kind); heirs.length > 0;) {
    followInWarehouse(tx, table, heirs, deps, () => mark(tx, table, heirs, kind));
    heirs = heirsOf(tx, table, heirs, kind);
  }
}

function mark(tx: Database, entity: Marked, ids: readonly string[], elsewhere: Kind): void {
  withoutCapture(tx, () =>
    tx.run(sql`
      UPDATE ${sql.identifier(entity)} SET elsewhere = ${elsewhere} WHERE ${isOneOf(sql`id`, ids)}`),
  );
}

/** A write-off of an output is corrected, deleted and brought back with it. */
const WHOLE = {
  writeoffs: {
    id: 'coalesce(output_id, id)',
    goneAt: 'coalesce((SELECT deleted_at FROM outputs WHERE id = output_id), deleted_at)',
    goneWith: `SELECT 1 FROM outputs whole JOIN writeoffs gone ON gone.output_id = whole.id
      WHERE whole.deleted_at = asked.created_at AND gone.deleted_at IS NOT NULL`,
  },
  stock_moves: {id: 'id', goneAt: 'deleted_at', goneWith: 'SELECT 1 FROM stock_moves gone WHERE 0'},
};

type Kind = 0 | 1;

/**
 * Among the records, or made of them, those that came of one of this kind and pass for the other. What gives way to
 * another device's version goes when that does, as records otherwise go only with their object.
 */
function heirsOf(tx: Database, table: Marked, ids: readonly string[], kind: Kind): string[] {
  const records = sql.identifier(table);
  const goneAt = sql.raw(WHOLE[table].goneAt);
  const goneWith = sql.raw(WHOLE[table].goneWith);
  const edited = tx.values<[string]>(sql`
    WITH asked AS MATERIALIZED (
      SELECT id, created_at, elsewhere, ${goneAt} AS gone_at FROM ${records}
      WHERE ${isOneOf(sql`id`, ids)})
    SELECT heir.id FROM asked CROSS JOIN ${records} heir ON heir.created_at = asked.gone_at
    WHERE asked.elsewhere = ${kind} AND asked.gone_at IS NOT NULL AND heir.elsewhere <> ${kind}
    UNION SELECT id FROM asked WHERE elsewhere <> ${kind} AND (
      EXISTS (
        SELECT 1 FROM ${records} gone
        WHERE gone.deleted_at = asked.created_at AND gone.elsewhere = ${kind} AND ${goneAt} = asked.created_at)
      OR EXISTS (${goneWith} AND gone.elsewhere = ${kind})
      OR EXISTS (
        SELECT 1 FROM ${records} rival WHERE rival.deleted_at = gone_at AND rival.elsewhere = ${kind})
        AND NOT EXISTS (SELECT 1 FROM objects WHERE deleted_at = gone_at))`);
  return [...edited.flat(), ...restoredHeirs(tx, table, ids, kind)];
}

function restoredHeirs(tx: Database, table: Marked, ids: readonly string[], kind: Kind): string[] {
  const records = sql.identifier(table);
  const goneOf = (which: SQL) =>
    tx.values<[string]>(sql`
      SELECT DISTINCT ${sql.raw(WHOLE[table].id)} FROM ${records}
      WHERE elsewhere = ${kind} AND deleted_at IS NOT NULL AND ${which}`);
  const back = ids.filter(isRestoredId);
  const beside = sql`material_id IN (
    SELECT material_id FROM ${records} WHERE ${isOneOf(sql`id`, back)} AND elsewhere <> ${kind})`;
  const gone = [...goneOf(isOneOf(sql`id`, ids)), ...(back.length > 0 ? goneOf(beside) : [])];
  const heirs = new Set(gone.flatMap(([id]) => restoredFrom(tx, table, id)));
  if (heirs.size === 0) return [];
  return tx
    .values<[string]>(
      sql`SELECT id FROM ${records} WHERE elsewhere <> ${kind} AND ${isOneOf(sql`id`, [...heirs])}`,
    )
    .flat();
}
