import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment, stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {stockMoves} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {checkMove, isIsoDate, roundQty} from '#/domain';
import {CARRIED_MOVE, isCarriedForCrew} from '#/ledger/crews/carried-material';
import {NO_MOVES} from '#/ledger/crews/links';
import {HANDOVER_MOVE, isHandoverMove} from '#/ledger/crews/reserve';
import {isObjectShared} from '#/ledger/crews/sharing';
import {repaidObjects} from '#/ledger/crews/terms';
import {qtyToStore} from '#/ledger/limits';
import {placeToStore} from '#/ledger/objects/place-to-store';
import {changePast} from '#/ledger/past/corrections';
import {placesAfter, placesBefore} from '#/ledger/past/history';
import {placeInOrder} from '#/ledger/past/records';
import {putInTrash} from '#/ledger/trash/trash';
import {orFromThere} from './elsewhere';
import {getMaterialOrThrow, usedBefore} from './materials';
import type {PlaceId} from './places';
import {addToPlace, freeOwn, samePlace} from './places';
import {movableStock} from './warehouse';

export type StockMove = typeof stockMoves.$inferSelect;

export interface MoveInput {
  material_id: string;
  from_object_id?: string | null;
  to_object_id?: string | null;
  qty: Quantity;
  move_date: string;
}

const WRONG_DATE = 'Некорректная дата перемещения';

export const THROUGH_WAREHOUSE =
  'Между объектом бригады и личным объектом перемещать нельзя. Переместите через склад.';

/** Why nothing ever goes from the one place to the other; null where it may. */
export function refusedWay(db: Database, from: PlaceId, to: PlaceId): string | null {
  const repaid = repaidObjects(db);
  // What an owner repays can't take the way through the warehouse either.
  if (repaid.get(from) !== repaid.get(to)) return NO_MOVES;
  const isMixed = from && to && isObjectShared(db, from) !== isObjectShared(db, to);
  return isMixed ? THROUGH_WAREHOUSE : null;
}

function assertPlaces(db: Database, from: PlaceId, to: PlaceId): void {
  if (samePlace(from, to)) throw new DomainError('Откуда и куда - одно и то же место');
  const refusal = refusedWay(db, from, to);
  if (refusal) throw new DomainError(refusal);
}

/** Only the other device knows what lies in its warehouse. */
const isKnown = (place: PlaceId, elsewhere: boolean) => Boolean(place) || !elsewhere;

function assertMovable(available: Quantity, qty: Quantity, orElse = () => ''): void {
  try {
    checkMove(available, qty);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    // The calculation tells its number with a point.
    throw new DomainError(error.message.replace('.', ',') + orElse());
  }
}

export const TOOL_STAYS = 'Многоразовое не перемещается - оно «используется» на объектах';

export interface MoveHistory extends Partial<
  Pick<StockMove, 'created_at' | 'elsewhere' | 'entered_at'>
> {
  agreed?: boolean;
}

/**
 * Carries own material to another place; card and costs stay. What lies on a deleted object can only
 * leave it. With `agreed` the move follows a handover, and the books have no say in it. Part of the
 * caller's transaction.
 */
export function insertMove(
  db: Database,
  input: MoveInput,
  deps: ServiceDeps,
  {agreed = false, elsewhere = false, entered_at = null, created_at}: MoveHistory = {},
): string {
  const {material_id, from_object_id: from, to_object_id: to, move_date} = input;
  if (!isIsoDate(move_date)) throw new DomainError(WRONG_DATE);
  assertPlaces(db, from, to);
  if (!agreed) placeToStore(db, to);
  const material = getMaterialOrThrow(db, material_id);
  const free = isKnown(from, elsewhere) ? freeOwn(db, material_id, from) : Infinity;
  const lacking = roundQty(input.qty);
  assertMovable(free, lacking, () =>
    orFromThere(db, {from, to}, {...material, lacking}, {take: 'переместите'}),
  );
  const qty = qtyToStore(roundQty(input.qty));
  if (material.is_reusable && !agreed) {
    throw new DomainError(TOOL_STAYS);
  }
  addToPlace(db, material_id, from, {own: -qty}, deps);
  addToPlace(db, material_id, to, {own: qty}, deps);
  const move = {
    ...stamp(deps),
    ...(created_at && {created_at}),
    material_id,
    from_object_id: from || null,
    to_object_id: to || null,
    qty,
    move_date,
    elsewhere,
    entered_at,
  };
  db.insert(stockMoves).values(move).run();
  return move.id;
}

/** What was used on an object before it came there is made good by it. */
export function createMove(db: Database, input: MoveInput, deps: ServiceDeps): string {
  return db.transaction(tx => {
    let id = '';
    changePast(tx, input.to_object_id ? usedBefore(tx, [input]) : [], deps, () => {
      id = insertMove(tx, input, deps);
      return {stands: [id]};
    });
    return id;
  });
}

export function getMove(db: Database, moveId: string, {orWaiting = false} = {}): StockMove | null {
  const move = findRow(db, stockMoves, moveId);
  if (!move?.deleted_at) return move ?? null;
  // A correction has left it with nothing to carry.
  return orWaiting && move.asked_qty !== null ? move : null;
}

