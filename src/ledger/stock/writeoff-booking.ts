import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {writeoffs} from '#/db/schema/ledger';
import type {Money, ObjectAllocation, Quantity} from '#/domain';
import {
  allocateObjectOnly,
  allocateWriteoff,
  nearestKopeck,
  NOTHING_TAKEN,
  qtyWithUnit,
  roundQty,
  summedQty,
  writeoffSplit,
} from '#/domain';
import {assertPlaceWritable} from '#/ledger/crews/guards';
import {isBrigadeObject} from '#/ledger/crews/links';
import {brigadeRecordSaved} from '#/ledger/crews/record-hooks';
import {amountToStore, dayToStore, qtyToStore} from '#/ledger/limits';
import {placeToStore} from '#/ledger/objects/place-to-store';
import {placeInOrder} from '#/ledger/past/records';
import {elsewhere} from './elsewhere';
import {adviceOnLying} from './lying-stock';
import type {Material} from './materials';
import {getMaterialOrThrow, stockBalance} from './materials';
import type {PlaceId, PlaceQty} from './places';
import {changeStock, objectPlaceStock, placeQty} from './places';

export type Writeoff = typeof writeoffs.$inferSelect;

export interface WriteoffInput {
  material_id: string;
  qty: Quantity;
  object_id?: string | null;
  output_id?: string | null;
  /** The day it counts for; without one, the day on which it was recorded. */
  for_date?: string | null;
  from_report?: boolean;
  /** What it has of the entry that it corrects. */
  history?: History;
  /** What it takes of the material on the object, where that was settled before. */
  taken?: Taken;
  /** In a correction on a crew object. It is shared by what is booked together. */
  warehouse?: FromWarehouse;
}

export type Taken = Pick<ObjectAllocation, 'customer' | 'objectOwn'>;

/** A record's place in the order of entries, whose warehouse it moves, on which card it was entered, and when
 * it got its price.
 */
export type History = Partial<
  Pick<Writeoff, 'created_at' | 'entered_at' | 'merged_at' | 'priced_at' | 'elsewhere'>
>;

export interface ManualWriteoffInput extends Omit<WriteoffInput, 'output_id' | 'history'> {
  /** The write-off whose place this one takes. */
  replaces?: string | null;
}

interface WriteoffBooking {
  cost: Money;
  customer_qty: Quantity;
  object_own_qty: Quantity;
}

/** A crew object stands by itself: no write-off there takes from the warehouse. */
export class BrigadeShortError extends DomainError {
  constructor(
    db: Database,
    material: Material,
    objectId: string,
    readonly short: Quantity,
  ) {
    const lacking = {...material, lacking: short};
    const advice =
      adviceOnLying(db, objectId, lacking, elsewhere(db, objectId, lacking)) ??
      'Внесите закупку на этот объект - со своего склада сюда не списывается';
    const lack = `${qtyWithUnit(short, material.unit)} «${material.name}»`;
    super(`Не хватает на объекте бригады: ${lack}. ${advice}`);
  }
}

/** How much of each material may still come from there. */
export type FromWarehouse = Map<string, Quantity>;

/** On a crew object, what these took from the warehouse may come from there again, and no more. */
export function fromWarehouse(db: Database, booked: readonly Writeoff[]): FromWarehouse {
  return summedQty(
    booked
      .filter(({object_id}) => isBrigadeObject(db, object_id))
      .map(({material_id, qty, customer_qty, object_own_qty}) => {
        return [material_id, Math.max(0, qty - customer_qty - object_own_qty)];
      }),
  );
}

/**
 * The customer's material goes first, then own material on the object, then the warehouse. An edit will
 * give back what was taken `before`; if it takes as much, nothing changes.
 */
export function previewWriteoff(
  db: Database,
  materialId: string,
  objectId: PlaceId,
  qty: Quantity,
  before = NOTHING_TAKEN,
): ObjectAllocation {
  const {customer, objectOwn, warehouse} = before;
  if (qty === roundQty(customer + objectOwn + warehouse)) return {...before, short: 0};
  const isCrewObject = isBrigadeObject(db, objectId);
  const lying = isCrewObject
    ? ownStockOf(placeQty(db, materialId, objectId))
    : objectPlaceStock(db, materialId, objectId);
  const place = {
    ...lying,
    objectCustomer: lying.objectCustomer + customer,
    objectOwn: lying.objectOwn + objectOwn,
  };
  if (isCrewObject) return allocateObjectOnly(place, qty);
  return {...allocateWriteoff(place, qty, Boolean(objectId)), short: 0};
}

const ownStockOf = ({own, customer}: PlaceQty) => ({objectOwn: own, objectCustomer: customer});

