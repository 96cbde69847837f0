import type {Money, Quantity} from '#/domain';
import {applyIncoming, mergedAverage, reusableShare, roundMoney, roundQty} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Brought, Entry, Movement, Place, Served, StockRecord, Used} from './records';
import {movementsOf, ownOf} from './records';

export type Places = Map<Place, PlaceQty>;

/** The books of one material at one moment. */
export interface Moment {
  places: Places;
  /** What crews hold there. */
  held: Places;
  /** Null where nothing was bought yet. */
  average: Money | null;
}

/** What a write-off costs by the books. */
export interface Cost {
  /** Not rounded. */
  sum: number;
  /** How much of it was used before it was there, and has come since. */
  late: Quantity;
  priced: string | null;
  /** Whether these books had a price where it was used. */
  isTold: boolean;
}

/** Some of what a write-off has taken, at one price. */
interface Part {
  cost: Cost;
  qty: Quantity;
  price: number;
  elsewhere: boolean;
}

/** Used on an object while nothing of it lay there. */
interface Lacking {
  id: string;
  place: Place;
  day: string | null;
  /** What the warehouse hadn't either. */
  qty: Quantity;
  fromWarehouse: Quantity;
  /** What has come to the object since and made it good, as the record says. */
  said: PlaceQty;
  elsewhere: boolean;
}

/** When something came, and on which day it was bought or brought. */
interface When {
  at: string;
  day?: string;
  /** From this device’s warehouse, which owes nothing that it could give; another device’s may. */
  isFromHere?: boolean;
}

export const NOTHING: PlaceQty = {own: 0, customer: 0};

function add(places: Places, place: Place, {own, customer}: PlaceQty): void {
  const lying = places.get(place) ?? NOTHING;
  places.set(place, {
    own: roundQty(lying.own + own),
    customer: roundQty(lying.customer + customer),
  });
}

/** Stock is the sum of what the records did. */
export function addUp(records: readonly StockRecord[], sign = 1, places: Places = new Map()) {
  for (const {place, own, customer} of records.flatMap(movementsOf)) {
    add(places, place, {own: sign * own, customer: sign * customer});
  }
  return places;
}

/** How much more was used than was there, over all places. */
export function owedIn(places: Places): Quantity {
  return Math.max(0, -[...places.values()].reduce((sum, {own}) => roundQty(sum + own), 0));
}

/** The books of one card as they go from one record to the next. */
export class CardBooks {
  average: Money | null;
  /** What a reusable material costs each object that it has served. */
  readonly shares = new Map<string, Money>();
  private readonly places: Places;
  private readonly held: Places;
  /** How often it was bought while nothing was left: then the price of old doesn't count any more. */
  restarts = 0;
  /** What was used of it since the last purchase, and before that as far as it hasn't come yet. */
  private uses: Part[] = [];
  private unserved: Served[] = [];
  private bought = 0;
  /** The oldest first. */
  private lacking: Lacking[] = [];
  /** Over all places. */
  private total = {...NOTHING};

  constructor(
    moment: Moment,
    /** Over how many objects the price of a reusable material is spread. */
    private readonly resource: number,
    /** Of write-offs, by their ids. */
    private readonly costs: Map<string, Cost>,
    /** What each write-off has taken from its object, be it that it came later. */
    private readonly taken: Map<string, PlaceQty>,
  ) {
    this.average = moment.average;
    this.places = new Map(moment.places);
    this.held = new Map(moment.held);
    for (const lying of this.places.values()) this.count(lying);
  }

  objects(): Place[] {
    return [...this.places.keys()].filter(place => place !== null);
  }

  at(place: Place): PlaceQty {
    return this.places.get(place) ?? NOTHING;
  }

  /** How much more was used than was there, over all places. */
  owes(): Quantity {
    return Math.max(0, -this.total.own);
  }

  /** What crews hold there can't be less than nothing. */
  heldAt(place: Place): PlaceQty {
    const {own, customer} = this.held.get(place) ?? NOTHING;
    return {own: Math.max(0, own), customer: Math.max(0, customer)};
  }

  /** What lies there and no crew holds. */
  freeAt(place: Place): PlaceQty {
    const [lying, held] = [this.at(place), this.heldAt(place)];
    return {
      own: Math.max(0, roundQty(lying.own - held.own)),
      customer: Math.max(0, roundQty(lying.customer - held.customer)),
    };
  }

