import type {Money, Quantity} from '#/domain';
import {
  allocateGiven,
  allocateObjectOnly,
  allocateWriteoff,
  mapById,
  nearestKopeck,
  roundQty,
} from '#/domain';
import type {NeededFor} from '#/ledger/crews/carried-material';
import type {PlaceQty} from '#/ledger/stock/places';
import type {CardBooks, Moment} from './books';
import {Books, NOTHING} from './books';
import {Loans} from './loans';
import type {Moved, Place, StockRecord, Used} from './records';
import {inOrder, ownOf} from './records';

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
  /** What the work or write-off needs for which it was carried, if it was for one: it comes and goes with that. */
  neededFor: (record: Moved) => NeededFor | undefined;
  /** What a crew had been handed there of what it used. */
  handed: (record: Used) => PlaceQty;
}

export interface Replayed {
  average: Money;
  /** The records that do or cost something else than before, as they are now. */
  changed: [was: StockRecord, is: StockRecord][];
  /** Where less is left than has to lie there. */
  owing: {place: Place; qty: Quantity} | null;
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
  private loans: Loans = new Loans([]);

  constructor(
    start: Moment,
    private readonly were: readonly StockRecord[],
    private readonly card: Card,
    private readonly ground: Ground,
  ) {
    this.before = new Books(start, card.resource);
    this.now = new Books(start, card.resource);
    // What crews hold is only ever added to.
    const old = were.filter(({kind}) => kind !== 'held');
    this.old = mapById(old);
  }

  run(are: readonly StockRecord[]): Replayed {
    const standing = new Set(are.map(({id}) => id));
    const gone = this.were.filter(({id}) => !standing.has(id));
    for (const record of gone) if (record.kind === 'used') this.replaced.set(record.at, record);
    const all = [...are, ...gone].sort(inOrder);
    this.loans = new Loans(all);
    const played: Replayed['changed'] = [];
    for (const record of all) {
      const was = record.kind === 'held' ? record : this.old.get(record.id);
      const is = standing.has(record.id) ? this.again(record) : null;
      const isAsSaid = this.isAsBefore(record, null) && this.isOwedAsBefore(record);
      if (was) this.enter(this.before, was);
      if (!is) continue;
      this.enter(this.now, is, isAsSaid);
      if (is !== record || is.kind === 'used') played.push([record, is]);
    }
    this.shareAgain(are, played);
    return {
      average: this.averageNow(),
      changed: played
        .map(([record, is]): [StockRecord, StockRecord] => {
          return [record, is.kind === 'used' ? this.priceOf(this.taken(is)) : is];
        })
        .filter(([record, is]) => !isSame(record, is)),
      owing: this.owing(),
    };
  }

  /** A write-off took what lay there; the rest of what it has taken of the object came later. */
  private enter(books: Books, record: StockRecord, isAsSaid = true): void {
    if (record.kind !== 'used' || record.place === null || this.ground.isCrewObject(record.place)) {
      return books.enter(record, NOTHING, isAsSaid);
    }
    const card = books.of(record, record.at);
    const lay = card.at(record.place);
    const isThere = ({own, customer}: PlaceQty) => record.own <= own && record.customer <= customer;
    if (isThere(lay) && this.ground.isCrews(record)) return books.enter(record);
    const free = this.freeFor(record, card, record.place);
    const own = Math.min(record.own, free.own);
    const customer = Math.min(record.customer, free.customer);
    const late = {
      own: roundQty(record.own - own),
      customer: roundQty(record.customer - customer),
    };
    books.enter({...record, own, customer}, late);
  }

