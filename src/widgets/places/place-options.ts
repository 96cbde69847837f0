import {tellApart} from '#/domain';
import type {NamedItem} from '#/widgets/materials/item-search';

/** An object's id; null is the place without an object, undefined no choice yet. */
export type ChosenPlace = string | null | undefined;

export interface NamedObject {
  id: string;
  name: string;
  customer_name?: string | null;
  address?: string | null;
}

/** Stands among the options for the place without an object. */
const NO_OBJECT = '__none__';

export const placeKey = (place: ChosenPlace) => (place === null ? NO_OBJECT : place);
export const placeOfKey = (key: string) => (key === NO_OBJECT ? null : key);

interface PlaceOptions {
  objects: readonly NamedObject[];
  /** What the record has or had: finished objects are no longer among `objects`, and must still show. */
  kept: readonly NamedObject[];
  /** The name of the place without an object, where there is one to choose. */
  none?: string;
  /** A place that can't be chosen here, such as the one a material comes from. */
  except?: ChosenPlace;
  dotOf: (objectId: string) => string | undefined;
  /** The crew in which the member works on an owner's object. */
  crewOf: (objectId: string) => string | undefined;
}

/** What tells the user's own objects of one name apart. */
export function whereabouts({customer_name, address}: Omit<NamedObject, 'id' | 'name'>) {
  return customer_name || address;
}

/** Many know their objects by the customers, whom the search finds, too. */
export function placeOptions({
  objects,
  kept,
  none,
  except,
  dotOf,
  crewOf,
}: PlaceOptions): (NamedItem & {dot?: string})[] {
  const listed = new Set(objects.map(object => object.id));
  const all = [...objects, ...kept.filter(object => !listed.has(object.id))];
  const offered = tellApart(all, object => crewOf(object.id) ?? whereabouts(object)).map(
    ({id, name, customer_name, address}) => ({
      ...{id, name, dot: dotOf(id)},
      other_names: [customer_name ?? '', address ?? ''],
    }),
  );
  const options = none === undefined ? offered : [{id: NO_OBJECT, name: none}, ...offered];
  return options.filter(option => option.id !== placeKey(except));
}
