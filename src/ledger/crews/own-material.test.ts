/*
 * Walks one material through purchases, moves and write-offs on two owner's objects, checking
 * after each stage what the member bears. Each stage builds on the stock the previous one left, so
 * the steps can't be reordered.
 */
import {expect, test} from 'vitest';
import {stamp} from '#/db/deps';
import {brigadeLinks, teamDrafts} from '#/db/schema/team';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openBooks} from '../../../tests/books/books';
import {writeoffOwnCosts} from './own-material';
import {setCrewRecordHooks} from './record-hooks';
import type {MaterialTerms} from './terms';

test('repaid material costs the member nothing on the next object either, whatever the terms are by then', () => {
  const {db, deps, crewObject, object, material, buy} = openBooks();
  // The drafts are written by hand here.
  setCrewRecordHooks(null);
  const [first, next] = [crewObject(), crewObject()];
  const cable = material();
  const terms = (material_terms: MaterialTerms) =>
    db.update(brigadeLinks).set({material_terms}).run();
  // The terms go into the draft's body, so they stay with this purchase when the object's own
  // terms change.
  const bought = (material_terms: MaterialTerms, qty: number, price: number) => {
    const local_id = buy(cable, qty, price, first);
    const crew = {account: 7, space: 'space', object_id: first, kind: 'purchase'};
    const request = {request_id: local_id, record_entity: 'purchases', local_id, rev: 1};
    const body = JSON.stringify({srv: {material_terms}});
    db.insert(teamDrafts)
      .values({...stamp(deps), ...crew, ...request, body})
      .run();
  };
  const move = (from_object_id: string, to_object_id: string, qty: number) =>
    createMove(
      db,
      {material_id: cable, from_object_id, to_object_id, qty, move_date: '2026-03-10'},
      deps,
    );
  const use = (object_id: string, qty: number) =>
    createManualWriteoff(db, {material_id: cable, qty, object_id}, deps);
  // Zero costs are left out of the map, hence the fallback.
  const own = () => [first, next].map(id => writeoffOwnCosts(db, [first, next]).get(id) ?? 0);

  bought('compensate', 10, 100);
  use(first, 1);
  move(first, next, 4);
  terms('member');
  // The 4 came from the repaid 10, so they cost nothing though the terms now say "member".
  use(next, 4);
  expect(own()).toEqual([0, 0]);

  deps.at('2026-03-11T09:00:00.000Z');
  // His own is what he takes along to an object of his own.
  bought('member', 3, 100);
  move(first, object(), 3);
  // The move took the member's 3 and left the owner's 5. Had the owner's gone first, this would
  // cost him 300.
  use(first, 5);
  expect(own()).toEqual([0, 0]);

  deps.at('2026-03-12T09:00:00.000Z');
  bought('member', 2, 100);
  move(first, next, 1);
  use(first, 1);
  terms('compensate');
  // Only the member's unit lies here, so 1 × 100 is his despite the new terms.
  use(next, 1);
  expect(own()).toEqual([100, 100]);
});
