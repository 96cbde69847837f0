import {randomBytes} from 'node:crypto';
import {expect, test} from 'vitest';
import {enterWork} from '../../tests/backup/books';
import {cloudPhone} from '../../tests/backup/cloud-phone';
import {folderOf} from '../../tests/backup/folder';
import {testStandIn} from '../../tests/server/stand-in';
import {hadKey} from './cloud/cloud-settings';
import {lastCopy, lastDeliveryAt, staleBackupDays} from './due';

// What becomes of the books of somebody who switched the copy on once and never thought of it again.

type Phone = Awaited<ReturnType<typeof cloudPhone>>;

/**
 * Null means that there is nothing to warn about, and a number is the days without a delivery. It
 * reads the phone's own database and clock, so the clock must be set before this is called.
 */
const warningOn = ({phone: {db, deps}}: Phone) =>
  staleBackupDays(db, lastDeliveryAt(db), deps.now());

/** Opens the app on each of the days, which enters an object and sends what is due. */
async function workOn(phone: Phone, days: readonly string[]): Promise<void> {
  for (const day of days) {
    phone.phone.deps.at(`${day}T09:00:00.000Z`);
    phone.addObject(day);
    // The outcome isn't checked here, so the same steps serve for days when the run fails or the
    // cloud copy is off.
    await phone.cloud.runCloudBackup();
  }
}

/**
 * A fresh phone each time, so looking into the copies leaves the books of the tested phone as they
 * were.
 */
async function objectsBy(key: string, standIn: ReturnType<typeof testStandIn>) {
  const phone = await cloudPhone(standIn);
  await phone.restoreBy(key);
  return phone.objects();
}

test('a lost phone: the new one warns while it makes no copies, and goes on under the same key', async () => {
  const standIn = testStandIn();
  const lost = await cloudPhone(standIn);
  const key = lost.cloud.enableCloud();
  await workOn(lost, ['2026-01-01', '2026-03-01']);

  const found = await cloudPhone(standIn);
  found.phone.deps.at('2026-03-02T09:00:00.000Z');
  await found.restoreBy(key);
  found.phone.deps.at('2026-04-02T09:00:00.000Z');
  // A month after the restore there is no warning, as nothing has been entered on this phone
  // since.
  expect(warningOn(found)).toBeNull();
  await workOn(found, ['2026-04-03', '2027-03-02']);
  // The days count from the restore on 2026-03-02, not from the copy of 2026-03-01, which would
  // give 366.
  expect(warningOn(found)).toBe(365);

  // The two runs before this delivered nothing, as the 365 shows. Consent lets this phone send
  // under the key it was restored by, and that key isn't offered for saving again.
  found.cloud.acceptConsent();
  expect(await found.cloud.runCloudBackup()).toBe('done');
  expect([warningOn(found), found.cloud.keyToSave()]).toEqual([null, null]);
  expect(await objectsBy(key, standIn)).toEqual(found.objects());
  // Two objects came from the lost phone (2026-01-01 and 2026-03-01) and two were entered on this
  // one (2026-04-03 and 2027-03-02).
  expect(found.objects()).toHaveLength(4);
});

test('an old phone that is given away: whoever gets it reaches none of the copies', async () => {
  const standIn = testStandIn();
  const old = await cloudPhone(standIn);
  const key = old.cloud.enableCloud();
  await workOn(old, ['2026-03-01']);
  const books = old.objects();

  await old.phone.keeper.startOver();
  await workOn(old, ['2026-03-02', '2026-03-03', '2026-03-04', '2026-03-05']);
  // Starting over cuts the phone off from its key: four days of new work later, the copies still
  // hold only the first owner's books.
  expect(await objectsBy(key, standIn)).toEqual(books);

  expect(hadKey(old.phone.db)).toBe(true);
  await expect(old.cloud.enableWithKey('0'.repeat(24))).rejects.toThrow('Копии с таким ключом');
  // A refused key must not leave the cloud copy switched on.
  expect(old.cloud.cloudEnabled()).toBe(false);
  // Switching on anew makes another key, so the two owners' copies lie apart. Switching off later
  // touches nothing under the first key either.
  const another = old.cloud.enableCloud();
  expect(another).not.toBe(key);
  await workOn(old, ['2026-03-06']);
  expect(await objectsBy(another, standIn)).toEqual(old.objects());
  await old.cloud.disableCloud();
  expect(await objectsBy(key, standIn)).toEqual(books);
});

