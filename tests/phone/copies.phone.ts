/*
 * Builds a backup with one 3 MB photo while the faked clock stands still, and opens it again to
 * count its files. A copy that waited for an ordinary timer would never finish.
 */
import {expect, it, jest} from '@jest/globals';
import {buildBackupZip, openBackupZip} from '#/backup/backups';
import {appDb, seedDeps} from '#/db/app-db';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {documents, fileIn, writeBytes} from '#/platform/files';
import {randomBytes} from '#/platform/random';
import {startDatabase} from '#/shell/start/start-database';

it('finishes a copy after the app has left the screen, where Android stops all timers', async () => {
  // The real timer has to be taken before the clock is faked. Idle callbacks run on it, so they
  // are the one kind of waiting that still moves on here.
  const nextTask = setTimeout;
  jest.useFakeTimers({doNotFake: ['performance']});
  const requestIdle = jest.fn((callback: () => void) => nextTask(callback, 0));
  Object.assign(globalThis, {requestIdleCallback: requestIdle});
  startDatabase(appDb, seedDeps, null);
  const photo = fileIn(documents, 'receipts', 'a.jpg');
  await writeBytes(photo, randomBytes(3_000_000));
  const items = [
    {new_material: {name: 'Кабель', unit: 'м', is_consumable: false}, qty: 1, price: 1},
  ];
  const bought = {doc_date: '2026-03-10', items, photo_uris: [photo]};
  createManualPurchase(appDb, bought, seedDeps);

  const {manifest} = await openBackupZip(await buildBackupZip());
  expect(manifest.files).toBe(1);
  expect(requestIdle).toHaveBeenCalled();
});
