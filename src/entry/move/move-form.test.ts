/*
 * Checks the move form without its screen: what it starts from, how much the source has, where
 * material can go and when the entry is complete. Most tests fill fresh books, open the form with
 * openMove and hand its start to the functions of move-form. The start matters beyond the first
 * display, since destinations and targetsFrom keep the places that the form was opened with.
 */
import {eq} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {objects} from '#/db/schema/ledger';
import {createMove, deleteMove, THROUGH_WAREHOUSE} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {NO_MOVES} from '#/ledger/crews/links';
import {listObjects} from '#/ledger/objects/objects';
import {openBooks} from '../../../tests/books/books';
import type {MoveEntry} from './move-form';
import {destinations, ownAtSource, readMove, targetsFrom} from './move-form';
import {openMove} from './open-move';

const TODAY = '2026-03-10';

it('counts what the edited move took from the source among what lies there', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [house, cable] = [object(), material()];
  buy(cable, 8, 100);
  const id = createMove(
    db,
    {material_id: cable, to_object_id: house, qty: 5, move_date: TODAY},
    deps,
  );
  // Opened two days after the move, yet the form must show the date of the record and not that of
  // the opening.
  const {edited, start, date} = openMove(db, {editId: id}, '2026-03-12')!;
  expect({...start, date}).toEqual({
    material_id: cable,
    from: null,
    to: house,
    qty: '5',
    date: TODAY,
  });
  const own = (from: string | null, material_id = cable) =>
    ownAtSource({material_id, from}, placeQty(db, material_id, from).own, edited);
  // The warehouse has 3 left and gets the 5 of the move back, which makes 8. The house is not the
  // source of that move, so its 5 stay 5, and another material gets nothing added.
  expect([own(null), own(house), own(null, material())]).toEqual([8, 5, 0]);

  deleteMove(db, id, deps);
  expect(openMove(db, {editId: id}, TODAY)).toBeNull();
});

it('starts from the parameters, as far as their objects are there', () => {
  const {db, object, material} = openBooks();
  const [house, cable] = [object(), material()];
  const start = (params: Parameters<typeof openMove>[1]) => openMove(db, params, TODAY)?.start;
  const empty = {material_id: null, from: null, to: undefined, qty: ''};
  expect(start({})).toEqual(empty);
  expect(start({materialId: cable, from: house})).toEqual({
    ...empty,
    material_id: cable,
    from: house,
  });
  // An empty source is the warehouse and so looks the same as none given.
  expect(start({from: '', to: house, qty: '20'})).toEqual({...empty, to: house, qty: '20'});
  // For the destination the two differ: empty gives null, the warehouse, while a missing one stays
  // undefined, not chosen.
  expect(start({from: house, to: ''})).toEqual({...empty, from: house, to: null});
  expect(start({from: 'unknown', to: 'unknown'})).toEqual(empty);
});

it('fetches what the warehouse lacks from where most of it lies', () => {
  const {db, object, material, buy} = openBooks();
  const cable = material();
  // Puts 3 at the first object and 8 at the second; only the second is kept, as the place expected
  // to be found.
  const [, house] = [3, 8].map(qty => {
    const place = object();
    buy(cable, qty, 100, place);
    return place;
  });
  const back = openMove(db, {materialId: cable, to: '', qty: '4'}, TODAY);
  expect(back?.start).toEqual({material_id: cable, from: house, to: null, qty: '4'});
});

it('is ready with a material, a destination, a quantity above zero and a date', () => {
  // A null destination is the warehouse and counts as chosen; only undefined is missing, as the
  // list below has it.
  const entry: MoveEntry = {material_id: 'cable', from: 'house', to: null, qty: '1,5'};
  const move = {
    material_id: 'cable',
    from_object_id: 'house',
    to_object_id: null,
    qty: 1.5,
    move_date: TODAY,
  };
  expect(readMove(entry, TODAY)).toEqual(move);
  expect(readMove({...entry, qty: '12+8'}, TODAY)).toEqual({...move, qty: 20});
  expect(readMove(entry, null)).toBeNull();
  // The last quantity is above zero as written, but what typedQty makes of it no longer is.
  const missing = [
    {material_id: null},
    {to: undefined},
    ...['', '0', '-1', '1,5,0', '0,0001'].map(qty => ({qty})),
  ];
  for (const change of missing) expect(readMove({...entry, ...change}, TODAY)).toBeNull();
});

it('can bring something back to the finished object that it was opened for', () => {
  const [house, flat, dacha] = (['active', 'done', 'done'] as const).map((status, i) => {
    return {id: `${i}`, status};
  });
  // Empty books are enough here: only the blank start is needed, and the places are made by hand.
  const {start} = openMove(openBooks().db, {}, TODAY)!;
  const places = [house!, flat!, dacha!];
  expect(destinations(places, start)).toEqual([house]);
  // The finished flat comes in as the source of the start, while the other finished object stays
  // out.
  expect(destinations(places, {...start, from: flat!.id})).toEqual([house, flat]);
});

it('offers no place to which nothing ever goes from the source, also not the one it came for', () => {
  const {db, object, crewObject} = openBooks();
  const shared = {shared_at: '2026-01-01T00:00:00.000Z'};
  const [bath, dacha, flat] = [object('Ванная', shared), object('Дача'), crewObject()];
  const opened = openMove(db, {to: bath}, TODAY)!;
  // Looks from any source at a form that was opened for the bathroom, so the start stays the same
  // while `from` changes.
  const targets = (from: string | null, {edited, start} = opened) => {
    const found = targetsFrom(db, listObjects(db), {from, to: bath}, {edited, start});
    return {...found, objects: found.objects.map(({id}) => id).sort()};
  };
  const nowhere = {warehouse: false, to: undefined, refusal: NO_MOVES};
  // From the crew's object only that object itself is left, and even the warehouse is closed.
  expect(targets(flat)).toEqual({...nowhere, objects: [flat]});
  const all = {objects: [bath, dacha], warehouse: true, to: bath, refusal: null};
  expect(targets(null)).toEqual(all);
  // The shared bathroom can't be reached straight from the other object, so the choice is dropped
  // and the reason given, but the warehouse stays open.
  const apart = {objects: [dacha], to: undefined, refusal: THROUGH_WAREHOUSE};
  expect(targets(dacha)).toEqual({...all, ...apart});
});

it('keeps the way of an edited move when one of its objects was opened to crews since', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [cable, dacha, bath] = [material(), object('Дача'), object('Ванная')];
  buy(cable, 5, 100, dacha);
  const way = {from_object_id: dacha, to_object_id: bath};
  const editId = createMove(db, {material_id: cable, ...way, qty: 1, move_date: TODAY}, deps);
  // Shared only after the move was recorded; a new move on this way would be refused by now.
  db.update(objects).set({shared_at: TODAY}).where(eq(objects.id, bath)).run();
  const opened = openMove(db, {editId}, TODAY)!;
  // Source and destination equal those of the start, so the edited move is not asked for a
  // refusal.
  expect(targetsFrom(db, listObjects(db), opened.start, opened)).toMatchObject({to: bath});
});
