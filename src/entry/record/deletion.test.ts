/*
 * Checks that deleting by the id the user saw still removes a record that the owner has corrected
 * in the meantime, for the crew member and the owner alike.
 */
import {expect, test} from 'vitest';
import {keyNow, withoutEvent} from '#/entry/feed/feed-days';
import {getObjectFeed} from '#/ledger/feeds/journal';
import {workingMember} from '../../../tests/team/member-books';
import {deleteRecord} from './deletion';

test('what the owner corrects while its deletion waits is gone from both sides', async () => {
  const {db, deps, standIn, owner, space, site, work, pass} = await workingMember();
  const id = work(10);
  await pass();
  const [request] = standIn.crews.waiting();
  const lines = [{ref: owner.house.chasing, qty: 12}];
  const correction = {owner_rev: 0, date: request!.date, note: '', items: lines};
  await owner.team.ownerEdit(space, request!.id, correction);
  await pass();

  const days = getObjectFeed(db, site);
  // The correction has arrived: 12 units at 54 rubles, not the 10 first sent.
  expect(days).toMatchObject([{events: [{kind: 'output', total: 12 * 54_00}]}]);
  // The old key has to be translated first, as the corrected event goes under another id.
  expect(withoutEvent(days, keyNow(db, `output-${id}`))).toEqual([]);
  deleteRecord(db, 'output', id, deps);
  await pass();
  expect(getObjectFeed(db, site)).toEqual([]);
  expect(standIn.crews.waiting()).toEqual([]);
  expect(() => deleteRecord(db, 'output', id, deps)).toThrow('Выработка уже удалена');
});
