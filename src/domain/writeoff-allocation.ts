import {requirePositiveQty, roundQty} from './quantity';
import type {Quantity} from './quantity';

/** What lies on one object; the reserve is what crews there have been handed. */
export interface PlaceStock {
  objectCustomer: Quantity;
  objectOwn: Quantity;
  reservedCustomer?: Quantity;
  reservedOwn?: Quantity;
}

export interface WriteoffAllocation {
  customer: Quantity;
  objectOwn: Quantity;
  warehouse: Quantity;
}

/** `short` is what the object does not cover. */
export interface ObjectAllocation extends WriteoffAllocation {
  short: Quantity;
}

export const NOTHING_TAKEN: WriteoffAllocation = {customer: 0, objectOwn: 0, warehouse: 0};

interface ObjectParts {
  customer: Quantity;
  own: Quantity;
}

function free(lying: Quantity, reserved = 0): Quantity {
  return Math.max(0, roundQty(lying - Math.max(0, reserved)));
}

export function freeOnObject(place: PlaceStock): ObjectParts {
  return {
    customer: free(place.objectCustomer, place.reservedCustomer),
    own: free(place.objectOwn, place.reservedOwn),
  };
}

/** The customer's material goes first, the owner's second. */
function takeFrom(available: ObjectParts, qty: Quantity) {
  requirePositiveQty('Количество списания', qty);
  const customer = roundQty(Math.min(qty, available.customer));
  const objectOwn = roundQty(Math.min(qty - customer, available.own));
  return {customer, objectOwn, rest: roundQty(qty - customer - objectOwn)};
}

/** The warehouse takes what the object does not cover, below zero if it must. */
export function allocateWriteoff(
  place: PlaceStock,
  qty: Quantity,
  useObject = true,
): WriteoffAllocation {
  const available = useObject ? freeOnObject(place) : {customer: 0, own: 0};
  const {customer, objectOwn, rest} = takeFrom(available, qty);
  return {customer, objectOwn, warehouse: rest};
}

/** What write-offs on one object took where, by material. */
export function takenBy(
  writeoffs: readonly {
    material_id: string;
    qty: Quantity;
    customer_qty: Quantity;
    object_own_qty: Quantity;
  }[],
): Map<string, WriteoffAllocation> {
  const taken = new Map<string, WriteoffAllocation>();
  for (const {material_id, qty, customer_qty, object_own_qty} of writeoffs) {
    const {customer, objectOwn, warehouse} = taken.get(material_id) ?? NOTHING_TAKEN;
    taken.set(material_id, {
      customer: roundQty(customer + customer_qty),
      objectOwn: roundQty(objectOwn + object_own_qty),
      warehouse: roundQty(warehouse + qty - customer_qty - object_own_qty),
    });
  }
  return taken;
}

export function allocateObjectOnly(place: PlaceStock, qty: Quantity): ObjectAllocation {
  const {customer, objectOwn, rest} = takeFrom(freeOnObject(place), qty);
  return {customer, objectOwn, warehouse: 0, short: rest};
}

/**
 * A crew member writes off what they hold, so the reserves of the place play no part. What they were handed as
 * the owner's may have turned out to be the customer's, or the other way round: then no crew may hold that.
 */
export function allocateGiven(
  place: PlaceStock,
  held: ObjectParts,
  qty: Quantity,
): ObjectAllocation {
  const customer = free(Math.min(held.customer, place.objectCustomer));
  const own = free(Math.min(held.own, place.objectOwn));
  const turned = (lacking: Quantity, lying: Quantity, taken: Quantity, reserved = 0) =>
    free(Math.min(lacking, lying - Math.max(taken, reserved)));
  const {objectCustomer, objectOwn: lyingOwn, reservedCustomer, reservedOwn} = place;
  const available = {
    customer: customer + turned(held.own - own, objectCustomer, customer, reservedCustomer),
    own: own + turned(held.customer - customer, lyingOwn, own, reservedOwn),
  };
  const {customer: taken, objectOwn, rest} = takeFrom(available, qty);
  return {customer: taken, objectOwn, warehouse: 0, short: rest};
}

/** Refuses a move of more than is available at its source. */
export function checkMove(available: Quantity, qty: Quantity): void {
  requirePositiveQty('Количество перемещения', qty);
  const limit = Math.max(0, roundQty(available));
  if (qty > limit + 1e-9) throw new RangeError(`Переместить можно не больше ${limit}`);
}