/** Settles what a crew object lacks: from the allowance, else on the owner's word, else not at all. */
function coverShort(
  db: Database,
  material: Material,
  objectId: PlaceId,
  allocation: ObjectAllocation,
  warehouse: FromWarehouse | undefined,
  {byOwner}: ServiceDeps,
): ObjectAllocation {
  if (allocation.short === 0) return allocation;
  const allowed = warehouse?.get(material.id) ?? 0;
  const taken = Math.min(allocation.short, allowed);
  const short = roundQty(allocation.short - taken);
  if (short > 0 && !byOwner) {
    throw new BrigadeShortError(db, material, objectId!, short);
  }
  warehouse?.set(material.id, roundQty(allowed - taken));
  return {
    customer: allocation.customer,
    objectOwn: roundQty(allocation.objectOwn + short),
    warehouse: roundQty(allocation.warehouse + taken),
    short: 0,
  };
}

/** The parts were rounded one by one; the card and the places must lose the same. */
function wholly(taken: Taken, qty: Quantity): ObjectAllocation {
  const customer = roundQty(taken.customer);
  return {customer, objectOwn: roundQty(qty - customer), warehouse: 0, short: 0};
}

/** Takes the material out of the card and the places. */
function bookWriteoff(
  db: Database,
  material: Material,
  objectId: PlaceId,
  {qty: writtenOff, taken, warehouse: allowed}: WriteoffInput,
  deps: ServiceDeps,
): WriteoffBooking {
  // Rounded once: parts rounded against a finer total would leave card and places apart for good.
  const qty = qtyToStore(roundQty(writtenOff));
  const {customer, objectOwn, warehouse} = taken
    ? wholly(taken, qty)
    : coverShort(
        db,
        material,
        objectId,
        previewWriteoff(db, material.id, objectId, qty),
        allowed,
        deps,
      );
  // Before the split, which could not even work out a cost far beyond the limit.
  amountToStore(nearestKopeck(roundQty(qty - customer) * material.avg_price));
  const {cost} = writeoffSplit({...stockBalance(material), customerQty: customer}, qty);
  const places = [
    [objectId, {customer: -customer, own: -objectOwn}],
    [null, {own: -warehouse}],
  ] as const;
  changeStock(db, material.id, places, deps);
  return {
    cost: material.is_reusable ? 0 : cost,
    customer_qty: customer,
    object_own_qty: objectOwn,
  };
}

/** Part of the caller's transaction. */
export function writeoffMaterial(db: Database, input: WriteoffInput, deps: ServiceDeps): string {
  const qty = roundQty(input.qty);
  if (!(qty > 0)) throw new DomainError('Количество списания должно быть больше нуля');
  const for_date = input.for_date ? dayToStore(input.for_date) : null;
  const object_id = placeToStore(db, input.object_id, deps);
  const material = getMaterialOrThrow(db, input.material_id);
  const booking = bookWriteoff(db, material, object_id, input, deps);
  const row = {
    ...stamp(deps),
    output_id: input.output_id || null,
    object_id,
    material_id: material.id,
    qty,
    ...booking,
    for_date,
    from_report: input.from_report ?? false,
    ...input.history,
  };
  db.insert(writeoffs).values(row).run();
  return row.id;
}

/** Of another material only the place in the order stays, and whose warehouse it is. */
export function historyOf(old: Writeoff, materialId: string): History {
  const entered_at = placeInOrder(old);
  const {elsewhere, merged_at, priced_at} = old;
  if (old.material_id !== materialId) return {entered_at, elsewhere};
  return {entered_at, elsewhere, merged_at, priced_at};
}

/**
 * The same write-off in another version: it has taken what it took, at its place among the entries. The
 * old row and the stock are the caller's matter, as is the transaction.
 */
export function copyWriteoff(
  tx: Database,
  old: Writeoff,
  change: Partial<Pick<Writeoff, 'output_id' | 'for_date' | 'from_report'>>,
  deps: ServiceDeps,
): string {
  const history = historyOf(old, old.material_id);
  const row = {...old, ...stamp(deps), ...history, deleted_at: null, ...change};
  tx.insert(writeoffs).values(row).run();
  return row.id;
}

export function createManualWriteoff(
  db: Database,
  {replaces, ...input}: ManualWriteoffInput,
  deps: ServiceDeps,
): string {
  return db.transaction(tx => {
    assertPlaceWritable(tx, input.object_id, deps);
    const id = writeoffMaterial(tx, {...input, output_id: null}, deps);
    brigadeRecordSaved(tx, 'writeoffs', id, deps, replaces);
    return id;
  });
}

/** All of them or none. */
export function createManualWriteoffs(
  db: Database,
  inputs: readonly ManualWriteoffInput[],
  deps: ServiceDeps,
): string[] {
  if (inputs.length === 0) throw new DomainError('Нечего списывать');
  return db.transaction(tx => inputs.map(input => createManualWriteoff(tx, input, deps)));
}
