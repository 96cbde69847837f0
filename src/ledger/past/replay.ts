import type {Money, Quantity} from '#/domain';
import {
  allocateObjectOnly,
  allocateWriteoff,
  applyIncoming,
  nearestKopeck,
  reusableShare,
  roundQty,
} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Brought, Moved, Place, Served, StockRecord, Used} from './records';
import {inOrder, movementsOf} from './records';

export type Places = Map<Place, PlaceQty>;

/** The books of one material at one moment. */
export interface Moment {
  places: Places;
  /** What crews hold there. */
  held: Places;
  /** Null where nothing was bought yet. */
  average: Money | null;
}

export interface Card {
  average: Money;
  isReusable: boolean;
  resource: number;
}

export interface Ground {
  /** It stands by itself: nothing comes there from elsewhere. */
  isCrewObject: (place: Place) => boolean;
  /** Accepted from a crew, or carried to or from one: what it took is the crew's word. */
  isCrews: (record: Used | Moved) => boolean;
}

export interface Replayed {
  average: Money;
  /** The records that do or cost something else than before, as they are now. */
  changed: [was: StockRecord, is: StockRecord][];
  /** Where less is left than has to lie there. */
  owing: {place: Place; qty: Quantity} | null;
}

const NOTHING: PlaceQty = {own: 0, customer: 0};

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

/** The books as they go from one record to the next. */
class Books {
  average: Money | null;
  /** What each use of a reusable material costs. */
  readonly shares = new Map<string, Money>();
  private readonly places: Places;
  private readonly held: Places;
  private readonly unserved: Served[] = [];
  private bought = 0;
  /** Over all places. */
  private total = {...NOTHING};

  constructor(
    moment: Moment,
    private readonly card: Card,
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

  /** What crews hold there can't be less than nothing. */
  heldAt(place: Place): PlaceQty {
    const {own, customer} = this.held.get(place) ?? NOTHING;
    return {own: Math.max(0, own), customer: Math.max(0, customer)};
  }

  enter(record: StockRecord): void {
    if (record.kind === 'held') {
      add(this.held, record.place, {...NOTHING, [record.part]: record.qty});
    } else if (record.kind === 'served') {
      this.serve(record);
    } else if (record.kind === 'merged') {
      this.average = record.price;
    } else {
      if (record.kind === 'brought') this.price(record);
      for (const movement of movementsOf(record)) {
        add(this.places, movement.place, movement);
        this.count(movement);
      }
      if (record.kind === 'brought') this.serveAgain(record);
    }
  }

  private count({own, customer}: PlaceQty): void {
    const {total} = this;
    this.total = {own: roundQty(total.own + own), customer: roundQty(total.customer + customer)};
  }

  private price({part, qty, price}: Brought): void {
    this.bought = roundQty(this.bought + qty);
    if (part !== 'own') return;
    const own = this.average === null ? 0 : this.total.own;
    this.average = applyIncoming({qty: own, avgPrice: this.average ?? 0}, qty, price).avgPrice;
  }

  private serve(use: Served): void {
    const pieces = Math.max(this.bought, this.total.own + this.total.customer);
    const used = [...this.shares.values()].filter(share => share > 0).length;
    const share = reusableShare(this.average ?? 0, this.card.resource, used, pieces);
    this.shares.set(use.id, share);
    if (share === 0) this.unserved.push(use);
  }

  /** A purchase that is entered late pays for what has been used since, or before there was any price. */
  private serveAgain({day}: Brought): void {
    const isFirst = ![...this.shares.values()].some(share => share > 0);
    for (const use of this.unserved.splice(0)) {
      if (isFirst || use.day >= day) this.serve(use);
      else this.unserved.push(use);
    }
  }
}

const costOf = (own: Quantity, price: Money) => nearestKopeck(own * price);

/**
 * Plays the records of one material twice, from a moment that both have in common: as they `were`, and
 * as they `are` now that one of the past has changed. Where the books are the same to a record, it did
 * what it says; elsewhere it does what it would have done, had it been entered then.
 */
class Replay {
  private readonly before: Books;
  private readonly now: Books;
  /** They had a price, and wait for the next one that is known. */
  private unpriced: Used[] = [];
  /** Until then two cards had prices of their own. */
  private mixedAt = '';

  constructor(
    start: Moment,
    private readonly card: Card,
    private readonly ground: Ground,
  ) {
    this.before = new Books(start, card);
    this.now = new Books(start, card);
  }

  run(were: readonly StockRecord[], are: readonly StockRecord[]): Replayed {
    const old = new Map(were.map(record => [record.id, record]));
    const standing = new Set(are.map(({id}) => id));
    const all = [...are, ...were.filter(({id}) => !standing.has(id))].sort(inOrder);
    const played: Replayed['changed'] = [];
    for (const record of all) {
      const was = old.get(record.id);
      const is = standing.has(record.id) ? this.again(record, was !== undefined) : null;
      if (was) this.before.enter(was);
      if (!is) continue;
      this.now.enter(is);
      if (is !== record) played.push([record, is]);
      if (is.kind === 'brought' && is.part === 'own') this.priceLate(this.now.average!);
    }
    const average = this.averageNow(this.card.average);
    this.priceLate(average);
    for (const [was, is] of played) {
      if (!old.has(was.id) && was.at < this.mixedAt) keepPrice(was, is);
    }
    this.shareAgain(are, old, played);
    return {
      average,
      changed: played.filter(([record, is]) => !isSame(record, is)),
      owing: this.owing(),
    };
  }

