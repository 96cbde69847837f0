import {expect, test} from 'vitest';
import {openSyncingBooks, PULL} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {firstPullPercent, firstPullView, onFirstPull} from './first-pull';

test('a new device says how far its books are, also while the line is broken', async () => {
  const {wish, sync, standIn, later, deps} = await openSyncingBooks();
  for (let count = 0; count < 450; count++) wish();
  await sync();
  const fresh = await syncingPhone(standIn);
  const view = () => firstPullView(fresh.db, firstPullPercent(fresh.db));
  expect(view()).toBeNull();

  standIn.faults.add(PULL, (request, pass) => pass(request));
  standIn.faults.dropRequest(PULL);
  expect(await fresh.sync()).toMatchObject({kind: 'retry'});
  expect(view()).toMatchObject({isBrokenOff: true});

  const seen: (number | null)[] = [];
  const stop = onFirstPull(() => seen.push(firstPullPercent(fresh.db)));
  later(3600);
  fresh.deps.at(deps.now());
  expect(await fresh.sync()).toMatchObject({kind: 'done'});
  stop();
  expect(seen.at(-1)).toBeNull();
  const percents = seen.slice(0, -1) as number[];
  expect(percents.length).toBeGreaterThan(2);
  expect(percents).toEqual([...percents].sort((a, b) => a - b));
  expect(view()).toBeNull();
});