  /** Of a write-off, `late` is what it has taken of the object that only came there afterwards. */
  enter(record: StockRecord, late = NOTHING, isAsSaid = true): void {
    if (record.kind === 'held') {
      add(this.held, record.place, {...NOTHING, [record.part]: record.qty});
      if (record.freed) this.makeGood(record, isAsSaid);
    } else if (record.kind === 'served') {
      this.serve(record);
    } else {
      if (record.kind === 'brought') this.price(record);
      if (record.kind === 'used') this.use(record, late);
      for (const movement of movementsOf(record)) this.move(movement);
      if (record.kind === 'used') this.lack(record, late);
      else this.makeGood(record, isAsSaid);
      if (record.kind === 'brought') this.serveAgain(record);
    }
  }

  private lack({id, place, qty, customer, own, elsewhere, day}: Used, said: PlaceQty): void {
    this.taken.set(id, {own, customer});
    const fromWarehouse = roundQty(qty - customer - own);
    // Only the other device knows what its warehouse lacks.
    const owed = elsewhere ? 0 : Math.min(fromWarehouse, -this.at(null).own);
    const lacks = Math.max(roundQty(said.own + said.customer), owed);
    if (lacks <= 0 && (fromWarehouse <= 0 || day === null)) return;
    const from = {id, place, day, elsewhere: elsewhere === 1};
    this.lacking.push({...from, qty: Math.max(0, lacks), fromWarehouse, said});
  }

  /**
   * What comes to an object was used there first, if anything was used there that the warehouse still owes:
   * the last uses, since what has come to the warehouse meanwhile has made good the first ones.
   */
  private makeGood(record: StockRecord, isAsSaid: boolean): void {
    const {place, ...came} = comingTo(record);
    const {at} = record;
    const isFromHere = record.kind === 'moved' && record.from === null && !record.elsewhere;
    const when = record.kind === 'brought' ? {at, day: record.day} : {at, isFromHere};
    if (place !== null) this.settle(place, came, isAsSaid, when);
  }

  private settle(place: Place, came: PlaceQty, isAsSaid: boolean, when: When): void {
    // What he has brought was used first: the user's own wasn't there.
    this.settlePart(place, 'customer', came.customer, isAsSaid, when);
    this.settlePart(place, 'own', came.own, isAsSaid, when);
  }

  private settlePart(
    place: Place,
    part: keyof PlaceQty,
    came: Quantity,
    isAsSaid: boolean,
    {at, day, isFromHere}: When,
  ): void {
    if (this.lacking.length === 0) return;
    let left = Math.min(came, this.freeAt(place)[part]);
    let owed = Math.max(0, -this.at(null).own);
    for (const use of [...this.lacking].reverse()) {
      const open = use.elsewhere ? 0 : Math.min(use.qty, owed);
      owed = roundQty(owed - open);
      if (use.place !== place || (isFromHere && !use.elsewhere)) continue;
      // By that day it lay there, and the warehouse has given nothing; else it makes good what the warehouse owes.
      const isThere = day !== undefined && use.day !== null && day <= use.day;
      const isLater = use.day !== null && !isThere;
      const isSaid = use.elsewhere || (isAsSaid && !isLater);
      // What a purchase has paid for since, be it for another object, was the user's own.
      const lacked = part === 'own' ? open : Math.min(open, this.unpaidOf(use.id));
      const due = isThere && !isSaid ? use.fromWarehouse : lacked;
      const wanted = Math.max(due, isSaid ? use.said[part] : 0);
      const qty = roundQty(Math.min(wanted, use.fromWarehouse, left));
      // What it took of this then, it takes of nothing later.
      const told = isSaid || isLater ? qty : left;
      use.said = {...use.said, [part]: Math.max(0, roundQty(use.said[part] - told))};
      if (qty <= 0) continue;
      left = roundQty(left - qty);
      use.qty = Math.max(0, roundQty(use.qty - qty));
      use.fromWarehouse = roundQty(use.fromWarehouse - qty);
      const taken = this.taken.get(use.id)!;
      this.taken.set(use.id, {...taken, [part]: roundQty(taken[part] + qty)});
      this.move({place, ...NOTHING, [part]: -qty});
      if (part === 'customer') this.forgo(use, qty, at);
      else if (!use.elsewhere) this.move({place: null, own: qty, customer: 0});
    }
    this.lacking = this.lacking.filter(({fromWarehouse}) => fromWarehouse > 0);
  }

