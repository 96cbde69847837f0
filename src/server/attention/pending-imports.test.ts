/*
 * Checks how PendingImports spaces its questions to the server and remembers what was taken, with
 * a mocked client, a database in memory and a clock set by hand. Consuming fails by default, so
 * the tests also show that a lost consume call does no harm to the counts.
 */
import {beforeEach, expect, it, vi} from 'vitest';
import {getSetting} from '#/db/settings';
import {fixedDeps, memoryDb} from '../../../tests/support';
import type {ImportClient} from './pending-imports';
import {PendingImports} from './pending-imports';

const offered = (...ids: number[]) => ids.map(id => ({id, created_at: '2026-03-10', result: {}}));

const client = {
  importPending: vi.fn<ImportClient['importPending']>(),
  importConsume: vi.fn<ImportClient['importConsume']>(),
};

beforeEach(() => {
  client.importPending.mockReset().mockResolvedValue(offered(1, 2));
  client.importConsume.mockReset().mockRejectedValue(new Error('нет сети'));
});

function openImports() {
  const [db, deps] = [memoryDb(), fixedDeps('2026-03-10T09:00:00.000Z')];
  return {db, deps, imports: new PendingImports(db, client, deps)};
}

it('asks the server once a minute, also when it does not answer', async () => {
  const {deps, imports} = openImports();
  client.importPending.mockRejectedValueOnce(new Error('нет сети'));
  expect(await imports.count()).toBe(0);
  // One millisecond short of a minute since the failed question, which counts as asked all the
  // same.
  deps.at('2026-03-10T09:00:59.999Z');
  expect(await imports.count()).toBe(0);
  expect(client.importPending).toHaveBeenCalledOnce();
  // Forcing asks despite the minute and starts a new one from 09:00:59.999.
  expect(await imports.count(true)).toBe(2);
  // Exactly 60 000 ms after the forced question, which is enough to ask again: the third call.
  deps.at('2026-03-10T09:01:59.999Z');
  client.importPending.mockResolvedValue([]);
  expect(await imports.count()).toBe(0);
  expect(client.importPending).toHaveBeenCalledTimes(3);
});

it('never offers again what the phone has taken, also while an answer is under way', async () => {
  const {imports} = openImports();
  await imports.count();
  const listener = vi.fn();
  imports.subscribe(listener);

  // Not awaited, so the import is marked taken before the answer is filtered.
  const underWay = imports.fetch();
  imports.markTaken(1);
  // Marking drops the count from 2 to 0, which tells the listener once.
  expect(imports.last()).toBe(0);
  expect(listener).toHaveBeenCalledOnce();
  expect(await underWay).toEqual(offered(2));
  // The first call comes from marking, the second from the answer that still lists 1.
  expect(client.importConsume.mock.calls).toEqual([[1], [1]]);
  // Marking also resets the minute, so this asks again and finds only 2 left.
  expect(await imports.count()).toBe(1);
});

it('remembers the last thirty', () => {
  const {db, imports} = openImports();
  for (let id = 1; id <= 31; id++) imports.markTaken(id);
  // After the loop 31 down to 2 are kept. Marking 5 again moves it to the front instead of adding
  // it twice, so the length stays 30.
  imports.markTaken(5);
  const ids = JSON.parse(getSetting(db, 'import_consumed_ids')!) as number[];
  expect(ids.slice(0, 2)).toEqual([5, 31]);
  expect(ids).toHaveLength(30);
  expect(ids).not.toContain(1);
});
