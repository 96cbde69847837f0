import type {Money, Quantity} from '#/domain';
import {applyIncoming, nearestKopeck, roundMoney, roundQty} from '#/domain';
import {amountToStore} from '#/ledger/limits';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';

/** An object; null is the warehouse. */
export type Place = string | null;
export type Places = Map<Place, PlaceQty>;

/** What one line of a purchase brings of the material. */
export interface Delivery {
  place: Place;
  part: keyof PlaceQty;
  qty: Quantity;
  price: Money;
}

export type BookedWriteoff = Pick<
  Writeoff,
  'id' | 'object_id' | 'qty' | 'customer_qty' | 'object_own_qty' | 'cost' | 'deleted_at'
>;

export type StockEvent = {at: string} & (
  | {kind: 'returned' | 'used'; writeoff: BookedWriteoff}
  | {kind: 'brought'; delivery: Delivery}
  | {kind: 'moved'; from: Place; to: Place; qty: Quantity}
);

/** One material: what the books hold now, and how it came to that. */
export interface History {
  /** Its write-offs cost nothing. */
  isReusable: boolean;
  places: Places;
  average: Money;
  /** What the average was before the events, if that is known. */
  startAverage: Money | null;
  /** In their order, without the purchase that is corrected. */
  events: readonly StockEvent[];
}

/** A purchase as it was entered and as it now stands; of a deleted one nothing does. */
export interface Correction {
  at: string;
  was: readonly Delivery[];
  is: readonly Delivery[];
}

/** What a purchase can't change: who holds what, and which objects stand by themselves. */
export interface Ground {
  reserved: (place: Place) => PlaceQty;
  isCrewObject: (place: Place) => boolean;
}

export interface Corrected {
  places: Places;
  average: Money;
  /** What changes of them. */
  writeoffs: (Pick<BookedWriteoff, 'id'> & Partial<BookedWriteoff>)[];
  /** What a crew object lacks for its write-offs. */
  short: Short | null;
}

interface Short {
  place: Place;
  qty: Quantity;
  /** The time of the first write-off that may want it; empty for any. */
  since: string;
}

/** The average price, and between which prices it must lie. */
interface Prices {
  average: Money;
  lowest: Money;
  highest: Money;
  /** Whether the corrected purchase, as it was entered, has a part in it. */
  isCorrected: boolean;
}

const NOTHING: PlaceQty = {own: 0, customer: 0};
const UNKNOWN = {lowest: 0, highest: Infinity, isCorrected: false};
/** Below it, the average of today says nothing about that of the purchase's day. */
const TELLING_SHARE = 0.01;

const within = (price: number, {lowest, highest}: Pick<Prices, 'lowest' | 'highest'>) =>
  Math.min(highest, Math.max(lowest, price));

/** The stock at one moment, in one version of the history. */
class Stock {
  prices: Prices | null;
  /** How much of the average still comes from that before the corrected purchase. */
  share = 1;
  private own = 0;
  /** All prices paid so far, also those of material that is used up. */
  private paid = {lowest: Infinity, highest: 0};

  constructor(
    readonly places: Places,
    average: Money | null,
  ) {
    this.prices = average === null ? null : {average, ...UNKNOWN};
    for (const {own} of places.values()) this.own = roundQty(this.own + own);
  }

  at(place: Place): PlaceQty {
    return this.places.get(place) ?? NOTHING;
  }

  add(place: Place, {own = 0, customer = 0}: Partial<PlaceQty>): void {
    const lying = this.at(place);
    this.own = roundQty(this.own + own);
    this.places.set(place, {
      own: roundQty(lying.own + own),
      customer: roundQty(lying.customer + customer),
    });
  }

  bring({place, part, qty, price}: Delivery, isCorrected = false): void {
    if (part === 'own') this.mix(qty, price, isCorrected);
    this.add(place, {[part]: qty});
  }

  private mix(qty: Quantity, price: Money, isCorrected: boolean): void {
    const {own, paid} = this;
    this.paid = {lowest: Math.min(paid.lowest, price), highest: Math.max(paid.highest, price)};
    if (own > 0 && this.prices) {
      const {average, lowest, highest} = this.prices;
      this.prices = {
        average: applyIncoming({qty: own, avgPrice: average}, qty, price).avgPrice,
        lowest: Math.min(lowest, price),
        highest: Math.max(highest, price),
        isCorrected: isCorrected || this.prices.isCorrected,
      };
      this.share *= own / (own + qty);
    } else {
      this.prices = {average: price, lowest: price, highest: price, isCorrected};
      this.share = 0;
    }
  }

