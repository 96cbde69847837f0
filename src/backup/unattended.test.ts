import {expect, test} from 'vitest';
import {cloudPhone} from '../../tests/backup/cloud-phone';
import {testStandIn} from '../../tests/server/stand-in';
import {lastCopy, lastDeliveryAt, staleBackupDays} from './due';

// What becomes of the books of somebody who switched the copy on once and never thought of it again.

type Phone = Awaited<ReturnType<typeof cloudPhone>>;

const warningOn = ({phone: {db, deps}}: Phone) =>
  staleBackupDays(db, lastDeliveryAt(db), deps.now());

/** Opens the app on each of the days, which enters an object and sends what is due. */
async function workOn(phone: Phone, days: readonly string[]): Promise<void> {
  for (const day of days) {
    phone.phone.deps.at(`${day}T09:00:00.000Z`);
    phone.addObject(day);
    await phone.cloud.runCloudBackup();
  }
}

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
  expect(warningOn(found)).toBeNull();
  await workOn(found, ['2026-04-03', '2027-03-02']);
  expect(warningOn(found)).toBe(365);

  found.cloud.acceptConsent();
  expect(await found.cloud.runCloudBackup()).toBe('done');
  expect([warningOn(found), found.cloud.keyToSave()]).toEqual([null, null]);
  expect(await objectsBy(key, standIn)).toEqual(found.objects());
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
  expect(await objectsBy(key, standIn)).toEqual(books);

  expect(old.cloud.hadKey()).toBe(true);
  await expect(old.cloud.enableWithKey('0'.repeat(24))).rejects.toThrow('Копии с таким ключом');
  expect(old.cloud.cloudEnabled()).toBe(false);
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
  await own.cloud.enableWithKey(key.toLowerCase());
  expect(own.cloud.hadKey()).toBe(false);
  await workOn(own, ['2026-03-02']);
  expect(await objectsBy(key, standIn)).toEqual(['2026-03-02']);
});

test('a broken line: a copy that arrives late is as old as its books, and the next one follows at once', async () => {
  const standIn = testStandIn();
  const slow = await cloudPhone(standIn);
  const key = slow.cloud.enableCloud();
  standIn.faults.dropRequest(/^PUT /, 4);
  await workOn(slow, ['2026-03-10', '2026-03-12', '2026-03-14', '2026-03-16']);
  expect([warningOn(slow), lastCopy(slow.phone.db, 'cloud')]).toEqual([
    6,
    {at: null, missing: null, error: 'нет связи с сервером'},
  ]);

  // The first of them arrives now, and the line breaks again before the next.
  standIn.faults.dropRequest('/backups/start');
  await workOn(slow, ['2026-03-20']);
  expect(lastCopy(slow.phone.db, 'cloud').at).toBe('2026-03-10T09:00:00.000Z');
  expect([warningOn(slow), await objectsBy(key, standIn)]).toEqual([10, ['2026-03-10']]);

  await slow.cloud.runCloudBackup();
  expect([warningOn(slow), lastCopy(slow.phone.db, 'cloud')]).toEqual([
    null,
    {at: '2026-03-20T09:00:00.000Z', missing: null, error: null},
  ]);
  expect(await objectsBy(key, standIn)).toEqual(slow.objects());
});
