/*
 * Recomputes the average purchase price of materials by replaying their history. The card supplies
 * today's own stock, from which the opening quantity is worked back; the events are then run
 * forward, and each own delivery shifts the average.
 */
import {inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {applyIncoming, roundQty} from '#/domain';
import type {MaterialHistory} from './material-history';
import {readHistories} from './material-history';
import type {StockEvent} from './stock-replay';

const END_OF_TIME = '9999';

/** Moving averages worked out anew from all that is booked; a material never bought has none. */
export function averagesFromHistory(
  tx: Database,
  materialIds: readonly string[],
): Map<string, Money> {
  const {id, stock_qty: qty, customer_qty: customerQty} = materials;
  const cards = tx
    .select({id, qty, customerQty})
    .from(materials)
    .where(inArray(id, [...materialIds]))
    .all();
  const ids = cards.map(card => card.id);
  const histories = readHistories(tx, ids, END_OF_TIME, []);
  return new Map(
    cards.flatMap(card => {
      const average = averageAfter(histories.get(card.id)!, card.qty - card.customerQty);
      return average === null ? [] : [[card.id, average]];
    }),
  );
}

/**
 * Own stock of 15 now, after 10 bought at 100, 5 used and 10 bought at 130, gives 0 at the start.
 * The average is 100 after the first delivery, then (5 × 100 + 10 × 130) / 15 = 120.
 */
function averageAfter({events, startAverage}: MaterialHistory, ownNow: number): Money | null {
  let qty = events.reduce((own, event) => own - ownChange(event), ownNow);
  let average = startAverage;
  for (const event of events) {
    if (event.kind === 'brought' && event.delivery.part === 'own') {
      const {qty: bought, price} = event.delivery;
      const lying = {qty: average === null ? 0 : roundQty(qty), avgPrice: average ?? 0};
      average = applyIncoming(lying, bought, price).avgPrice;
    }
    // Only after averaging: the delivery must be weighed against what lay there before it.
    qty += ownChange(event);
  }
  return average;
}

/**
 * The customer's share never counts: using 5, of which 2 are his, changes own stock by 2 - 5 = -3.
 * Moves leave the total as it is.
 */
function ownChange(event: StockEvent): number {
  if (event.kind === 'moved') return 0;
  if (event.kind === 'brought') return event.delivery.part === 'own' ? event.delivery.qty : 0;
  const {qty, customer_qty: customer} = event.writeoff;
  return event.kind === 'used' ? customer - qty : qty - customer;
}
