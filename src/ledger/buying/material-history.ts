import {and, desc, eq, getTableColumns, gte, inArray, isNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases, stockMoves, writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {unindexed} from '#/db/unindexed';
import type {Money} from '#/domain';
import {groupBy, roundMoney} from '#/domain';
import type {StockEvent} from './stock-replay';

/** With more purchases of a material than that, its history isn't read from the beginning. */
const LONG_HISTORY = 100;

interface Beginning {
  /** The time of the first event; empty for all there are. */
  from: string;
  /** What the average was then; null before the first purchase. */
  startAverage: Money | null;
}

export interface MaterialHistory extends Pick<Beginning, 'startAverage'> {
  events: StockEvent[];
}

type EventOf = {material_id: string} & StockEvent;

/** What happened to the materials, from before that time on, without the purchases `except`. */
export function readHistories(
  tx: Database,
  materialIds: readonly string[],
  before: string,
  except: readonly string[],
): Map<string, MaterialHistory> {
  const beginnings = new Map(materialIds.map(id => [id, beginningOf(tx, id, before)]));
  const [whole, recent] = [[], []] as [string[], string[]];
  for (const [id, {from}] of beginnings) (from ? recent : whole).push(id);
  const since = [...beginnings.values()].reduce(
    (first, {from}) => (from && from < first ? from : first),
    before,
  );
  const events = groupBy(
    [
      ...writeoffEvents(tx, whole, ''),
      ...writeoffEvents(tx, recent, since),
      ...purchaseEvents(tx, whole, '', except),
      ...purchaseEvents(tx, recent, since, except),
      ...moveEvents(tx, materialIds, whole.length > 0 ? '' : since),
    ],
    event => event.material_id,
  );
  return new Map(
    [...beginnings].map(([id, {from, startAverage}]) => {
      const its = (events.get(id) ?? []).filter(event => event.at >= from);
      return [id, {startAverage, events: its.sort(inOrder)}];
    }),
  );
}

/** At one moment, an edit gives back what it takes again. */
const KINDS: StockEvent['kind'][] = ['returned', 'brought', 'moved', 'used'];

function inOrder(a: StockEvent, b: StockEvent): number {
  if (a.at !== b.at) return a.at < b.at ? -1 : 1;
  return KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind);
}

function beginningOf(tx: Database, materialId: string, before: string): Beginning {
  const beyond = tx
    .select({id: purchaseItems.id})
    .from(purchaseItems)
    .where(and(eq(purchaseItems.material_id, materialId), isNull(purchaseItems.deleted_at)))
    .limit(1)
    .offset(LONG_HISTORY)
    .all();
  if (beyond.length === 0) return {from: '', startAverage: null};

  // A write-off tells the average of its time.
  const own = sql<number>`${writeoffs.qty} - ${writeoffs.customer_qty}`;
  const [last] = tx
    .select({from: writeoffs.created_at, cost: writeoffs.cost, own})
    .from(writeoffs)
    .where(
      and(
        eq(writeoffs.material_id, materialId),
        isNull(writeoffs.deleted_at),
        lt(writeoffs.created_at, before),
        gte(own, 1),
      ),
    )
    .orderBy(desc(storageOrder(writeoffs)))
    .limit(1)
    .all();
  return last
    ? {from: last.from, startAverage: roundMoney(last.cost / last.own)}
    : {from: '', startAverage: null};
}

/** A deleted write-off took part until it was deleted. */
function writeoffEvents(tx: Database, materialIds: readonly string[], since: string): EventOf[] {
  if (materialIds.length === 0) return [];
  const {created_at, updated_at, deleted_at, ...columns} = getTableColumns(writeoffs);
  const {id, material_id, object_id, qty, customer_qty, object_own_qty, cost} = columns;
  return tx
    .select({
      ...{at: created_at, deleted_at, id, material_id},
      ...{object_id, qty, customer_qty, object_own_qty, cost},
    })
    .from(writeoffs)
    .where(
      and(
        inArray(material_id, [...materialIds]),
        // Whatever was written or deleted since was updated since.
        since ? gte(updated_at, since) : undefined,
      ),
    )
    .orderBy(storageOrder(writeoffs))
    .all()
    .flatMap(({at, material_id: material, ...writeoff}) => {
      const used: EventOf = {kind: 'used', at, material_id: material, writeoff};
      if (!writeoff.deleted_at) return [used];
      return [used, {...used, kind: 'returned', at: writeoff.deleted_at}];
    });
}

function purchaseEvents(
  tx: Database,
  materialIds: readonly string[],
  since: string,
  except: readonly string[],
): EventOf[] {
  if (materialIds.length === 0) return [];
  const line = {
    purchase: purchases.id,
    material_id: purchaseItems.material_id,
    at: purchases.created_at,
    place: purchases.object_id,
    isCustomers: purchases.is_customer_supplied,
    qty: purchaseItems.qty,
    price: purchaseItems.price,
  };
  // SQLite reads the first table first: a few purchases, or the lines of rarely bought materials.
  const lines = since
    ? tx.select(line).from(purchases).crossJoin(purchaseItems)
    : tx.select(line).from(purchaseItems).crossJoin(purchases);
  return lines
    .where(
      and(
        eq(purchaseItems.purchase_id, purchases.id),
        since
          ? inArray(unindexed(purchaseItems.material_id), [...materialIds])
          : inArray(purchaseItems.material_id, [...materialIds]),
        isNull(purchaseItems.deleted_at),
        gte(purchases.created_at, since),
      ),
    )
    .orderBy(storageOrder(purchaseItems))
    .all()
    .filter(({purchase}) => !except.includes(purchase))
    .map(({material_id, at, place, isCustomers, qty, price}) => {
      const part = isCustomers ? 'customer' : 'own';
      return {kind: 'brought', material_id, at, delivery: {place, part, qty, price}};
    });
}

function moveEvents(tx: Database, materialIds: readonly string[], since: string): EventOf[] {
  const {created_at: at, deleted_at, material_id, from_object_id, to_object_id, qty} = stockMoves;
  return tx
    .select({at, deleted_at, material_id, from: from_object_id, to: to_object_id, qty})
    .from(stockMoves)
    .where(and(inArray(material_id, [...materialIds]), gte(stockMoves.updated_at, since)))
    .orderBy(storageOrder(stockMoves))
    .all()
    .flatMap(({deleted_at: undoneAt, ...move}) => {
      const moved: EventOf = {kind: 'moved', ...move};
      if (!undoneAt) return [moved];
      return [moved, {...moved, at: undoneAt, from: move.to, to: move.from}];
    });
}
