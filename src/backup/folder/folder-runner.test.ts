/*
 * Runs automatic copies from a test phone into a folder kept in memory, and checks the outcome,
 * the files that remain and what the settings record. Each test replaces single folder operations
 * to imitate storage that refuses, loses or misreports files. A plain `run()` stands for the
 * automatic copy, which reports trouble as `skipped`; `run(true)` is the user's request, which
 * copies unchanged books too and throws on failure.
 */
import {randomBytes} from 'node:crypto';
import {expect, test, vi} from 'vitest';
import {lastDeliveryAt} from '#/backup/due';
import {getSetting} from '#/db/settings';
import {createManualPurchase} from '#/ledger/buying/purchases';
import type {Folders} from '../../../tests/backup/folder';
import {folderOf} from '../../../tests/backup/folder';
import {BackupPhone} from '../../../tests/backup/phone';
import {backupFolderLabel} from './copy-names';

const named = (moment: string) => `varnek-kelo-автокопия-${moment}.zip`;
/**
 * The phone's clock starts at 09:00 UTC, and names use local time, so the expected names hold in a
 * zone three hours ahead of UTC.
 */
const TODAY = named('10.03.2026-1200');
/**
 * Gives a function, so the rejected promise comes into being only when the operation is called and
 * can be handled there.
 */
const fail = (message: string) => () => Promise.reject(new Error(message));

async function setUp(faults?: Partial<Folders>, there?: string[], canPickFolder?: boolean) {
  const phone = new BackupPhone();
  return {phone, ...(await folderOf(phone, {faults, there, canPickFolder}))};
}

// The system's own storage counts as part of the phone, so a copy there isn't one that outlasts
// it, and the default kinds show none. Both addresses give a time once the `phone` kind is asked
// for as well.
test.each([
  ['content://com.android.externalstorage.documents/tree/primary%3ADownload', null],
  ['content://com.google.android.apps.docs.storage/tree/1', '2026-03-10T09:00:00.000Z'],
])('a copy in %s is one outside the phone since %s', async (address, since) => {
  const {phone, run} = await setUp({pickFolder: () => Promise.resolve(address)});
  expect([await run(), await run()]).toEqual(['done', 'skipped']);
  expect(lastDeliveryAt(phone.db)).toBe(since);
  expect(lastDeliveryAt(phone.db, ['local', 'phone'])).toBe('2026-03-10T09:00:00.000Z');
});

// Only what follows the last `/tree/` counts, less the volume's name. Where nothing would remain,
// as with `primary:`, the name stays, and a broken escape such as `100%` is shown undecoded.
test.each([
  ['content://a/tree/primary%3ADownload%2F%D0%9A', 'Download/К'],
  ['content://a/tree/x/tree/1A2B-3C4D%3ABackups', 'Backups'],
  ['content://a/tree/primary%3A', 'primary:'],
  ['content://a/tree/100%', '100%'],
  ['', null],
])('the folder %s is shown as %s', (uri, label) => {
  expect(backupFolderLabel(uri)).toBe(label);
});

test('nothing is built without a folder, nor where the system forgets it', async () => {
  const none = await setUp({pickFolder: () => Promise.resolve(null)});
  const forgotten = await setUp({}, [], false);
  expect([await none.run(true), await forgotten.run(true)]).toEqual(['no-folder', 'no-folder']);
});

test('unchanged books are copied once, and again only on request', async () => {
  const {phone, folder, run} = await setUp();
  expect(await run()).toBe('done');
  phone.deps.at('2026-04-01T21:05:00.000Z');
  // The request arrives while the first run is under way and makes no copy of its own. Asked one
  // after the other, both requests succeed, but within the same minute they share a name, so the
  // folder gains one file.
  expect(await Promise.all([run(), run(true)])).toEqual(['skipped', 'skipped']);
  expect([await run(true), await run(true)]).toEqual(['done', 'done']);
  // 21:05 UTC on 1 April is 00:05 on 2 April locally; the time keeps its leading zeros.
  expect([...folder.keys()]).toEqual([TODAY, named('02.04.2026-0005')]);
  expect(phone.leftovers()).toEqual([]);
});

const sevenDaysOf = (month: string) => [1, 2, 3, 4, 5, 6, 7].map(d => named(`2${d}.${month}-0900`));

test('the seven newest automatic copies stay, and all other files', async () => {
  // Neither name fits the pattern of an automatic copy: one has another prefix, the other goes on
  // after `.zip`.
  const others = ['varnek-kelo-копия-01.01.2020.zip', `${named('01.01.2020-0900')}.txt`];
  const [, ...newer] = sevenDaysOf('02.2026');
  const all = [...sevenDaysOf('02.2026'), named('31.12.2025-2359'), ...others];
  const {folder, run} = await setUp({}, all);
  // An empty file can't be a whole copy. It goes without taking one of the seven places; had it
  // counted, the copy of 22 February would have been lost.
  folder.set(named('09.03.2026-0900'), new Uint8Array());
  await run();
  expect([...folder.keys()]).toEqual([...newer, ...others, TODAY]);
});

