import type {Money, Quantity} from '#/domain';
import {allocateObjectOnly, allocateWriteoff, nearestKopeck, roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {CardBooks, Moment} from './books';
import {Books, END} from './books';
import type {Moved, Place, StockRecord, Used} from './records';
import {inOrder} from './records';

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

const costOf = (own: Quantity, price: Money) => nearestKopeck(own * price);

const ownOf = ({qty, customer}: Used) => roundQty(qty - customer);

/** The price of a write-off in the books as they were and as they are; null where it isn't known. */
interface Pricing {
  was: Used;
  is: Used;
  before: Money | null;
  now: Money | null;
}

/**
 * Plays the records of one material twice, from a moment that both have in common: as they `were`, and
 * as they `are` now that one of the past has changed. Where the books are the same to a record, it did
 * what it says; elsewhere it does what it would have done, had it been entered then.
 */
class Replay {
  private readonly before: Books;
  private readonly now: Books;
  private readonly old: ReadonlyMap<string, StockRecord>;
  /** Write-offs that stand no more, by their place in the order: a corrected one has taken it over. */
  private readonly replaced = new Map<string, Used>();
  /** There was no price at their place in the order, and they got one later. */
  private late: Pricing[] = [];
  /** They had a price, and wait for the next one that is known. */
  private unpriced: Used[] = [];

  constructor(
    start: Moment,
    private readonly were: readonly StockRecord[],
    private readonly card: Card,
    private readonly ground: Ground,
  ) {
    this.before = new Books(start, card.resource);
    this.now = new Books(start, card.resource);
    this.old = new Map(were.map(record => [record.id, record]));
  }

  run(are: readonly StockRecord[]): Replayed {
    const standing = new Set(are.map(({id}) => id));
    const gone = this.were.filter(({id}) => !standing.has(id));
    for (const record of gone) if (record.kind === 'used') this.replaced.set(record.at, record);
    const all = [...are, ...gone].sort(inOrder);
    const played: Replayed['changed'] = [];
    for (const record of all) {
      this.priceUntil(record.at);
      const was = this.old.get(record.id);
      const is = standing.has(record.id) ? this.again(record) : null;
      if (was) this.before.enter(was);
      if (!is) continue;
      this.now.enter(is);
      if (is !== record) played.push([record, is]);
      if (is.kind === 'brought' && is.part === 'own') this.priceNext(is.at);
    }
    this.priceUntil(END);
    const average = this.averageNow();
    for (const record of this.unpriced) record.cost = costOf(ownOf(record), average);
    this.shareAgain(are, played);
    return {
      average,
      changed: played.filter(([record, is]) => !isSame(record, is)),
      owing: this.owing(),
    };
  }

  private again(record: StockRecord): StockRecord {
    if (record.kind === 'moved') return this.move(record);
    return record.kind === 'used' ? this.use(record) : record;
  }

  /** The books of its card, as they were and as they are when the record is entered. */
  private booksOf(record: StockRecord): [was: CardBooks, is: CardBooks] {
    return [this.before.of(record, record.at), this.now.of(record, record.at)];
  }

  /** Whether the place held the same when the record was entered. */
  private isAsBefore(record: StockRecord, place: Place): boolean {
    if (!this.old.has(record.id)) return false;
    const [was, is] = this.booksOf(record).map(books => books.at(place)) as [PlaceQty, PlaceQty];
    return was.own === is.own && was.customer === is.customer;
  }

  private move(record: Moved): Moved {
    const {from, asked} = record;
    if (this.isAsBefore(record, from) || this.ground.isCrews(record)) return record;
    const [, now] = this.booksOf(record);
    const free = now.at(from).own - now.heldAt(from).own;
    return {...record, qty: roundQty(Math.min(asked, Math.max(0, free)))};
  }

  private use(record: Used): Used {
    const {id, place, at} = record;
    const isAsBefore = place === null ? this.old.has(id) : this.isAsBefore(record, place);
    const taken = isAsBefore ? record : {...record, ...this.take(record)};
    if (this.card.isReusable) return taken;
    const prices = this.pricesAt(record, at);
    const isLate = record.priced !== null && !(prices.before && prices.now);
    if (!isLate && taken === record && prices.before === prices.now) return record;
    const was = this.earlier(record) ?? record;
    const pricing = {was, is: {...taken}, ...prices};
    if (isLate) this.late.push(pricing);
    else this.price(pricing);
    return pricing.is;
  }

  /** The write-off as it was, be it in another version. */
  private earlier({id, at}: Used): Used | undefined {
    return (this.old.get(id) as Used | undefined) ?? this.replaced.get(at);
  }

  private pricesAt(record: Used, at: string): Pick<Pricing, 'before' | 'now'> {
    return {
      before: this.earlier(record) ? this.before.of(record, at).average : null,
      now: this.now.of(record, at).average,
    };
  }

  private price({was, is, before, now}: Pricing): void {
    const [ownBefore, own] = [ownOf(was), ownOf(is)];
    const stood = this.old.has(was.id);
    if (stood && own === ownBefore && now === before) {
      is.cost = was.cost;
      return;
    }
    const isUnknown = stood && before === null && now === null;
    if (now === null && !isUnknown) {
      is.cost = 0;
      if (was.cost > 0 && own > 0) this.unpriced.push(is);
      return;
    }
    // What the records don't explain stays in the cost: other devices know other purchases.
    const unexplained =
      (before !== null || isUnknown) && was.cost > 0 && ownBefore > 0
        ? ((was.cost - costOf(ownBefore, before ?? 0)) * own) / ownBefore
        : 0;
    is.cost = Math.max(0, nearestKopeck(costOf(own, now ?? 0) + unexplained));
  }

  private priceUntil(at: string): void {
    if (this.late.length === 0) return;
    const isDue = ({was}: Pricing) => was.priced! < at;
    const due = this.late.filter(isDue).sort((a, b) => (a.was.priced! < b.was.priced! ? -1 : 1));
    this.late = this.late.filter(pricing => !isDue(pricing));
    for (const {was, is, before, now} of due) {
      const then = this.pricesAt(was, was.priced!);
      this.price({was, is, before: before || then.before, now: now || then.now});
    }
  }

  private priceNext(at: string): void {
    this.unpriced = this.unpriced.filter(record => {
      const price = this.now.of(record, at).average;
      if (price === null) return true;
      record.cost = costOf(ownOf(record), price);
      record.priced = at;
      return false;
    });
  }

  private take(record: Used): PlaceQty {
    const {place, qty} = record;
    if (place === null) return {own: 0, customer: 0};
    const [, now] = this.booksOf(record);
    const {own: objectOwn, customer: objectCustomer} = now.at(place);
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
    const {own: reservedOwn, customer: reservedCustomer} = now.heldAt(place);
    const taken = allocateWriteoff({...lying, reservedOwn, reservedCustomer}, qty);
    return {customer: taken.customer, own: taken.objectOwn};
  }

  /** What has become of the average that the card has recorded. */
  private averageNow(): Money {
    const recorded = this.card.average;
    const [was, is] = [this.before.atEnd().average, this.now.atEnd().average];
    // Material that was used has been bought somewhere: the last known price is better than none.
    if (is === null) return this.card.isReusable ? 0 : recorded;
    return was === null ? is : Math.max(0, recorded + is - was);
  }

  private shareAgain(are: readonly StockRecord[], played: Replayed['changed']): void {
    const [before, now] = [this.before.atEnd().shares, this.now.atEnd().shares];
    for (const record of are) {
      if (record.kind !== 'served' || record.joined) continue;
      const share = now.get(record.place)!;
      const was = this.old.has(record.id) ? before.get(record.place)! : record.cost;
      if (share === was) continue;
      // The card may have had another resource when the use was entered.
      const cost = was > 0 ? nearestKopeck((record.cost * share) / was) : share;
      played.push([record, {...record, cost}]);
    }
  }

  /** Write-offs and moves make do with what lies there, but crews keep what they hold or have used. */
  private owing(): Replayed['owing'] {
    const [before, now] = [this.before.atEnd(), this.now.atEnd()];
    for (const place of now.objects()) {
      const [was, is, held] = [before.at(place), now.at(place), now.heldAt(place)];
      for (const part of ['own', 'customer'] as const) {
        const qty = roundQty(held[part] - is[part]);
        if (qty > 0 && is[part] < was[part]) return {place, qty};
      }
    }
    return null;
  }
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
  return new Replay(start, were, card, ground).run(are);
}

/** What the average has become by these records, and what a reusable one costs each object. */
export function play(
  start: Moment,
  records: readonly StockRecord[],
  resource: number,
): Pick<CardBooks, 'average' | 'shares'> {
  const books = new Books(start, resource);
  for (const record of [...records].sort(inOrder)) books.enter(record);
  return books.atEnd();
}
