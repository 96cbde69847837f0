import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasAny, hasLive} from '#/db/has-rows';
import {materials, stockMoves} from '#/db/schema/ledger';
import {formatQty, roundQty} from '#/domain';
import type {GivenEntry, GivenSource} from '#/ledger/crews/reserve';
import {addGiven, givenRowsOf, reserveOfPerson, sharesOfPerson} from '#/ledger/crews/reserve';
import {changePast} from '#/ledger/past/corrections';
import {hadOtherDevice} from '#/ledger/stock/elsewhere';
import {usedBefore} from '#/ledger/stock/materials';
import {insertMove} from '#/ledger/stock/moves';
import {freeOwn} from '#/ledger/stock/places';
import {uuid5} from '#/sync/name-ids';
import type {GiveLine, Handover} from './handover-rows';
import {listHandovers} from './handover-rows';

/** What the books need of a handover. Each step here is part of the caller's transaction. */
type Bookable = Pick<
  Handover,
  'id' | 'space' | 'member_id' | 'object_id' | 'source_object_id' | 'parsed' | 'created_at'
>;

type Entry = Omit<GivenEntry, 'member_id' | 'object_id' | 'ref_id'>;

interface Booking {
  /** What the ids of its given rows and its moves are named after. */
  row: string;
  move: string;
  source: 'handover' | 'cancel';
}

const GIVE: Booking = {row: 'given', move: 'handover-move', source: 'handover'};
const REVERSAL: Booking = {row: 'given-cancel', move: 'handover-unmove', source: 'cancel'};
const GIVE_AGAIN: Booking = {row: 'given-again', move: 'handover-move-again', source: 'handover'};

export const FLOAT_ERROR = 1e-9;

export function handoverMoveId(space: string, handoverId: string, line: number): string {
  return uuid5(space, `${GIVE.move}:${handoverId}:${line}`);
}

/** All that the sync brings of a give that was cancelled after the copy in which it still waits. */
export function wasCarriedBack(db: Database, {id, space}: Bookable): boolean {
  return hasAny(db, stockMoves, eq(stockMoves.id, uuid5(space, `${REVERSAL.move}:${id}:0`)));
}

const isBooked = (db: Database, id: string, source: GivenSource) =>
  givenRowsOf(db, id, source).length > 0;

/**
 * Each device has a warehouse of its own, and material goes back to the one that it came from: only the
 * device that gave it carries it, and the others hear of the move. Till then it lies on the object.
 */
export function wasGivenHere(db: Database, {id, space}: Pick<Bookable, 'id' | 'space'>): boolean {
  if (!hadOtherDevice(db)) return true;
  const move = eq(stockMoves.id, handoverMoveId(space, id, 0));
  return hasAny(db, stockMoves, and(move, eq(stockMoves.elsewhere, false)));
}

type Holder = Pick<Bookable, 'member_id' | 'object_id'>;

type Return = Holder & Pick<Bookable, 'created_at'>;

/** Of the gives that went before it by the server's clock: each device has to find the same one, whenever it hears. */
function lastFromWarehouse(db: Database, back: Return, materialId: string) {
  const returnedAt = Date.parse(back.created_at);
  return listHandovers(db, {memberId: back.member_id, objectId: back.object_id}).find(
    ({id, kind, source_object_id, rev, created_at}) =>
      kind === 'give' &&
      !source_object_id &&
      rev > 0 &&
      Date.parse(created_at) <= returnedAt &&
      givenRowsOf(db, id, 'handover').some(row => row.material_id === materialId),
  );
}

/** Of several gives the last one tells. */
export function isReturnedHere(db: Database, back: Return, materialId: string): boolean {
  if (!hadOtherDevice(db)) return true;
  const last = lastFromWarehouse(db, back, materialId);
  return last !== undefined && wasGivenHere(db, last);
}

/** What was given from the object itself belongs to no device's warehouse. */
export const staysOnObject = (db: Database, back: Return, materialId: string): boolean =>
  hadOtherDevice(db) && !lastFromWarehouse(db, back, materialId);

/** Changes the crew's reserve, and carries the material from or to this device's warehouse if asked to. */
function book(
  db: Database,
  handover: Bookable,
  entry: Entry,
  isCarried: boolean,
  date: string,
  deps: ServiceDeps,
) {
  const {id: ref_id, member_id, object_id} = handover;
  const {material_id, qty, move_id} = entry;
  // First, or a move back would find the material reserved. What stays there may have been used meanwhile.
  changePast(db, move_id ? [] : usedBefore(db, [entry]), deps, () => {
    addGiven(db, {...entry, member_id, object_id, ref_id}, deps.now());
    return {stands: [entry.id]};
  });
  if (!move_id || !isCarried || hasAny(db, stockMoves, eq(stockMoves.id, move_id))) return;
  const way = qty > 0 ? {to_object_id: object_id} : {from_object_id: object_id};
  // Another device may have used what lay free there meanwhile.
  const lying = qty > 0 ? qty : Math.min(-qty, freeOwn(db, material_id, object_id));
  if (lying <= 0) return;
  const move = {material_id, ...way, qty: lying, move_date: date};
  // The card may have been marked reusable while the crew held the material, or the object deleted.
  insertMove(db, move, {now: () => deps.now(), newId: () => move_id}, {agreed: true});
}