  private taken(is: Used): Used {
    return {...is, ...this.now.taken.get(is.id)!};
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

  private isOwedAsBefore(record: StockRecord): boolean {
    const [was, is] = this.booksOf(record);
    return was.owes() === is.owes();
  }

  /** What crews have given back since was there to be taken: it may have gone to the shop, and this not. */
  private freeFor(record: StockRecord, card: CardBooks, place: Place): PlaceQty {
    const [lying, held] = [card.at(place), card.heldAt(place)];
    const back = this.loans.backAfter(record, place);
    const free = (part: keyof PlaceQty) => {
      const lent = place === null ? -back[part] : Math.max(0, held[part] - back[part]);
      return Math.max(0, roundQty(lying[part] - lent));
    };
    return {own: free('own'), customer: free('customer')};
  }

  private move(record: Moved): Moved {
    const {from, asked, elsewhere} = record;
    const isUnknown = from === null && elsewhere === 1;
    const needed = this.ground.neededFor(record);
    const isSettled =
      !needed || (needed.qty > 0 === record.qty > 0 && this.isAsBefore(record, record.to));
    if (isUnknown || (isSettled && this.isAsBefore(record, from))) return record;
    // What comes back from a crew is what is left there.
    if (!this.loans.isReturn(record) && this.ground.isCrews(record)) return record;
    const [, now] = this.booksOf(record);
    // What lies there itself is used first.
    const lies = needed?.at === record.at && record.to ? now.freeAt(record.to).own : 0;
    const lacks = needed ? Math.max(0, roundQty(needed.qty - lies)) : asked;
    return {...record, qty: Math.min(asked, this.freeFor(record, now, from).own, lacks)};
  }

  private use(record: Used): Used {
    const {id, place} = record;
    const isAsBefore = place === null ? this.old.has(id) : this.isTakenAsBefore(record);
    const taken = isAsBefore ? record : this.takeAgain(record);
    const was = this.earlier(record) ?? record;
    // Till the books tell a price, it costs what it did.
    const [ownBefore, own] = [ownOf(was), ownOf(taken)];
    const share = ownBefore > 0 ? nearestKopeck((was.cost * own) / ownBefore) : 0;
    const cost = own === ownBefore ? was.cost : share;
    return cost === taken.cost ? taken : {...taken, cost};
  }

  private isTakenAsBefore(record: Used): boolean {
    if (!this.isAsBefore(record, record.place)) return false;
    const [, now] = this.booksOf(record);
    const free = now.freeAt(record.place);
    // Then it counts what the warehouse had.
    const isLate = (part: keyof PlaceQty) => record[part] > free[part];
    if (isLate('own') || isLate('customer')) return this.isAsBefore(record, null);
    const fromWarehouse = roundQty(ownOf(record) - record.own);
    if (free.own === 0 || fromWarehouse <= Math.max(0, now.at(null).own) || record.elsewhere)
      return true;
    // Another device had brought it there by then, of which this one has heard only later.
    return this.ground.isCrewObject(record.place) || this.ground.isCrews(record);
  }

  /** The write-off as it was, be it in another version. */
  private earlier({id, at}: Used): Used | undefined {
    return (this.old.get(id) as Used | undefined) ?? this.replaced.get(at);
  }

  private priceOf(is: Used): Used {
    if (this.card.isReusable) return is;
    const {sum, late, priced, isTold} = this.now.costs.get(is.id)!;
    const was = this.earlier(is);
    const before = was && this.before.costs.get(was.id)!;
    // Another device's use has the price of its warehouse, unless it was the one that these books told.
    const isToldHere = before && (!isTold || (before.isTold && is.priced === null));
    if (is.elsewhere && is.cost > 0 && !isToldHere) return is;
    if (!before) return {...is, cost: nearestKopeck(sum), priced};
    if (ownOf(was) === ownOf(is) && nearestKopeck(before.sum) === nearestKopeck(sum)) {
      return {...is, cost: was.cost};
    }
    // What two prices don't explain stays in the cost of what lay there: other devices know other purchases.
    const isOwn = this.before.taken.get(was.id)!.customer === was.customer;
    const lay = before.isTold && isTold && isOwn ? roundQty(ownOf(was) - before.late) : 0;
    const unexplained = was.cost - nearestKopeck(before.sum);
    const left = was.cost > 0 && lay > 0 ? (unexplained * (ownOf(is) - late)) / lay : 0;
    return {...is, cost: Math.max(0, nearestKopeck(sum + left)), priced};
  }

  private takeAgain(record: Used): Used {
    const taken = {...record, ...this.take(record)};
    // Only its own device knows whether the warehouse has lacked what came to the object later.
    const said = record.elsewhere ? (this.earlier(record) ?? record) : this.stillThere(record);
    const customer = Math.min(record.qty, Math.max(taken.customer, said.customer));
    const own = Math.min(roundQty(record.qty - customer), Math.max(taken.own, said.own));
    return {...taken, customer, own};
  }

  /** Of what it took of its object, what it can take there again. */
  private stillThere(record: Used): PlaceQty {
    const {place} = record;
    if (place === null || this.ground.isCrewObject(place) || this.ground.isCrews(record)) {
      return NOTHING;
    }
    const [, now] = this.booksOf(record);
    const free = this.freeFor(record, now, place);
    return {
      own: Math.min(record.own, free.own),
      customer: Math.min(record.customer, free.customer),
    };
  }

  private take(record: Used): PlaceQty {
    const {place, qty} = record;
    if (place === null) return NOTHING;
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
      // An earlier correction may have left it something else, which the next one takes back.
      const handed = this.ground.handed(record);
      const took = [handed, record].find(({customer, own}) => roundQty(customer + own) >= qty);
      if (took) {
        const {customer, objectOwn} = allocateGiven(lying, took, qty);
        return {customer, own: objectOwn};
      }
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
    const isNew = this.now.atEnd().restarts > this.before.atEnd().restarts;
    return was === null || isNew ? is : Math.max(0, recorded + is - was);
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

/** What the average has become by these records, what each write-off costs, and what a reusable one each object. */
export function play(
  start: Moment,
  records: readonly StockRecord[],
  resource: number,
): Pick<CardBooks, 'average' | 'shares'> & Pick<Books, 'costs'> {
  const books = new Books(start, resource);
  for (const record of [...records].sort(inOrder)) books.enter(record);
  const {average, shares} = books.atEnd();
  return {average, shares, costs: books.costs};
}
