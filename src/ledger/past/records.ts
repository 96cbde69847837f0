import type {Money, Quantity} from '#/domain';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';

/** An object; null is the warehouse. */
export type Place = string | null;

/**
 * Where a record stands in the order of all entries, whatever version of it this is. It compares as a text and is
 * no time: each part of a split record adds a moment of its own.
 */
export const placeInOrder = ({entered_at, created_at}: Placed): string => entered_at ?? created_at;

/** When all parts of a split record were entered. */
export const momentOf = (at: string): string => at.slice(0, '2026-03-10T09:00:00.000Z'.length);

interface Placed {
  created_at: string;
  entered_at: string | null;
}

export interface Entry {
  id: string;
  material_id: string;
  /** Its place in the order: when it was first entered, whatever version of it this is. */
  at: string;
  /** Where the time is the same: its place in the table. */
  row: number;
  /** The moments at which the card that it was entered on was merged into another one. */
  merged: string | null;
}

/** A line of a purchase. */
export interface Brought extends Entry {
  kind: 'brought';
  place: Place;
  part: keyof PlaceQty;
  qty: Quantity;
  price: Money;
  /** The date of the document. */
  day: string;
}

/** First entered on another device: what it takes from the warehouse or brings there is that one's. */
type Elsewhere = 0 | 1;

export interface Moved extends Entry {
  kind: 'moved';
  from: Place;
  to: Place;
  /** What it carried, which may be nothing. */
  qty: Quantity;
  asked: Quantity;
  elsewhere: Elsewhere;
}

/** A write-off; what the object didn't give came from the warehouse. */
export interface Used extends Entry {
  kind: 'used';
  place: Place;
  qty: Quantity;
  customer: Quantity;
  own: Quantity;
  cost: Money;
  /** When it got its price, if not all of it was known at its place in the order. */
  priced: string | null;
  output_id: string | null;
  /** Of the work that has used it. */
  day: string | null;
  elsewhere: Elsewhere;
}

/** A reusable material that served an object, once. */
export interface Served extends Entry {
  kind: 'served';
  place: string;
  /** A merge has added its cost to that of the other card's use on the object. */
  joined: 0 | 1;
  day: string;
  cost: Money;
}

/** What a crew was handed on an object, or no longer holds. */
export interface Held extends Entry {
  kind: 'held';
  place: Place;
  part: keyof PlaceQty;
  qty: Quantity;
  /** It stays on the object, for anybody to use. */
  freed: 0 | 1;
  /** The crew has used it. */
  spent: 0 | 1;
  /** What carries it from the warehouse or back there, if anything does. */
  move: string | null;
}

export type StockRecord = Brought | Moved | Used | Served | Held;

/** What it has taken of the owner's material, from wherever. */
export const ownOf = ({qty, customer}: Pick<Used, 'qty' | 'customer'>) => roundQty(qty - customer);

export interface Movement extends PlaceQty {
  place: Place;
}

const isElsewhere = (record: StockRecord) => 'elsewhere' in record && record.elsewhere === 1;

/** What the record did to stock, which is the sum of this. */
export function movementsOf(record: StockRecord): Movement[] {
  const movements = allMovementsOf(record);
  return isElsewhere(record) ? movements.filter(({place}) => place !== null) : movements;
}

/** What the record did to the warehouse of another device. */
export function movedElsewhere(record: StockRecord): Quantity {
  if (!isElsewhere(record)) return 0;
  return allMovementsOf(record).reduce((sum, {place, own}) => sum + (place === null ? own : 0), 0);
}

function allMovementsOf(record: StockRecord): Movement[] {
  switch (record.kind) {
    case 'brought': {
      const nothing = {own: 0, customer: 0};
      return [{place: record.place, ...nothing, [record.part]: record.qty}];
    }
    case 'moved': {
      const {from, to, qty} = record;
      return [
        {place: from, own: -qty, customer: 0},
        {place: to, own: qty, customer: 0},
      ];
    }
    case 'used': {
      const {place, qty, customer, own} = record;
      const fromWarehouse = roundQty(qty - customer - own);
      return [
        {place, own: -own, customer: -customer},
        {place: null, own: -fromWarehouse, customer: 0},
      ];
    }
    default:
      return [];
  }
}

/** At one moment material comes before it is moved or used. */
const KINDS: readonly StockRecord['kind'][] = ['held', 'brought', 'moved', 'used', 'served'];

export function inOrder(a: StockRecord, b: StockRecord): number {
  if (a.at !== b.at) return a.at < b.at ? -1 : 1;
  return KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind) || a.row - b.row;
}