test('a phone that its owner has emptied himself goes on under his key', async () => {
  const standIn = testStandIn();
  const own = await cloudPhone(standIn);
  const key = own.cloud.enableCloud();
  await workOn(own, ['2026-03-01']);
  await own.phone.keeper.startOver();
  // The key is taken in lower case too, and giving it clears the mark that the phone once had one.
  await own.cloud.enableWithKey(key.toLowerCase());
  expect(hadKey(own.phone.db)).toBe(false);
  await workOn(own, ['2026-03-02']);
  // The emptied phone's next copy is now what the key gives, so the object of 2026-03-01 isn't in
  // it.
  expect(await objectsBy(key, standIn)).toEqual(['2026-03-02']);
});

test('a broken line: a copy that arrives late is as old as its books, and the next one follows at once', async () => {
  const standIn = testStandIn();
  const slow = await cloudPhone(standIn);
  const key = slow.cloud.enableCloud();
  slow.cloud.keySaved();
  // Four dropped uploads cover the four working days that follow, so none of their copies arrives.
  standIn.faults.dropRequest(/^PUT /, 4);
  await workOn(slow, ['2026-03-10', '2026-03-12', '2026-03-14', '2026-03-16']);
  // Six days lie between 2026-03-10, the first day of work, and 2026-03-16.
  expect([warningOn(slow), lastCopy(slow.phone.db, 'cloud')]).toEqual([
    6,
    {at: null, missing: null, error: 'нет связи с сервером'},
  ]);

  // The first of them arrives now, and the line breaks again before the next.
  standIn.faults.dropRequest('/backups/start');
  await workOn(slow, ['2026-03-20']);
  // The waiting copy gets through although a start request is dropped. Its time is that of the
  // books inside it, not of its arrival on 2026-03-20, so the warning goes on with 10 days.
  expect(lastCopy(slow.phone.db, 'cloud').at).toBe('2026-03-10T09:00:00.000Z');
  expect([warningOn(slow), await objectsBy(key, standIn)]).toEqual([10, ['2026-03-10']]);

  // The clock hasn't moved since the failed run: the next copy must not wait for another day.
  await slow.cloud.runCloudBackup();
  expect([warningOn(slow), lastCopy(slow.phone.db, 'cloud')]).toEqual([
    null,
    {at: '2026-03-20T09:00:00.000Z', missing: null, error: null},
  ]);
  expect(await objectsBy(key, standIn)).toEqual(slow.objects());
});

const MB = 2 ** 20;

/** The photos that a phone has, by their names. */
const photosOn = ({phone}: Phone) =>
  Object.keys(phone.keptFiles()).flatMap(name => /^photos\/(.+)\.jpg$/.exec(name)?.[1] ?? []);

test('a year with photos: all records go, with as many photos as the server takes, the newest first', async () => {
  const standIn = testStandIn();
  const busy = await cloudPhone(standIn);
  const key = busy.cloud.enableCloud();
  // Twelve photos count as 1200 MB without such files being made. Ten of them go and two are
  // reported missing.
  busy.phone.device.files.fileSize = () => Promise.resolve(100 * MB);
  const months = Array.from({length: 12}, (_, i) => `2026-${String(i + 1).padStart(2, '0')}-10`);
  for (const day of months) {
    busy.phone.deps.at(`${day}T09:00:00.000Z`);
    enterWork(busy.phone, day);
    expect(await busy.cloud.runCloudBackup()).toBe('done');
  }
  expect(lastCopy(busy.phone.db, 'cloud')).toMatchObject({missing: '2', error: null});

  const found = await cloudPhone(standIn);
  await found.restoreBy(key);
  // January and February, the oldest, lose their photos but keep their records.
  expect([found.objects(), photosOn(found)]).toEqual([months, months.slice(2)]);
});

