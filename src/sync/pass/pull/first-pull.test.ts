import {expect, test} from 'vitest';
import {createObject} from '#/ledger/objects/objects';
import {writeTeamState} from '#/sync/capture/state';
import {openSyncingBooks, PULL, reopened} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {firstPullProgress, firstPullView, onFirstPull, seekBooks} from './first-pull';

const SPACES = /^GET .*\/spaces$/;

test('a new device says how far its books are, also while the line is broken', async () => {
  const {wish, sync, standIn, later, deps} = await openSyncingBooks();
  // Enough records for the download to report several steps of progress.
  for (let count = 0; count < 450; count++) wish();
  await sync();
  const fresh = await syncingPhone(standIn);
  const view = () => firstPullView(fresh.db, firstPullProgress(fresh.db));
  expect(view()).toBeNull();

  let asking: ReturnType<typeof view> = null;
  // Reads the view while the request is under way, before any failure is noted, and then lets it
  // go on.
  standIn.faults.add(PULL, (request, pass) => {
    asking = view();
    return pass(request);
  });
  standIn.faults.dropRequest(PULL);
  expect(await fresh.sync()).toMatchObject({kind: 'retry'});
  expect(asking).toMatchObject({title: 'Ваши записи загружаются', isBrokenOff: false});
  expect(view()).toMatchObject({isBrokenOff: true});

  const seen: ReturnType<typeof firstPullProgress>[] = [];
  const stop = onFirstPull(() => seen.push(firstPullProgress(fresh.db)));
  later(3600);
  // The fresh phone has a clock of its own, which has to be moved along too.
  fresh.deps.at(deps.now());
  expect(await fresh.sync()).toMatchObject({kind: 'done'});
  stop();
  // Listeners are told of the end as well: the last value is null, and the percentages come before
  // it.
  expect(seen.at(-1)).toBeNull();
  const percents = seen.slice(0, -1) as number[];
  expect(percents.length).toBeGreaterThan(2);
  // Progress must not run backwards. The comparator is needed because a plain sort would put 100
  // before 20.
  expect(percents).toEqual([...percents].sort((a, b) => a - b));
  expect(view()).toBeNull();
});

test('a new sign-in looks for books until the server has said that there are none', async () => {
  const {standIn} = await openSyncingBooks();
  const fresh = await syncingPhone(standIn);
  const title = () => firstPullView(fresh.db, firstPullProgress(fresh.db))?.title;
  seekBooks(fresh.db);
  expect(title()).toBe('Ищу ваши записи');
  // A lost request for the list of spaces is no answer, so the search stays on the screen until
  // the next sync gets one.
  standIn.faults.dropRequest(SPACES);
  await fresh.sync();
  expect(title()).toBe('Ищу ваши записи');
  await fresh.sync();
  expect(title()).toBeUndefined();
});

test('a worker without records of his own waits for none on a day without a network', async () => {
  const {standIn} = await openSyncingBooks();
  const fresh = await syncingPhone(standIn);
  const view = () => firstPullView(fresh.db, firstPullProgress(fresh.db));
  await fresh.sync();
  createObject(fresh.db, {name: 'Дом заказчика'}, fresh.deps);
  // The same stored state as a first download that broke off; the object created here is what
  // tells the two apart.
  writeTeamState(fresh.db, {cursor: 0, space_confirmed: 1, last_error: 'Нет связи'});
  expect(view()).toBeNull();
});

test('an account without records has got all there is, also when the app starts without a network', async () => {
  const {standIn} = await openSyncingBooks();
  const fresh = await syncingPhone(standIn);
  await fresh.client.razu.createSpace(fresh.deps.newId(), 'Бригада');
  expect(await fresh.sync()).toMatchObject({kind: 'done'});
  // Progress is kept per open database, so the reopened one starts without any. That the pull was
  // completed has to come from the stored state.
  const started = await syncingPhone(standIn, {contents: {...fresh, db: reopened(fresh.db)}});
  standIn.faults.dropRequest(PULL);
  expect(await started.sync()).toMatchObject({kind: 'retry'});
  expect(firstPullView(started.db, firstPullProgress(started.db))).toBeNull();
});