function changeableMove(db: Database, moveId: string, which = {}): StockMove {
  const move = getMove(db, moveId, which);
  if (!move) throw new DomainError('Перемещение уже удалено');
  if (isHandoverMove(db, moveId)) throw new DomainError(HANDOVER_MOVE);
  // In another version it would be taken for a move of the owner's own, and the work would take the material again.
  if (isCarriedForCrew(db, moveId)) throw new DomainError(CARRIED_MOVE);
  return move;
}

function retireMove(tx: Database, moveId: string, deps: ServiceDeps): void {
  const now = deps.now();
  changeRow(tx, stockMoves, moveId, {deleted_at: now, updated_at: now, asked_qty: null});
}

/** The caller tells what follows from it. */
export function carryBack(tx: Database, move: StockMove, deps: ServiceDeps): void {
  const {id, material_id, from_object_id, to_object_id, qty} = move;
  addToPlace(tx, material_id, to_object_id, {own: -qty}, deps);
  addToPlace(tx, material_id, from_object_id, {own: qty}, deps);
  retireMove(tx, id, deps);
}

/** What the object had used before the move brought it: that stands without the move, too. */
function lackedBefore(tx: Database, move: StockMove): Quantity {
  const {material_id, to_object_id} = move;
  const {own = 0} = placesBefore(tx, material_id, placeInOrder(move)).get(to_object_id) ?? {};
  return Math.max(0, -own);
}

export function deleteMove(db: Database, moveId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const move = changeableMove(tx, moveId);
    const {material_id, to_object_id, qty, elsewhere} = move;
    const lacks = isKnown(to_object_id, elsewhere)
      ? roundQty(qty - freeOwn(tx, material_id, to_object_id))
      : 0;
    if (lacks > 0 && (!to_object_id || lacks > lackedBefore(tx, move))) {
      throw new DomainError(
        'Перемещённое уже израсходовано или перемещено дальше - сначала поправьте те записи',
      );
    }
    undoMove(tx, move, deps);
  });
}

/** Part of the caller's transaction. */
export function undoMove(tx: Database, move: StockMove, deps: ServiceDeps): void {
  changePast(tx, [move.material_id], deps, () => {
    carryBack(tx, move, deps);
    return {gone: [move.id]};
  });
  putInTrash(tx, 'move', move.id, deps);
}

/** Another date changes nothing of what was carried, nor when. */
function redateMove(tx: Database, old: StockMove, move_date: string, deps: ServiceDeps): string {
  if (!isIsoDate(move_date)) throw new DomainError(WRONG_DATE);
  retireMove(tx, old.id, deps);
  const entered_at = placeInOrder(old);
  const move = {...old, ...stamp(deps), entered_at, move_date};
  tx.insert(stockMoves).values(move).run();
  return move.id;
}

/** What is carried otherwise was carried so when the move was entered, if as much lay there then. */
function moveInstead(tx: Database, old: StockMove, input: MoveInput, deps: ServiceDeps): string {
  const {material_id, from_object_id: from = null} = input;
  const {elsewhere} = old;
  const at = placeInOrder(old);
  const isSameSource = old.material_id === material_id && samePlace(old.from_object_id, from);
  const {own = 0} = placesAfter(tx, material_id, at).get(from || null) ?? {};
  const lay = roundQty(own + (isSameSource ? old.qty : 0));
  const isServed = lay >= roundQty(input.qty) || !isKnown(from, elsewhere);
  const entered_at = isServed ? at : null;
  const merged_at = old.material_id === material_id ? old.merged_at : null;
  let newId = '';
  changePast(tx, [old.material_id, material_id], deps, () => {
    carryBack(tx, old, deps);
    newId = insertMove(tx, input, deps, {elsewhere});
    changeRow(tx, stockMoves, newId, {entered_at, merged_at});
    return {gone: [old.id], stands: [newId]};
  });
  // Later entries that had been served by the old one may have left less.
  assertMovable(getMove(tx, newId)?.qty ?? 0, roundQty(input.qty));
  return newId;
}

/** The new version is a record of its own; when it is refused, the old move stands. */
export function updateMove(
  db: Database,
  moveId: string,
  input: MoveInput,
  clock: ServiceDeps,
): string {
  return db.transaction(tx => {
    // The new version is known by its time for that of the old one.
    const deps = atOneMoment(clock);
    const old = changeableMove(tx, moveId, {orWaiting: true});
    const isSame =
      old.material_id === input.material_id &&
      samePlace(old.from_object_id, input.from_object_id) &&
      samePlace(old.to_object_id, input.to_object_id) &&
      old.qty === roundQty(input.qty);
    return isSame ? redateMove(tx, old, input.move_date, deps) : moveInstead(tx, old, input, deps);
  });
}

/** Takes all own material off the object that can leave it; returns the number of moves made. */
export function moveAllFromObject(
  db: Database,
  from: string,
  to: PlaceId,
  moveDate: string,
  deps: ServiceDeps,
): number {
  if (samePlace(from, to)) throw new DomainError('Объект назначения совпадает с исходным');
  return db.transaction(tx => {
    const movable = movableStock(tx, from);
    for (const {material_id, own: qty} of movable) {
      const places = {from_object_id: from, to_object_id: to};
      createMove(tx, {material_id, qty, ...places, move_date: moveDate}, deps);
    }
    return movable.length;
  });
}