test('a copy that the server refuses is packed again the day after, however often the app is opened', async () => {
  const standIn = testStandIn();
  const busy = await cloudPhone(standIn);
  const key = busy.cloud.enableCloud();
  standIn.faults.answer('/backups/start', 413, {detail: 'Нет места'});
  // Fifteen openings on one day, each with a newly started app, so the refusal must be remembered
  // outside the running app. Only the first opening asks the server.
  for (let hour = 9; hour < 24; hour++) {
    busy.phone.deps.at(`2026-03-10T${String(hour).padStart(2, '0')}:00:00.000Z`);
    busy.addObject(`${hour}`);
    expect(await busy.startApp().runCloudBackup()).toBe('skipped');
  }
  expect(standIn.requests('/backups/start')).toHaveLength(1);
  await workOn(busy, ['2026-03-11']);
  expect(await objectsBy(key, standIn)).toEqual(busy.objects());
});

test('a full phone: old copies make room for new ones, then photos stay behind, and a good copy is always there', async () => {
  const standIn = testStandIn();
  const full = await cloudPhone(standIn);
  const {phone, cloud} = full;
  const pickFolder = () =>
    Promise.resolve('content://com.android.externalstorage/tree/primary%3AК');
  const {folder, folders, run} = await folderOf(phone, {faults: {pickFolder}});
  let room = 12 * MB;
  // The phone's files and the backup folder share one space, so each copy in the folder leaves
  // less for the next.
  const free = () => {
    const lying = [...phone.contents.values(), ...folder.values()];
    return lying.reduce((left, {length}) => left - length, room);
  };
  const needRoom = () => {
    if (free() < 0) throw new Error('ENOSPC');
  };
  phone.device.files.freeBytes = () => Promise.resolve(free());
  phone.onWrite = (_, needsRoom) => needsRoom && needRoom();
  const copyIntoFolder = folders.copyIntoFolder;
  // The check comes after the copying, so a file that doesn't fit already lies in the folder when
  // the error is thrown.
  folders.copyIntoFolder = async (address, uri) => {
    await copyIntoFolder(address, uri);
    needRoom();
  };
  const key = cloud.enableCloud();
  const days = Array.from({length: 8}, (_, i) => `2026-03-${10 + i}`);
  for (const day of days) {
    phone.deps.at(`${day}T09:00:00.000Z`);
    enterWork(phone, day);
    // Random bytes don't compress, so each photo takes its full quarter of a megabyte in a copy as
    // well.
    phone.keep(`photos/${day}.jpg`, randomBytes(MB / 4));
    // Films and games have come since.
    const isFull = day === days.at(-1);
    // Leaves exactly 1.1 MB free: with 5 MB free, for example, the room shrinks by 3.9 MB.
    if (isFull) room -= free() - 1.1 * MB;
    expect([await run(), await cloud.runCloudBackup()]).toEqual(['done', 'done']);
    expect(lastCopy(phone.db, 'cloud').missing === null).toBe(!isFull);
  }
  const [newest] = [...folder.keys()].sort().reverse();
  const [found, next] = [await cloudPhone(standIn), await cloudPhone(standIn)];
  await found.restoreBy(key);
  await next.phone.restore(folder.get(newest!)!);
  for (const restored of [found, next]) {
    expect(restored.objects()).toEqual(days);
    const photos = photosOn(restored);
    expect(photos.length).toBeGreaterThan(0);
    // How many photos fit isn't fixed, but they must be the latest: three would be those of the
    // 15th, 16th and 17th.
    expect(photos).toEqual(days.slice(-photos.length));
  }
});
