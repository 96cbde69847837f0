/*
 * Serves what an owner shares with a crew: the spaces the account belongs to, the objects of one
 * space, and one object with its works, materials and terms. The two object routes first take the
 * crew from the call with membership, then go through the visibility helpers, and spacesView
 * starts from memberships instead. The answers are built from the store at the moment of the call,
 * and prices and terms are looked up for the crew, not just for the object.
 */
import type {SharedObjectView, SharedSpaces} from '#/server/formats/team/crews';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import type {Store} from '../frame/store';
import {spaceWithId} from '../team/spaces';
import type {Crew} from './crew';
import {membership, memberships, visibleObject, visibleObjects} from './crew';
import type {OwnerObject} from './owner-books';
import {OwnerBooks} from './owner-books';
import {crewPrice} from './rates';
import {termsOn} from './terms';

/** Each reply is put together field by field, so that nothing else of the owner's slips in. */
export const sharedObjects: Family = {
  routes: [
    // Also without any membership: only so does a revoked member's phone close its objects.
    route('GET /razu/shared/spaces', {access: 'account', answer: spacesView}),
    route('GET /razu/shared/spaces/:space/objects', {
      access: 'account',
      answer(call) {
        const objects = visibleObjects(call.store, membership(call));
        return {objects: objects.map(({id, name, address}) => ({id, name, address}))};
      },
    }),
    route('GET /razu/shared/spaces/:space/objects/:object', {
      access: 'account',
      answer(call) {
        // The same crew decides whether the object can be found and then, in objectView, which
        // prices and terms are shown for it.
        const crew = membership(call);
        return objectView(call.store, crew, visibleObject(call.store, crew, call.params.object));
      },
    }),
  ],
};

function spacesView(call: Call<'account'>): SharedSpaces {
  return {
    account_id: call.accountId,
    spaces: memberships(call).map(crew => ({
      id: crew.space_id,
      name: spaceWithId(call.store, crew.space_id).name,
      brigade: crew.name,
      color: crew.color,
      member_id: crew.id,
    })),
    local_objects: call.offersLocalObjects,
    material_terms: true,
    proposals: true,
    payouts: true,
    handovers: true,
  };
}

/**
 * The space picks the books and the crew's id picks the price and terms, so two crews can get
 * different figures for the same line of one price list.
 */
function objectView(store: Store, crew: Crew, {id, name}: OwnerObject): SharedObjectView {
  const books = new OwnerBooks(store, crew.space_id);
  return {
    id,
    name,
    works: books.priceList(id).map(line => ({
      id: line.id,
      work_type_id: line.work_type_id,
      name: line.work.name,
      unit: line.work.unit,
      price: crewPrice(store, crew.id, line),
    })),
    materials: books.materialsOf(id).map(({id, name, unit}) => ({id, name, unit})),
    material_terms: termsOn(store, crew.id, id).value,
  };
}