  /** The other card is merged into this one. */
  takeOver(other: CardBooks, at: string): void {
    const unpaid = [this, other].flatMap(card => (card.isPaidFor() ? [] : card.unserved));
    this.payFrom(other, at);
    other.payFrom(this, at);
    const owed = [...this.owed(), ...other.owed()];
    this.uses.push(...other.uses, ...owed);
    this.lacking.push(...other.lacking);
    if (this.average === null) this.average = other.average;
    else if (other.average !== null) {
      const kept = {qty: this.total.own, avgPrice: this.average};
      this.average = mergedAverage(kept, {qty: other.total.own, avgPrice: other.average});
    }
    for (const [place, lying] of other.places) add(this.places, place, lying);
    for (const [place, held] of other.held) add(this.held, place, held);
    this.count(other.total);
    // What one card lacked on an object may have lain there on the other.
    for (const place of this.objects()) this.settle(place, this.at(place), false, {at});
    for (const [object, share] of other.shares) this.share(object, share);
    const unserved = new Map([...this.unserved, ...other.unserved].map(use => [use.place, use]));
    this.unserved = [...unserved.values()].filter(({place}) => this.shares.get(place) === 0);
    this.bought = roundQty(this.bought + other.bought);
    // What was used before its card had a price gets that of the other one.
    this.serveWaiting(use => unpaid.includes(use));
  }

  private move(movement: Movement): void {
    add(this.places, movement.place, movement);
    this.count(movement);
  }

  private count({own, customer}: PlaceQty): void {
    const {total} = this;
    this.total = {own: roundQty(total.own + own), customer: roundQty(total.customer + customer)};
  }

  private price({part, qty, price, at}: Brought): void {
    this.bought = roundQty(this.bought + qty);
    if (part === 'own') this.receive(qty, price, at);
  }

  private receive(qty: Quantity, price: Money, at: string): void {
    this.pay(qty, price, at);
    const own = this.average === null ? 0 : this.total.own;
    if (own <= 0) this.restarts++;
    this.average = applyIncoming({qty: own, avgPrice: this.average ?? 0}, qty, price).avgPrice;
  }

  /** What lies there costs the average, and what doesn't the same until it comes. */
  private use(record: Used, late: PlaceQty): void {
    const qty = ownOf(record);
    const paid = roundQty(qty - late.customer);
    const price = this.average ?? (paid > 0 ? record.cost / paid : 0);
    const isTold = this.average !== null;
    const cost = {sum: qty * price, late: 0, priced: isTold ? null : record.priced, isTold};
    this.costs.set(record.id, cost);
    this.uses.push({cost, qty, price, elsewhere: record.elsewhere === 1});
  }

  /** Of what a write-off has taken, what no purchase has paid for since. */
  private unpaidOf(id: string): Quantity {
    const owed = this.owed();
    this.uses.push(...owed);
    const cost = this.costs.get(id);
    return roundQty(owed.reduce((sum, part) => sum + (part.cost === cost ? part.qty : 0), 0));
  }

  /** So much of it was the customer's, and goes back to the warehouse. */
  private forgo({id, fromWarehouse, elsewhere}: Lacking, qty: Quantity, at: string): void {
    const cost = this.costs.get(id)!;
    let left = qty;
    for (const part of this.uses) {
      if (part.cost !== cost) continue;
      const forgone = Math.min(left, part.qty);
      cost.sum -= forgone * part.price;
      part.qty = roundQty(part.qty - forgone);
      left = roundQty(left - forgone);
    }
    if (!elsewhere) this.move({place: null, own: roundQty(qty - left), customer: 0});
    if (left <= 0) return;
    // What was paid for since has the price of them all.
    const price = cost.sum / (this.taken.get(id)!.own + fromWarehouse + left);
    cost.sum -= left * price;
    if (elsewhere) return;
    this.receive(left, roundMoney(price), at);
    this.move({place: null, own: left, customer: 0});
  }

  /** Takes out what was used before it was there, the oldest first: that is what was used last. */
  private owed(): Part[] {
    const owed: Part[] = [];
    let lacking = -this.total.own;
    for (const part of [...this.uses].reverse()) {
      const qty = Math.min(part.qty, lacking);
      // Only the other device knows what its warehouse owes.
      if (qty <= 0 || part.elsewhere) continue;
      owed.unshift({...part, qty});
      part.qty = roundQty(part.qty - qty);
      lacking = roundQty(lacking - qty);
    }
    this.uses = this.uses.filter(part => part.qty > 0);
    return owed;
  }

  /** What was used before it was there costs what has brought it. */
  private pay(came: Quantity, price: Money, at: string): void {
    const owed = this.owed();
    if (this.average === null) this.priceFirst(owed, price, at);
    const explained = owed.reduce((sum, part) => sum + part.qty, 0);
    let left = roundQty(Math.min(came, came + this.total.own + explained));
    this.uses = owed.filter(part => {
      const qty = Math.max(0, Math.min(left, part.qty));
      if (qty > 0) reprice(part, qty, price, at);
      part.cost.late = roundQty(part.cost.late + qty);
      part.qty = roundQty(part.qty - qty);
      left = roundQty(left - qty);
      return part.qty > 0;
    });
  }

