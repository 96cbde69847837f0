import {expect, test} from 'vitest';
import {createObject, listObjects} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork, listObjectPrice} from '#/ledger/prices/object-price-list';
import {openForTeam, unsharedObjectIds} from '#/sync/capture/opening';
import {teamSpace} from '#/sync/capture/state';
import {seconds, stopTime} from '../../../../tests/fake-time';
import {withCrew} from '../../../../tests/server/crew';
import {hosted} from '../../../../tests/server/hosted-phone';

stopTime();

test('neither a mirror nor what is entered on it gets into the member’s own space', async () => {
  const {standIn, member} = await withCrew();
  const {db, deps} = member;
  const {happens} = hosted(member);
  // Gives the hosted phone time to fetch the crew's object, which is then the first in its list.
  await seconds(5);
  const mirror = listObjects(db)[0]!.id;
  expect(unsharedObjectIds(db)).toEqual([]);
  expect(openForTeam(db, mirror, deps)).toBe(false);

  const own = createObject(db, {name: 'Своя дача'}, deps);
  addObjectWork(db, own, {name: 'Покраска', unit: 'м', price: 100_00}, deps);
  // The output uses the mirrored price line, so it has to leave as a request to the owner.
  const items = [{object_work_id: listObjectPrice(db, mirror)[0]!.object_work_id, qty: 2}];
  createOutput(db, {object_id: mirror, work_date: '2026-03-10', items, writeoffs: []}, deps);
  happens('foreground');
  await seconds(60);

  expect(standIn.crews.waiting()).toHaveLength(1);
  const sent = standIn.spaceRecords(teamSpace(db)!).map(({entity, data}) => [entity, data.name]);
  // The whole content of the space is compared, so a mirrored object, its price line or the output
  // on it would fail here. A price line has no name of its own, hence undefined.
  expect(sent.sort()).toEqual([
    ['object_works', undefined],
    ['objects', 'Своя дача'],
    ['work_types', 'Покраска'],
  ]);
});