  move(from: Place, to: Place, qty: Quantity): void {
    const carried = Math.min(qty, Math.max(0, this.at(from).own));
    this.add(from, {own: -carried});
    this.add(to, {own: carried});
  }

  /** The warehouse gives what the object doesn't. */
  use({object_id, qty}: BookedWriteoff, {own, customer}: PlaceQty, sign = 1): void {
    if (object_id) this.add(object_id, {own: -sign * own, customer: -sign * customer});
    this.add(null, {own: -sign * roundQty(qty - own - customer)});
  }

  /** What the events don't explain may come from material that by them was used up. */
  shiftAverage(by: number): void {
    if (!this.prices || by === 0) return;
    const lowest = Math.min(this.prices.lowest, this.paid.lowest);
    const highest = Math.max(this.prices.highest, this.paid.highest);
    const average = roundMoney(within(this.prices.average + by, {lowest, highest}));
    this.prices = {
      ...this.prices,
      average,
      lowest: Math.min(this.prices.lowest, average),
      highest: Math.max(this.prices.highest, average),
    };
  }
}

const takenFrom = ({object_id, object_own_qty, customer_qty}: BookedWriteoff): PlaceQty =>
  object_id ? {own: object_own_qty, customer: customer_qty} : NOTHING;

/** The places before the events; what an object can't have held lay in the warehouse. */
function placesBefore({places, events}: History, {was}: Correction, ground: Ground): Places {
  const stock = new Stock(new Map(places), null);
  for (const {place, part, qty} of was) stock.add(place, {[part]: -qty});
  for (const event of events) {
    if (event.kind === 'brought') {
      const {place, part, qty} = event.delivery;
      stock.add(place, {[part]: -qty});
    } else if (event.kind === 'moved') {
      stock.add(event.from, {own: event.qty});
      stock.add(event.to, {own: -event.qty});
    } else {
      stock.use(event.writeoff, takenFrom(event.writeoff), event.kind === 'used' ? -1 : 1);
    }
  }
  for (const [place, {own}] of stock.places) {
    if (!place || own >= 0 || ground.isCrewObject(place)) continue;
    stock.add(place, {own: -own});
    stock.add(null, {own});
  }
  return stock.places;
}

/** The prices of the two versions when a write-off took its material. */
interface Terms {
  was: Prices | null;
  is: Prices | null;
  /** What the corrected purchase had cost, once it was there. */
  corrected: readonly Money[];
}

/**
 * Plays the history as it was recorded and as it would have been with the corrected purchase, side
 * by side. What is the same in both stays as the books have it.
 */
class Replay {
  readonly was: Stock;
  readonly is: Stock;
  readonly writeoffs: Corrected['writeoffs'] = [];
  short: Corrected['short'] = null;
  private readonly isRepriced: boolean;
  private corrected: readonly Money[] = [];
  /** Of each version of a write-off, those of the versions before it first. */
  private readonly terms = new Map<string, Terms[]>();
  private readonly returned = new Map<string, Terms[]>();
  /** On a crew object a later purchase covers an earlier write-off: nothing else can. */
  private readonly toCome = new Stock(new Map(), null);

  constructor(
    private readonly history: History,
    start: Places,
    private readonly correction: Correction,
    private readonly ground: Ground,
    shift: number,
  ) {
    const {startAverage, events} = history;
    this.was = new Stock(new Map(start), startAverage);
    this.is = new Stock(new Map(start), startAverage);
    const prices = (lines: readonly Delivery[]) => [
      ...new Set(lines.filter(line => line.part === 'own').map(line => line.price)),
    ];
    const [before, after] = [prices(correction.was), prices(correction.is)];
    this.isRepriced = before.length > 0 && before.sort().join() !== after.sort().join();

    const corrected = events.findIndex(event => event.at >= correction.at);
    const first = corrected < 0 ? events.length : corrected;
    for (const event of events.slice(0, first)) this.play(event);
    this.correct(shift);
    this.corrected = before;
    const later = events.slice(first);
    for (const event of later) {
      if (event.kind === 'brought') this.expect(event.delivery, 1);
    }
    for (const event of later) this.play(event);
  }

