import {and, eq, inArray, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {cashOps, purchaseItems, purchases} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {storedJson} from '#/db/stored-json';
import type {Money} from '#/domain';
import {groupBy, namesakeKey, nearestKopeck} from '#/domain';
import {expensesOf} from '#/ledger/buying/purchases';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import {atOnePrice} from './paid-sum';

/** A shop may sell by the pack what it sold by the piece. */
const keyOf = (name: string) => namesakeKey({name, unit: ''});

/** Finds the card that stands by now in the latest purchase of what a shop calls so. */
export function cardsByPrint(
  db: Database,
  names: readonly string[],
): (name: string) => string | null {
  // They are looked for in all receipts, and what was told has none.
  if (names.length === 0) return () => null;
  const wanted = new Set(names.map(keyOf));
  const latest = latestReceipts(db).filter(({name}) => wanted.has(keyOf(name)));
  const receipts = new Set(latest.map(({receipt}) => receipt));
  const cards = new Map([...receipts].flatMap(receipt => cardsOf(db, receipt)));
  return name => cards.get(keyOf(name)) ?? null;
}

/** For each printed name, the last written last. */
const latestReceipts = (db: Database) =>
  db.all<{name: string; receipt: string}>(sql`
    SELECT line.value ->> 'name' AS name, purchases.id AS receipt, max(purchases.rowid) AS written
    FROM purchases, json_each(iif(json_valid(llm_raw), llm_raw, '{}'), '$.items') line
    WHERE deleted_at IS NULL AND source = 'receipt_llm' AND line.type = 'object'
    GROUP BY 1 ORDER BY written`);

/** A line is known by its sum; those that were booked at another one stand in the order of the paper. */
function cardsOf(db: Database, receipt: string): [name: string, card: string][] {
  const {id, llm_raw, deleted_at} = purchases;
  const whole = findRow(db, purchases, receipt)!;
  // Its lines may have gone to several places.
  const parts = db
    .select({id})
    .from(purchases)
    .where(and(eq(llm_raw, whole.llm_raw!), isNull(deleted_at)));
  const items = db
    .select()
    .from(purchaseItems)
    .where(and(inArray(purchaseItems.purchase_id, parts), isNull(purchaseItems.deleted_at)))
    .orderBy(storageOrder(purchaseItems))
    .all();
  const {data} = ReceiptResultSchema.safeParse(storedJson(whole.llm_raw));
  // Delivery and a drill went to no card.
  const ofExpenses = isOneOf(cashOps.id, expensesOf(db, whole.created_at));
  const expenses = db.select({note: cashOps.note}).from(cashOps).where(ofExpenses).all();
  const spentOn = new Set(expenses.map(({note}) => keyOf(note ?? '')));
  const printed = (data?.items ?? [])
    .filter(({name}) => !spentOn.has(keyOf(name)))
    .map(({name, amount}) => ({name, sum: amount}));
  const booked = atOnePrice(items).map(({material_id, qty, price}) => {
    return {material_id, sum: nearestKopeck(qty * price)};
  });
  const isInOrder = items.every(({purchase_id}) => purchase_id === items[0]!.purchase_id);
  const sumIn = (lines: readonly {sum: Money}[]) => {
    const sums = new Set(lines.map(({sum}) => sum));
    return ({sum}: {sum: Money}) => (sums.has(sum) ? sum : null);
  };
  const bookedAt = groupBy(booked, sumIn(printed));
  return [...groupBy(printed, sumIn(booked))].flatMap(([sum, lines]) => {
    const same = bookedAt.get(sum) ?? [];
    if (same.length !== lines.length || (same.length > 1 && !isInOrder)) return [];
    return lines.map(({name}, at): [string, string] => [keyOf(name), same[at]!.material_id]);
  });
}