/** The server goes on naming a card that was merged away; the rows of its gives have followed the merge. */
function presentCard(db: Database, {member_id, object_id}: Holder, materialId: string): string {
  if (hasLive(db, materials, eq(materials.id, materialId))) return materialId;
  for (const {id, space, parsed} of listHandovers(db, {memberId: member_id, objectId: object_id})) {
    const line = parsed.findIndex(({material_id}) => material_id === materialId);
    const rowId = uuid5(space, `${GIVE.row}:${id}:${line}`);
    const booked = givenRowsOf(db, id, 'handover').find(row => row.id === rowId);
    if (booked) return booked.material_id;
  }
  return materialId;
}

function bookLines(
  db: Database,
  give: Bookable,
  {row, move, source}: Booking,
  isCarried: boolean,
  date: string,
  deps: ServiceDeps,
): void {
  const {id, space, source_object_id} = give;
  const sign = source === 'cancel' ? -1 : 1;
  give.parsed.forEach(({material_id: named, part, qty}, line) => {
    const material_id = presentCard(db, give, named);
    const ids = {
      id: uuid5(space, `${row}:${id}:${line}`),
      move_id: source_object_id ? null : uuid5(space, `${move}:${id}:${line}`),
    };
    book(db, give, {...ids, material_id, part, qty: sign * qty, source}, isCarried, date, deps);
  });
}

/** `isOurs` for one that this device makes. */
export function bookGive(
  db: Database,
  give: Bookable,
  date: string,
  deps: ServiceDeps,
  isOurs = !hadOtherDevice(db),
): void {
  if (!isBooked(db, give.id, 'handover')) bookLines(db, give, GIVE, isOurs, date, deps);
}

/** At most once, and only a give that was booked. */
export function reverseGive(db: Database, give: Bookable, date: string, deps: ServiceDeps): void {
  if (!isBooked(db, give.id, 'handover') || isBooked(db, give.id, 'cancel')) return;
  bookLines(db, give, REVERSAL, wasGivenHere(db, give), date, deps);
}

/** For a give that the crew has received although the phone had reversed it. Its ids make it happen once. */
export function restoreGive(db: Database, give: Bookable, date: string, deps: ServiceDeps): void {
  if (!isBooked(db, give.id, 'cancel')) return;
  bookLines(db, give, GIVE_AGAIN, wasGivenHere(db, give), date, deps);
}

/** Own material goes to the warehouse; the customer's stays on his object and is only released. */
export function applyReturn(db: Database, back: Bookable, date: string, deps: ServiceDeps): void {
  const {id, space} = back;
  if (isBooked(db, id, 'return')) return;
  let row = 0;
  for (const line of back.parsed) {
    const material_id = presentCard(db, back, line.material_id);
    for (const {member_id, part, qty} of returnedParts(db, back, {...line, material_id})) {
      const ids = {
        id: uuid5(space, `given-return:${id}:${row}`),
        move_id: part === 'own' ? uuid5(space, `handover-return-move:${id}:${row}`) : null,
      };
      const entry = {...ids, material_id, part, qty: -qty, source: 'return' as const};
      book(db, {...back, member_id}, entry, isReturnedHere(db, back, material_id), date, deps);
      row++;
    }
  }
}

/** A return takes own material first, and that of this crew: the server counts the same person's by their own. */
function returnedParts(db: Database, back: Bookable, {material_id, name, qty}: GiveLine) {
  const held = reserveOfPerson(db, back.object_id, material_id, back.member_id);
  const total = roundQty(held.own + held.customer);
  if (qty > total + FLOAT_ERROR) {
    throw new DomainError(
      `Возврат «${name || 'материал'}» ${formatQty(qty)} больше выданного этой бригаде (${formatQty(total)}) - проверьте передачи`,
    );
  }
  const own = roundQty(Math.min(qty, held.own));
  const customer = roundQty(Math.min(qty - own, held.customer));
  const parts = [
    {part: 'customer', qty: customer},
    {part: 'own', qty: own},
  ] as const;
  return parts.flatMap(({part, qty}) =>
    sharesOfPerson(db, back.object_id, material_id, back.member_id, part, qty).map(share => ({
      ...share,
      part,
    })),
  );
}
