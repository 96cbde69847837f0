/*
 * Checks in a memory database how a member's drafts are divided between the objects he has and
 * those he has lost, and that the list is empty once the member_local flag is set.
 */
import {expect, it} from 'vitest';
import {teamState} from '#/db/schema/team';
import {saveDraft} from '#/team/member/drafts/free-drafts';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {CABLE, shareObject, SPACE} from '../../../tests/team/shared-object';
import {readMemberObjects} from './member-objects';

it('counts what is unsent on each object and what has lost its object, unless there are mirrors', () => {
  const [db, deps] = [memoryDb(), fixedDeps()];
  const house = shareObject(db).object_id;
  shareObject(db, {number: 2, name: 'Баня'});
  const items = [{ref: CABLE.id, qty: 1}];
  const body = {date: '2026-03-10', items, note: '', customer: false, files: [], object_name: ''};
  // Two drafts go to the house and one to a fresh id that no object has: hence 2 unsent, 0 for the
  // other object, and 1 orphan.
  for (const object_id of [house, house, deps.newId()]) {
    saveDraft(db, {space: SPACE, object_id, kind: 'work', body}, deps);
  }
  expect(readMemberObjects(db)).toMatchObject({
    objects: [
      {name: 'Баня', unsent: 0},
      {name: 'Дом 1-й', unsent: 2},
    ],
    orphans: 1,
  });

  db.update(teamState).set({member_local: 1}).run();
  expect(readMemberObjects(db)).toEqual({objects: [], orphans: 0});
});