  private correct(shift: number): void {
    for (const [stock, lines] of [
      [this.was, this.correction.was],
      [this.is, this.correction.is],
    ] as const) {
      stock.shiftAverage(shift);
      stock.share = 1;
      for (const line of lines) stock.bring(line, true);
    }
  }

  private expect({place, part, qty}: Delivery, sign: number): void {
    if (this.ground.isCrewObject(place)) this.toCome.add(place, {[part]: sign * qty});
  }

  private play(event: StockEvent): void {
    const {was, is} = this;
    if (event.kind === 'brought') {
      this.expect(event.delivery, -1);
      for (const stock of [was, is]) stock.bring(event.delivery);
    } else if (event.kind === 'moved') {
      for (const stock of [was, is]) stock.move(event.from, event.to, event.qty);
    } else if (event.kind === 'returned') {
      this.giveBack(event.at, event.writeoff);
    } else {
      this.use(event.at, event.writeoff);
    }
  }

  private giveBack(at: string, writeoff: BookedWriteoff): void {
    for (const stock of [this.was, this.is]) stock.use(writeoff, takenFrom(writeoff), -1);
    const terms = this.terms.get(writeoff.id);
    if (terms) this.returned.set(versionKey(at, writeoff), terms);
  }

  private use(at: string, writeoff: BookedWriteoff): void {
    const {was, is} = this;
    const former = this.returned.get(versionKey(at, writeoff)) ?? [];
    const terms = [...former, {was: was.prices, is: is.prices, corrected: this.corrected}];
    this.terms.set(writeoff.id, terms);
    const taken = takenFrom(writeoff);
    const again = writeoff.deleted_at ? taken : this.takeAgain(writeoff, taken);
    was.use(writeoff, taken);
    is.use(writeoff, again);
    if (writeoff.deleted_at) return;
    const cost = this.history.isReusable
      ? writeoff.cost
      : costAgain(writeoff, again.customer, termsOf(writeoff, terms), this.isRepriced);
    const changed = {
      ...(again.customer !== taken.customer && {customer_qty: again.customer}),
      ...(again.own !== taken.own && {object_own_qty: again.own}),
      ...(cost !== writeoff.cost && {cost}),
    };
    if (Object.keys(changed).length > 0) this.writeoffs.push({id: writeoff.id, ...changed});
  }

  /** What a write-off takes on its object: as much as before, more of what is new, less of what is gone. */
  private takeAgain({object_id: place, qty}: BookedWriteoff, taken: PlaceQty): PlaceQty {
    if (!place) return taken;
    const [before, after, toCome] = [this.was.at(place), this.is.at(place), this.toCome.at(place)];
    if (before.own === after.own && before.customer === after.customer) return taken;
    const reserved = this.ground.reserved(place);
    const take = (part: keyof PlaceQty, needed: Quantity, lost: Quantity) => {
      const gained = after[part] - before[part];
      const free = Math.max(0, after[part] + toCome[part] - reserved[part]);
      const kept = taken[part] - Math.min(Math.max(0, -gained), Math.max(0, taken[part] - free));
      const more = Math.min(Math.max(0, gained) + lost, Math.max(0, free - kept));
      return roundQty(Math.min(needed, kept + more));
    };
    const customer = take('customer', qty, 0);
    const own = take('own', qty - customer, Math.max(0, taken.customer - customer));
    const short = roundQty(taken.own + taken.customer - own - customer);
    if (short <= 0 || !this.ground.isCrewObject(place)) return {own, customer};
    this.short ??= {place, qty: short, since: this.correction.at};
    return {own: roundQty(own + short), customer};
  }
}

/** An edit gives a write-off back and books it again at one moment; an unchanged one keeps its price. */
const versionKey = (at: string, {object_id, qty, customer_qty}: BookedWriteoff) =>
  `${at} ${object_id} ${qty} ${customer_qty}`;

/**
 * Beside a line whose quantity was changed, an edit gave this one the price of its own day as well.
 * Where several prices explain the cost, the first was kept.
 */