  /** The first known price is better than none. What had come from nowhere gets it when it is asked for. */
  private priceFirst(owed: readonly Part[], price: Money, at: string): void {
    const asked = this.uses.filter(({cost}) => cost.priced !== null && cost.priced >= at);
    for (const part of [...owed, ...asked]) {
      if (!isWithinLimit(part.qty * price)) continue;
      reprice(part, part.qty, price, at);
      part.price = price;
    }
  }

  /** What this card owes is taken from the other one. */
  private payFrom(other: CardBooks, at: string): void {
    if (other.average !== null) this.pay(Math.max(0, other.total.own), other.average, at);
  }

  private serve(use: Served): void {
    const pieces = Math.max(this.bought, this.total.own + this.total.customer);
    const used = [...this.shares.values()].filter(share => share > 0).length;
    const share = reusableShare(this.average ?? 0, this.resource, used, pieces);
    this.share(use.place, share);
    if (share === 0) this.unserved.push(use);
  }

  private share(object: string, share: Money): void {
    this.shares.set(object, (this.shares.get(object) ?? 0) + share);
  }

  /** A purchase that is entered late pays for what has been used since, or before there was any price. */
  private serveAgain({day}: Brought): void {
    const isFirst = !this.isPaidFor();
    this.serveWaiting(use => isFirst || use.day >= day);
  }

  private serveWaiting(isDue: (use: Served) => boolean): void {
    for (const use of this.unserved.splice(0)) {
      if (isDue(use)) this.serve(use);
      else this.unserved.push(use);
    }
  }

  /** Whether any object has carried a share of its price. */
  private isPaidFor(): boolean {
    return [...this.shares.values()].some(share => share > 0);
  }
}

/** What comes to which object, or is free there again. */
function comingTo(record: StockRecord): Movement {
  if (record.kind === 'brought' || record.kind === 'held') {
    return {place: record.place, ...NOTHING, [record.part]: Math.abs(record.qty)};
  }
  return record.kind === 'moved'
    ? {...NOTHING, place: record.to, own: record.qty}
    : {...NOTHING, place: null};
}

function reprice({cost, price: before}: Part, qty: Quantity, price: Money, at: string): void {
  cost.sum += qty * (price - before);
  cost.priced = at;
}

/** After all moments. */
const END = '~';

/** For cards that stay apart. */
export const NEVER = '~~';

/** The books of a material. The cards that were merged into it had their own until then. */
export class Books {
  /** What each write-off costs. */
  readonly costs = new Map<string, Cost>();
  readonly taken = new Map<string, PlaceQty>();
  private readonly card: CardBooks;
  /** Each by the moments at which it is merged, and what it has become after the first of them. */
  private readonly others = new Map<string, CardBooks>();

  constructor(
    moment: Moment,
    private readonly resource: number,
  ) {
    this.card = new CardBooks(moment, resource, this.costs, this.taken);
  }

  /** The card that such a record belongs to at that moment. */
  of({merged}: Pick<Entry, 'merged'>, at: string): CardBooks {
    if (this.others.size > 0) this.mergeUntil(at);
    return merged === null
      ? this.card
      : this.cardUntil(merged.split(' ').filter(when => when >= at));
  }

  enter(record: StockRecord, late = NOTHING, isAsSaid = true): void {
    this.of(record, record.at).enter(record, late, isAsSaid);
  }

  /** What all of them have become. */
  atEnd(): CardBooks {
    this.mergeUntil(END);
    return this.card;
  }

  private cardUntil(merges: readonly string[]): CardBooks {
    if (merges.length === 0) return this.card;
    const key = merges.join(' ');
    const found = this.others.get(key);
    if (found) return found;
    const nothing = {places: new Map(), held: new Map(), average: null};
    const card = new CardBooks(nothing, this.resource, this.costs, this.taken);
    this.others.set(key, card);
    return card;
  }

  private mergeUntil(at: string): void {
    for (;;) {
      const [first] = [...this.others.keys()].sort();
      if (first === undefined || first.split(' ')[0]! >= at) return;
      const merged = this.others.get(first)!;
      this.others.delete(first);
      const [when, ...later] = first.split(' ');
      this.cardUntil(later).takeOver(merged, when!);
    }
  }
}