test('copies that a kill has torn go, and push out no whole one', async () => {
  const [, ...newer] = sevenDaysOf('02.2026');
  const {phone, folder, folders, startApp} = await setUp({}, sevenDaysOf('02.2026'));
  // Kept before the loop puts its own function in place, so that the last run can copy for real.
  const {copyIntoFolder} = folders;
  for (const day of ['08', '09']) {
    phone.deps.at(`2026-03-${day}T09:00:00.000Z`);
    await new Promise<void>(killed => {
      // Imitates an app killed in mid-copy: two bytes of a ZIP reach the folder, and the promise
      // never settles, so nothing after it runs. Waiting for `killed` instead of the run lets the
      // test go on.
      folders.copyIntoFolder = () => {
        folder.set(named(`${day}.03.2026-1200`), Uint8Array.of(0x50, 0x4b));
        killed();
        return new Promise(() => {});
      };
      void startApp().runAutoBackup();
    });
  }
  folders.copyIntoFolder = copyIntoFolder;
  phone.deps.at('2026-03-10T09:00:00.000Z');
  // A fresh start finds both torn files and removes them; the six newer February copies and
  // today's make seven.
  expect(await startApp().runAutoBackup()).toBe('done');
  expect([...folder.keys()]).toEqual([...newer, TODAY]);
});

test('with the clock set back the new copy stays too', async () => {
  // By name these are all later than today's copy, which would sort eighth and be the one to
  // delete.
  const {folder, run} = await setUp({}, sevenDaysOf('12.2026'));
  await run();
  expect(folder.has(TODAY)).toBe(true);
});

test('old copies that cannot be deleted fail no run', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  // Removing today's name succeeds, so it is just the old copies that fail. The new copy is in
  // place by then, and a warning is enough.
  const removeFromFolder = (_: string, name: string) =>
    name === TODAY ? Promise.resolve() : fail('locked')();
  const {run} = await setUp({removeFromFolder}, sevenDaysOf('02.2026'));
  expect(await run()).toBe('done');
  expect(warn).toHaveBeenCalledWith('автокопия: старые копии не удалились', new Error('locked'));
});

// The fast way may reject, report success with no file to show for it, or leave a copy that the
// listing doesn't confirm. In each case the archive must still arrive whole.
test.each<[string, Partial<Folders>]>([
  ['takes no copied file', {copyIntoFolder: fail('unsupported')}],
  ['loses a copied file', {copyIntoFolder: () => Promise.resolve()}],
  ['lists nothing', {listFolder: () => Promise.resolve([])}],
])('a folder that %s gets the copy piece by piece', async (_, faults) => {
  const {phone, folder, run} = await setUp(faults);
  // Random bytes hardly compress, so the archive stays large, and opening it afterwards shows
  // whether the pieces fit together.
  const photo_uris = [phone.keep('receipts/a.jpg', randomBytes(700_000))];
  const items = [
    {new_material: {name: 'Кабель', unit: 'м', is_consumable: false}, qty: 1, price: 1},
  ];
  createManualPurchase(phone.db, {doc_date: '2026-03-10', items, photo_uris}, phone.deps);
  expect(await run()).toBe('done');
  expect((await phone.open(folder.get(TODAY)!)).manifest.files).toBe(1);
});

test('a full phone costs a folder in another app none of its copies', async () => {
  const pickFolder = () => Promise.resolve('content://com.google.android.apps.docs.storage/tree/1');
  // Both ways of writing fail, so no new copy exists. The seven old ones must outlive that:
  // deleting them from another app's storage need not free room on the phone.
  const full = {copyIntoFolder: fail('ENOSPC'), createInFolder: fail('ENOSPC')};
  const {folder, run} = await setUp({pickFolder, ...full}, sevenDaysOf('02.2026'));
  expect(await run()).toBe('skipped');
  expect([...folder.keys()]).toEqual(sevenDaysOf('02.2026'));
});

// Each row pairs the message for the user with the fault behind it. In the first, the listing
// gives today's file 5 bytes, which isn't the size of the archive; the last two reach the same
// message from a missing folder and a refused write.
test.each<[string, Partial<Folders>]>([
  [
    'копия в папку записалась не целиком - проверьте место на телефоне и папку',
    {listFolder: () => Promise.resolve([{name: TODAY, size: 5}])},
  ],
  [
    'не удалось записать данные - проверьте, есть ли свободное место на телефоне',
    {copyIntoFolder: fail('ENOSPC'), createInFolder: fail('ENOSPC')},
  ],
  [
    'нет доступа к папке - нажмите «Сделать копию сейчас»',
    {hasFolderAccess: () => Promise.resolve(false)},
  ],
  [
    'папка недоступна - проверьте её или выберите другую',
    {listFolder: fail('A requested file or directory could not be found')},
  ],
  [
    'папка недоступна - проверьте её или выберите другую',
    {copyIntoFolder: fail('Permission denied'), createInFolder: fail('Permission denied')},
  ],
])('a failed copy stays due and is told: %s', async (message, faults) => {
  const {phone, folder, run} = await setUp(faults);
  expect(await run()).toBe('skipped');
  expect(getSetting(phone.db, 'backup_last_error')).toBe(message);
  await expect(run(true)).rejects.toThrow(message);
  // An empty revision makes `shouldCreateBackup` say yes, so the next automatic run tries again.
  expect(getSetting(phone.db, 'backup_last_revision')).toBeNull();
  // Neither a partial copy in the folder nor scratch files on the phone may outlast the two failed
  // runs.
  expect([...folder.keys(), ...phone.leftovers()]).toEqual([]);
});