function termsOf(writeoff: BookedWriteoff, possible: readonly Terms[]): Terms {
  const own = ownQty(writeoff);
  const off = ({was}: Terms) => Math.abs(writeoff.cost - own * (was?.average ?? 0));
  const least = Math.min(...possible.map(off));
  // Averages are whole kopecks.
  return possible.find(terms => off(terms) <= least + own + 1)!;
}

const ownQty = ({qty, customer_qty}: BookedWriteoff) => roundQty(qty - customer_qty);

const costOf = (own: Quantity, price: number) => amountToStore(nearestKopeck(own * price));

/**
 * Before its quantity was corrected, more of the purchase may have lain there: then its price is in a
 * cost that those of the others don't explain.
 */
function hasTrace(price: number, {lowest, highest}: Prices, corrected: readonly Money[]): boolean {
  if (price < lowest) return corrected.some(paid => paid <= price);
  return price > highest && corrected.some(paid => paid >= price);
}

/** Own material keeps its price, unless that of the purchase was corrected and had gone into it. */
function costAgain(
  writeoff: BookedWriteoff,
  customer: Quantity,
  {was, is, corrected}: Terms,
  isRepriced: boolean,
): Money {
  const {qty, cost} = writeoff;
  const ownBefore = ownQty(writeoff);
  const own = roundQty(qty - customer);
  const price = ownBefore > 0 ? cost / ownBefore : (is?.average ?? 0);
  if (isRepriced && was && is && (was.isCorrected || hasTrace(price, was, corrected))) {
    const expected = ownBefore * was.average;
    const isAtAverage = Math.abs(cost - expected) <= Math.max(1, expected / 100);
    return costOf(own, isAtAverage ? is.average : within(price, is));
  }
  return own === ownBefore ? cost : costOf(own, price);
}

/**
 * The books of one material as if a purchase had been entered in the first place as it now stands.
 * A refusal is left to the caller: see `short`.
 */
export function replay(history: History, correction: Correction, ground: Ground): Corrected {
  const start = placesBefore(history, correction, ground);
  const play = (shift: number) => new Replay(history, start, correction, ground, shift);
  let played = play(0);
  // Two materials that were merged, say, had averages that these events don't explain.
  const unexplained = history.average - (played.was.prices?.average ?? 0);
  if (unexplained !== 0 && played.was.share >= TELLING_SHARE) {
    played = play(unexplained / played.was.share);
  }
  const {was, is, writeoffs} = played;
  const places = placesAfter(history.places, played, ground);
  return {
    places,
    average: averageAfter(history.average, was.prices, is.prices),
    writeoffs,
    short: played.short ?? newlyOwing(history.places, places, ground),
  };
}

/** A write-off older than the purchase may count on it, since another one was deleted or cut. */
function newlyOwing(before: Places, after: Places, {isCrewObject}: Ground): Short | null {
  for (const [place, now] of after) {
    if (!isCrewObject(place)) continue;
    const was = before.get(place) ?? NOTHING;
    for (const part of ['own', 'customer'] as const) {
      const qty = roundQty(-now[part]);
      if (qty > 0 && now[part] < was[part]) return {place, qty, since: ''};
    }
  }
  return null;
}

function averageAfter(recorded: Money, was: Prices | null, is: Prices | null): Money {
  // Without a purchase the last known price is better than none.
  if (!is) return recorded;
  if (!was || was.average === recorded) return is.average;
  return roundMoney(within(recorded + is.average - was.average, is));
}

/** Crews keep what they hold, and no object owes: the warehouse does. */
function placesAfter(
  recorded: Places,
  {was, is}: Replay,
  {reserved, isCrewObject}: Ground,
): Places {
  const after = new Stock(new Map(recorded), null);
  for (const place of new Set([...was.places.keys(), ...is.places.keys()])) {
    const [before, now] = [was.at(place), is.at(place)];
    const change = {own: now.own - before.own, customer: now.customer - before.customer};
    after.add(place, change);
    if (!place || change.own >= 0 || isCrewObject(place)) continue;
    const lack = roundQty(Math.min(-change.own, reserved(place).own - after.at(place).own));
    if (lack <= 0) continue;
    after.add(place, {own: lack});
    after.add(null, {own: -lack});
  }
  return after.places;
}
