import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {roundQty} from '#/domain';
import type {BuildingObject} from '#/ledger/objects/objects';
import type {MoveInput, StockMove} from '#/ledger/stock/moves';
import {refusedWay, THROUGH_WAREHOUSE} from '#/ledger/stock/moves';
import {typedQty} from '#/ui/numbers/typed-numbers';
import type {ChosenPlace} from '#/widgets/places/place-options';

export interface MoveEntry {
  material_id: string | null;
  /** An object, null for the warehouse. */
  from: string | null;
  to: ChosenPlace;
  /** As typed. */
  qty: string;
}

/** Own material to be had at the source; an edit first brings back what its move took there. */
export function ownAtSource(
  {material_id, from}: Pick<MoveEntry, 'material_id' | 'from'>,
  lying: Quantity,
  edited: StockMove | null,
): Quantity {
  const comesBack = edited?.material_id === material_id && edited.from_object_id === from;
  return comesBack ? roundQty(lying + edited.qty) : lying;
}

/**
 * Objects in work, and the finished one that the form was opened for: its last work may come from a crew when its
 * leftovers have gone elsewhere.
 */
export const destinations = <Place extends Pick<BuildingObject, 'id' | 'status'>>(
  places: readonly Place[],
  {from, to}: Pick<MoveEntry, 'from' | 'to'>,
): Place[] => places.filter(({id, status}) => status === 'active' || [from, to].includes(id));

interface Targets<Place> {
  objects: Place[];
  warehouse: boolean;
  /** The chosen one, unless nothing ever goes there from the source. */
  to: ChosenPlace;
  /** Why the chosen one, or else some object, isn't among them. */
  refusal: string | null;
}

/** Where material can go from the source. An edited move keeps its way, whatever has become of the places. */
export function targetsFrom<Place extends Pick<BuildingObject, 'id' | 'status'>>(
  db: Database,
  places: readonly Place[],
  {from, to}: Pick<MoveEntry, 'from' | 'to'>,
  {edited, start}: {edited: StockMove | null; start: Pick<MoveEntry, 'from' | 'to'>},
): Targets<Place> {
  const refusalOf = (place: string | null) =>
    edited && from === start.from && place === start.to ? null : refusedWay(db, from, place);
  const ways = destinations(places, start).map(place => ({place, refusal: refusalOf(place.id)}));
  const refusal = to === undefined ? null : refusalOf(to);
  const isOneBehindWarehouse = ways.some(way => way.refusal === THROUGH_WAREHOUSE);
  return {
    objects: ways.flatMap(way => (way.refusal ? [] : way.place)),
    warehouse: !refusalOf(null),
    to: refusal ? undefined : to,
    refusal: refusal ?? (isOneBehindWarehouse ? THROUGH_WAREHOUSE : null),
  };
}

/** Null while something is missing. */
export function readMove(
  {material_id, from, to, qty: typed}: MoveEntry,
  move_date: string | null,
): MoveInput | null {
  const qty = typedQty(typed);
  if (!material_id || to === undefined || !(qty > 0) || !move_date) return null;
  return {material_id, from_object_id: from, to_object_id: to, qty, move_date};
}
