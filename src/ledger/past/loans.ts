import {groupBy, roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Held, Moved, Movement, Place, StockRecord} from './records';
import {inOrder, movementsOf} from './records';

/** What crews were handed and gave back unused, among all records of a material. */
export class Loans {
  private readonly carried = new Map<string, Held>();
  /** By place: below zero what left it for a crew, above zero what came back. */
  private readonly changes: ReadonlyMap<Place, readonly {record: StockRecord; change: Movement}[]>;

  /** They are in their order. */
  constructor(records: readonly StockRecord[]) {
    for (const record of records) {
      if (record.kind === 'held' && record.move) this.carried.set(record.move, record);
    }
    this.changes = groupBy(
      records.flatMap(record => this.changesBy(record).map(change => ({record, change}))),
      ({change}) => change.place,
    );
  }

  /** Whether it carries back to the warehouse what a crew no longer holds. */
  isReturn({id}: Moved): boolean {
    return (this.carried.get(id)?.qty ?? 0) < 0;
  }

  /** How much of what was with crews then has come back since: what they were handed later goes back first. */
  backAfter(then: StockRecord, place: Place): PlaceQty {
    const sum = {own: 0, customer: 0};
    const back = {own: 0, customer: 0};
    for (const {record, change} of this.changes.get(place) ?? []) {
      if (inOrder(record, then) <= 0) continue;
      for (const part of ['own', 'customer'] as const) {
        sum[part] = roundQty(sum[part] + change[part]);
        back[part] = Math.max(back[part], sum[part]);
      }
    }
    return back;
  }

  private changesBy(record: StockRecord): Movement[] {
    if (record.kind === 'held') {
      const {place, part, qty, spent} = record;
      return spent ? [] : [{place, own: 0, customer: 0, [part]: -qty}];
    }
    const isCarrier = record.kind === 'moved' && this.carried.has(record.id);
    return isCarrier ? movementsOf(record).filter(({place}) => place === null) : [];
  }
}