  private again(record: StockRecord, stood: boolean): StockRecord {
    if (record.kind === 'moved') return this.move(record, stood);
    if (record.kind === 'merged') {
      if (this.before.average !== record.price) this.mixedAt = record.at;
      return {...record, price: this.averageNow(record.price)};
    }
    return record.kind === 'used' ? this.use(record, stood) : record;
  }

  /** Whether the place held the same when the record was entered. */
  private isAsBefore(place: Place): boolean {
    const [was, is] = [this.before.at(place), this.now.at(place)];
    return was.own === is.own && was.customer === is.customer;
  }

  private move(record: Moved, stood: boolean): Moved {
    const {from, asked} = record;
    if ((stood && this.isAsBefore(from)) || this.ground.isCrews(record)) return record;
    const free = this.now.at(from).own - this.now.heldAt(from).own;
    return {...record, qty: roundQty(Math.min(asked, Math.max(0, free)))};
  }

  private use(record: Used, stood: boolean): Used {
    const {place} = record;
    const isAsBefore = stood && (place === null || this.isAsBefore(place));
    const taken = isAsBefore ? record : {...record, ...this.take(record)};
    const own = roundQty(taken.qty - taken.customer);
    const ownBefore = roundQty(record.qty - record.customer);
    const [priceBefore, price] = [stood ? this.before.average : null, this.now.average];
    if (this.card.isReusable || (stood && own === ownBefore && price === priceBefore)) return taken;
    if (price === null) {
      const unpriced = {...taken, cost: 0};
      if (record.cost > 0 && own > 0) this.unpriced.push(unpriced);
      return unpriced;
    }
    // What the records don't explain stays in the cost: other devices know other purchases.
    const unexplained =
      priceBefore !== null && record.cost > 0 && ownBefore > 0
        ? ((record.cost - costOf(ownBefore, priceBefore)) * own) / ownBefore
        : 0;
    return {...taken, cost: Math.max(0, nearestKopeck(costOf(own, price) + unexplained))};
  }

  private take(record: Used): PlaceQty {
    const {place, qty} = record;
    if (place === null) return NOTHING;
    const {own: objectOwn, customer: objectCustomer} = this.now.at(place);
    const lying = {objectOwn, objectCustomer};
    if (this.ground.isCrewObject(place)) {
      const {customer, objectOwn: own, short} = allocateObjectOnly(lying, qty);
      // Only what earlier releases took from the warehouse may come from there again.
      const warehouse = Math.min(short, roundQty(qty - record.customer - record.own));
      return {customer, own: roundQty(own + short - warehouse)};
    }
    if (this.ground.isCrews(record)) {
      const customer = Math.min(record.customer, Math.max(0, objectCustomer));
      return {customer, own: Math.min(record.own, Math.max(0, objectOwn))};
    }
    const {own: reservedOwn, customer: reservedCustomer} = this.now.heldAt(place);
    const taken = allocateWriteoff({...lying, reservedOwn, reservedCustomer}, qty);
    return {customer: taken.customer, own: taken.objectOwn};
  }

  private priceLate(price: Money): void {
    for (const record of this.unpriced.splice(0)) {
      record.cost = costOf(roundQty(record.qty - record.customer), price);
    }
  }

  /** What has become of an average that the books have recorded. */
  private averageNow(recorded: Money): Money {
    const [was, is] = [this.before.average, this.now.average];
    // Material that was used has been bought somewhere: the last known price is better than none.
    if (is === null) return this.card.isReusable ? 0 : recorded;
    return was === null ? is : Math.max(0, recorded + is - was);
  }

  private shareAgain(
    are: readonly StockRecord[],
    old: ReadonlyMap<string, StockRecord>,
    played: Replayed['changed'],
  ): void {
    for (const record of are) {
      if (record.kind !== 'served') continue;
      const share = this.now.shares.get(record.id)!;
      const was = old.has(record.id) ? this.before.shares.get(record.id)! : record.cost;
      if (share === was) continue;
      // The card may have had another resource when the use was entered.
      const cost = was > 0 ? nearestKopeck((record.cost * share) / was) : share;
      played.push([record, {...record, cost}]);
    }
  }

  /** Write-offs and moves make do with what lies there, but crews keep what they hold or have used. */
  private owing(): Replayed['owing'] {
    for (const place of this.now.objects()) {
      const [was, is, held] = [this.before.at(place), this.now.at(place), this.now.heldAt(place)];
      for (const part of ['own', 'customer'] as const) {
        const qty = roundQty(held[part] - is[part]);
        if (qty > 0 && is[part] < was[part]) return {place, qty};
      }
    }
    return null;
  }
}

function keepPrice(was: StockRecord, is: StockRecord): void {
  if (was.kind !== 'used' || is.kind !== 'used') return;
  const [ownBefore, own] = [was.qty - was.customer, is.qty - is.customer];
  if (ownBefore > 0) is.cost = nearestKopeck((was.cost * own) / ownBefore);
}

function isSame(a: StockRecord, b: StockRecord): boolean {
  return Object.entries(a).every(([field, value]) => b[field as keyof StockRecord] === value);
}

export function replay(
  start: Moment,
  were: readonly StockRecord[],
  are: readonly StockRecord[],
  card: Card,
  ground: Ground,
): Replayed {
  return new Replay(start, card, ground).run(were, are);
}

/** What the average has become by these records, and what each use of a reusable material costs. */
export function play(
  start: Moment,
  records: readonly StockRecord[],
  card: Card,
): Pick<Books, 'average' | 'shares'> {
  const books = new Books(start, card);
  for (const record of [...records].sort(inOrder)) books.enter(record);
  return books;
}
