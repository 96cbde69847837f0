/*
 * Plans the write-offs of one request in memory and books nothing itself. The returned functions
 * share one map of stocks: the first line that names a material loads its quantities, and each
 * planned line lowers them for the lines after it, so the order of calls decides who gets the last
 * of it. A line that can't be covered throws, unless the request's terms let it take less.
 */
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {Quantity} from '#/domain';
import {allocateGiven, allocateObjectOnly, formatQty, qtyWithUnit, roundQty} from '#/domain';
import type {CrewReserve} from '#/ledger/crews/reserve';
import {reserveOf, reserveOfPerson} from '#/ledger/crews/reserve';
import {elsewhereForCrew} from '#/ledger/stock/elsewhere';
import type {Material} from '#/ledger/stock/materials';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import type {Taken, WriteoffInput} from '#/ledger/stock/writeoff-booking';
import type {UsedGiven} from './given-rows';
import {ofHolding} from './given-rows';
import type {PlacedRequest} from './request-terms';
import {takesWhatThereIs} from './request-terms';
import {MaterialLacking, usedByOwner, waitingPurchase} from './waiting-purchase';

/** One material on the object, as the lines so far leave it. */
interface Stock {
  material: Material;
  /**
   * All that lies on the object, held by crews or not: with 10 lying and 6 held, 4 are free.
   */
  lying: CrewReserve;
  /** Held by this crew. */
  mine: CrewReserve;
  /** Held by all crews. */
  all: CrewReserve;
}

/** A write-off that knows where it comes from. */
export type Planned = Pick<WriteoffInput, 'material_id' | 'qty' | 'taken'>;

/**
 * Changes the stocks in place, customer's and own material apart. Rounding at each step keeps
 * fractions from drifting over many lines.
 */
function subtract({customer, objectOwn}: Taken, ...stocks: CrewReserve[]): void {
  for (const stock of stocks) {
    stock.customer = roundQty(stock.customer - customer);
    stock.own = roundQty(stock.own - objectOwn);
  }
}

const onObject = ({lying, all}: Stock) => ({
  objectCustomer: lying.customer,
  objectOwn: lying.own,
  reservedCustomer: all.customer,
  reservedOwn: all.own,
});

/** Decides where each write-off of a request comes from, before any is booked. Never from the warehouse. */
export function writeoffPlanner(db: Database, request: PlacedRequest) {
  const {object_id, member_id} = request;
  const given: UsedGiven[] = [];
  const stocks = new Map<string, Stock>();

  function stockOf(materialId: string): Stock {
    // Nothing is booked yet, so a fresh read would offer the same stock twice. With 10 free, a
    // line of 6 leaves 4, and a second line of 6 is short by 2.
    const stock = stocks.get(materialId) ?? {
      material: getMaterialOrThrow(db, materialId),
      lying: placeQty(db, materialId, object_id),
      mine: reserveOfPerson(db, object_id, materialId, member_id),
      all: reserveOf(db, object_id, materialId),
    };
    stocks.set(materialId, stock);
    return stock;
  }

  /** Out of what the owner has handed to this crew. */
  function outOfGiven(material_id: string, qty: Quantity): Planned {
    const stock = stockOf(material_id);
    const {material, lying, mine, all} = stock;
    const taken = allocateGiven(onObject(stock), mine, qty);
    // Thrown before anything is subtracted or pushed, so a refused line leaves the plan as it was.
    if (taken.short > 0) {
      const held = qtyWithUnit(mine.own + mine.customer, material.unit);
      throw new DomainError(
        `Не хватает выданного бригаде «${material.name}»: у неё ${held}, списано ${formatQty(qty)}. Передайте материал или поправьте запись`,
      );
    }
    const used = {customer: taken.customer, own: taken.objectOwn};
    subtract(taken, lying);
    // The share is worked out from `mine` as it stood before this line. What this crew holds is
    // also part of `all`, so both must fall.
    subtract(ofHolding(used, mine), mine, all);
    given.push({material_id, ...used});
    return {material_id, qty, taken};
  }

  /** Out of what lies on the object and no crew holds; gives how much of it that covers. */
  function byName(material_id: string, wanted: Quantity): Planned {
    const stock = stockOf(material_id);
    const {material, lying} = stock;
    // A reusable material is planned in full, with no check of the stock and no `taken`.
    if (material.is_reusable) return {material_id, qty: wanted};
    const taken = allocateObjectOnly(onObject(stock), wanted);
    const purchase = taken.short > 0 ? waitingPurchase(db, request, material) : null;
    // A purchase that still waits stops even a request that takes what there is; without one, such
    // a request goes on with less.
    if (purchase || (taken.short > 0 && !takesWhatThereIs(request))) {
      const free = qtyWithUnit(Math.max(0, wanted - taken.short), material.unit);
      const lack = `Не хватает «${material.name}» на объекте: свободно ${free} (без выданного бригаде), бригада списала ${formatQty(wanted)}`;
      // Each advice is looked up only if the one before it gave null.
      const advice =
        purchase?.advice ??
        usedByOwner(db, request, material_id, taken.short) ??
        elsewhereForCrew(db, request, material) ??
        'Со склада не списывается - оформите приход на объект';
      throw new MaterialLacking(`${lack}. ${advice}`, purchase?.id);
    }
    subtract(taken, lying);
    // Wanted 8 with 5 free gives 5 under lenient terms, and 0 if nothing is free.
    return {material_id, qty: roundQty(taken.customer + taken.objectOwn), taken};
  }

  const isReusable = (materialId: string) => stockOf(materialId).material.is_reusable;
  // `given` is the live array that outOfGiven fills, so it is complete only after the last line is
  // planned.
  return {given, outOfGiven, byName, isReusable};
}
