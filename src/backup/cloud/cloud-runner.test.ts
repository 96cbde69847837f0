import {expect, test, vi} from 'vitest';
import {cloudPhone} from '../../../tests/backup/cloud-phone';
import {testStandIn} from '../../../tests/server/stand-in';
import type {CloudRunner} from './cloud-runner';

/**
 * Has 24 characters of the key's alphabet, so it passes the format check and fails only for want
 * of a copy.
 */
const OTHER_KEY = '0123456789ABCDEFGHJKMNPQ';
const UPLOAD_FILE = 'file:///documents/cloud-upload/copy.zip';
const PUT = /^PUT /;
const NO_COPY = 'Копии с таким ключом на сервере нет';

/** A phone with a house in its books and the copy switched on. */
async function setUp() {
  const standIn = testStandIn();
  const sender = await cloudPhone(standIn);
  const key = sender.cloud.enableCloud();
  sender.addObject('Дом');
  return {
    ...sender,
    standIn,
    key,
    // A resumed upload sends no new start, so this count tells resuming from beginning again.
    uploadsStarted: () => standIn.requests('/backups/start').length,
    /** What a new phone gets by the key. */
    objectsOnServer: async () => {
      const fresh = await cloudPhone(standIn);
      await fresh.restoreBy(key);
      return fresh.objects();
    },
  };
}

test('changed books are sent once a day, and at any time on request', async () => {
  const {phone, cloud, addObject, objectsOnServer} = await setUp();
  expect(await cloud.runCloudBackup()).toBe('done');
  addObject('Гараж');
  // The change alone isn't enough: a copy was delivered today, so an unforced run leaves the new
  // object for later.
  expect(await cloud.runCloudBackup()).toBe('skipped');
  expect(await objectsOnServer()).toEqual(['Дом']);

  phone.deps.at('2026-03-11T09:00:00.000Z');
  expect(await cloud.runCloudBackup()).toBe('done');
  // Nothing has changed and a copy has just gone out, yet a forced run skips the check whether one
  // is due.
  expect(await cloud.runCloudBackup(true)).toBe('done');
  expect(await objectsOnServer()).toEqual(['Дом', 'Гараж']);
  expect([...phone.contents.keys()]).toEqual([]);
});

// An empty consent time makes the key count as disabled, hence "off". An empty version is read as
// 1, so like "2" it is below the current version and asks for consent again.
test.each([
  ['cloud_backup_consent_at', '', 'off'],
  ['cloud_backup_consent_version', '2', 'reconsent'],
  ['cloud_backup_consent_version', '', 'reconsent'],
])('with %s "%s" nothing is sent until the user consents', async (setting, value, result) => {
  const {standIn, cloud, set} = await setUp();
  set(setting, value);
  expect(cloud.needsReconsent()).toBe(result === 'reconsent');
  // Even a forced run stops at the consent, before its first request.
  expect(await cloud.runCloudBackup(true)).toBe(result);
  expect(standIn.requests()).toEqual([]);
  cloud.acceptConsent();
  expect(await cloud.runCloudBackup()).toBe('done');
});

test('a mobile network is used only when allowed, and a forced call joins the run in progress', async () => {
  const {cloud, network, set} = await setUp();
  network.wifi = false;
  // The second call joins the run of the first and takes over its unforced result, so its own
  // `force` has no effect. Only the forced call made alone, below, raises the error.
  const both = [cloud.runCloudBackup(), cloud.runCloudBackup(true)];
  expect(await Promise.all(both)).toEqual(['no-wifi', 'no-wifi']);
  await expect(cloud.runCloudBackup(true)).rejects.toThrow('Нет Wi-Fi.');
  set('cloud_backup_wifi_only', '0');
  expect(await cloud.runCloudBackup()).toBe('done');
});

// The first copy and the broken one make two uploads. The resumed one carries the books of its own
// day, so a third follows only when the run is forced and the revision has moved on since.
// Unforced, the delivery just made means that nothing more is due.
test.each([
  {force: false, changed: true, sent: ['Дом'], uploads: 2},
  {force: true, changed: false, sent: ['Дом'], uploads: 2},
  {force: true, changed: true, sent: ['Дом', 'Гараж'], uploads: 3},
])('a broken upload goes on after a restart: %o', async ({force, changed, sent, uploads}) => {
  const {standIn, phone, cloud, startApp, addObject, get, ...server} = await setUp();
  await cloud.runCloudBackup();
  // The chunk arrives and only the answer is lost. That is why the resumed upload needs no second
  // PUT, and the PUTs below equal the starts.
  standIn.faults.loseAnswer(PUT);
  await expect(cloud.runCloudBackup(true)).rejects.toThrow('нет связи с сервером');
  expect(get('cloud_backup_last_error')).toBe('нет связи с сервером');
  if (changed) addObject('Гараж');

  phone.restart();
  // After the restart the upload can be found only through its record in the settings and the
  // archive file.
  expect(await startApp().runCloudBackup(force)).toBe('done');
  expect(await server.objectsOnServer()).toEqual(sent);
  expect([server.uploadsStarted(), standIn.requests(PUT).length]).toEqual([uploads, uploads]);
  expect(get('cloud_backup_last_error')).toBe('');
});

// 413 and 507 are among the final refusals, so the upload is dropped. After 429 or 500 the record
// and the archive both stay, to be resumed.
test.each([
  [413, false],
  [507, false],
  [429, true],
  [500, true],
])('after the answer %i the upload is kept: %s', async (status, kept) => {
  const {standIn, phone, cloud, get} = await setUp();
  // Longer than what is stored: of 300 characters the settings keep 250.
  standIn.faults.answer(PUT, status, {detail: 'я'.repeat(300)});
  expect(await cloud.runCloudBackup()).toBe('skipped');
  expect(get('cloud_backup_last_error')).toBe('я'.repeat(250));
  expect([get('cloud_backup_pending') !== '', phone.contents.has(UPLOAD_FILE)]).toEqual([
    kept,
    kept,
  ]);
});

// The first is broken JSON, the second lacks fields and has a number for its id. Either way the
// archive is packed again and a second upload is started.
test.each(['{', '{"upload_id":7}'])('the pending record %s counts as none', async record => {
  const {standIn, cloud, set, uploadsStarted} = await setUp();
  standIn.faults.dropRequest(PUT);
  await cloud.runCloudBackup();
  set('cloud_backup_pending', record);
  expect(await cloud.runCloudBackup()).toBe('done');
  expect(uploadsStarted()).toBe(2);
});

/**
 * Each of these raises the runner's count of endings, which a running upload compares with the
 * value it began with.
 */
const ENDINGS: [string, (cloud: CloudRunner) => unknown][] = [
  ['switching off', cloud => cloud.disableCloud()],
  ['a deleted account', cloud => cloud.forgetCloudLocal()],
  ['another key', cloud => cloud.rememberRestoredKey(OTHER_KEY)],
  ['a restore', cloud => cloud.abandonUpload()],
];

test.each(
  ENDINGS.flatMap(([name, end]) =>
    ['the build', '/backups/start', PUT].map(step => ({name, step, end})),
  ),
)('$name during $step ends the upload, which leaves nothing', async ({step, end}) => {
  const {standIn, phone, cloud, get, objectsOnServer} = await setUp();
  // For "the build" this matches no request and holds nothing; the phone's first write gives the
  // signal instead.
  const held = standIn.faults.hold(step);
  const building = new Promise<void>(resolve => (phone.onWrite = () => resolve()));
  const run = cloud.runCloudBackup(true);
  await (step === 'the build' ? building : held.arrived);
  // Not awaited until the hold is released: switching off waits for the running upload, which
  // waits for the held answer, so awaiting here would never finish.
  const ending = end(cloud);
  held.release();
  await ending;

  expect(await run).toBe('skipped');
  expect(standIn.requests(/finish$/)).toEqual([]);
  const traces = ['pending', 'snapshot', 'last_at'].map(name => get(`cloud_backup_${name}`));
  // Joined into one string, so that whatever is left shows up in the failure message.
  expect([...traces, get('cloud_backup_last_error'), ...phone.contents.keys()].join('')).toBe('');
  await expect(objectsOnServer()).rejects.toThrow(NO_COPY);
});

test.each(['restore', 'undo'])(
  'after a kill right behind the commit of the %s, the old books are not sent on',
  async how => {
    const {standIn, phone, cloud, startApp, addObject, objectsOnServer} = await setUp();
    const archive = await phone.copy();
    // An undo needs a restore to take back. Both ways end with the house alone, so the garage on
    // the server would betray the old upload.
    if (how === 'undo') await phone.restore(archive);
    addObject('Гараж');
    standIn.faults.dropRequest(PUT);
    await cloud.runCloudBackup();

    // Nobody listens here, so the runner never hears of it.
    await (how === 'undo' ? phone.keeper.undoRestore() : phone.restore(archive));
    phone.restart();
    expect(await startApp().runCloudBackup()).toBe('done');
    expect(await objectsOnServer()).toEqual(['Дом']);
  },
);

// A start over removes the key but doesn't count as an ending, so the upload runs to its end. The
// delivery isn't recorded, because the key is gone by then.
test.each(['/backups/start', PUT, /finish$/])(
  'a start over during %s lets the last copy of the books arrive, and nothing after it',
  async step => {
    const {standIn, phone, cloud, get, addObject, objectsOnServer} = await setUp();
    const held = standIn.faults.hold(step);
    const run = cloud.runCloudBackup();
    await held.arrived;
    await phone.keeper.startOver();
    addObject('Чужой');
    held.release();
    expect(await run).toBe('done');
    expect(await cloud.runCloudBackup(true)).toBe('off');
    expect(await objectsOnServer()).toEqual(['Дом']);
    expect([get('cloud_backup_last_at'), phone.contents.has(UPLOAD_FILE)]).toEqual(['', false]);
  },
);

test('books that a start over has emptied take the place of no copy', async () => {
  const {phone, cloud, addObject, objectsOnServer} = await setUp();
  await cloud.runCloudBackup();
  addObject('Гараж');
  // The start over comes while the archive is being built. The snapshot is then refused for want
  // of the key, and the earlier copy stays on the server.
  const run = cloud.runCloudBackup(true);
  await phone.keeper.startOver();
  expect(await run).toBe('skipped');
  expect(await objectsOnServer()).toEqual(['Дом']);
});

test('a start over and a kill leave no archive of the old books', async () => {
  const {standIn, phone, cloud, startApp} = await setUp();
  standIn.faults.dropRequest(PUT);
  await cloud.runCloudBackup();
  await phone.keeper.startOver();
  phone.restart();
  // A run without a key still removes the waiting archive before it answers "off".
  expect(await startApp().runCloudBackup()).toBe('off');
  expect(phone.contents.has(UPLOAD_FILE)).toBe(false);
});

test('copies that another phone has deleted are sent again, though nothing has changed', async () => {
  const {standIn, phone, cloud, key, get, objectsOnServer} = await setUp();
  await cloud.runCloudBackup();
  expect(await cloud.runCloudBackup()).toBe('skipped');
  const other = await cloudPhone(standIn);
  await other.restoreBy(key);
  await other.cloud.disableCloud();
  await expect(objectsOnServer()).rejects.toThrow(NO_COPY);

  phone.deps.at('2026-03-11T09:00:00.000Z');
  // A lost request proves nothing about the copy, so the day isn't marked as checked and the next
  // run asks again. Its 404 then clears the delivery, which makes a new copy due.
  standIn.faults.dropRequest('/backups/latest');
  expect(await cloud.runCloudBackup()).toBe('skipped');
  standIn.faults.dropRequest(PUT);
  expect(await cloud.runCloudBackup()).toBe('skipped');
  expect(get('cloud_backup_last_at')).toBe('');
  expect(await cloud.runCloudBackup()).toBe('done');
  expect(await objectsOnServer()).toEqual(['Дом']);
});

test('switching off deletes a copy that was being finished, and lets no new one begin', async () => {
  const {standIn, cloud, key, objectsOnServer} = await setUp();
  const finish = standIn.faults.hold(/finish$/);
  const deletion = standIn.faults.hold('/backups/delete');
  void cloud.runCloudBackup();
  await finish.arrived;
  const disabling = cloud.disableCloud();
  finish.release();
  await deletion.arrived;
  // The key is still stored at this moment; the count of running deletions is what turns the run
  // away.
  expect(await cloud.runCloudBackup()).toBe('off');
  deletion.release();
  await disabling;

  await expect(objectsOnServer()).rejects.toThrow(NO_COPY);
  expect(cloud.cloudEnabled()).toBe(false);
  expect(cloud.enableCloud()).not.toBe(key);
});

test('the copy stays on, with its open upload, when the server does not delete', async () => {
  const {standIn, cloud, key, get, uploadsStarted} = await setUp();
  // The two dropped requests are the PUT of the backup and then the deletion.
  standIn.faults.dropRequest(/^PUT |delete$/, 2);
  await cloud.runCloudBackup();
  await expect(cloud.disableCloud()).rejects.toThrow('нет связи с сервером');
  // The same key without its dashes equals the stored one, so the open upload is kept and resumed.
  cloud.rememberRestoredKey(key.replaceAll('-', ''));
  expect(await cloud.runCloudBackup()).toBe('done');
  expect(uploadsStarted()).toBe(1);

  standIn.faults.dropRequest('/backups/start');
  await expect(cloud.runCloudBackup(true)).rejects.toThrow('нет связи с сервером');
  await cloud.disableCloud();
  expect(get('cloud_backup_last_error')).toBe('');
});

test('a key made in the place of an unreadable one has no copy yet, and gets one', async () => {
  const {phone, cloud, get, fetchCopy} = await setUp();
  await cloud.runCloudBackup();
  phone.sql.exec(`UPDATE settings SET value = 'aes-gcm:00' WHERE key = 'cloud_backup_key'`);
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  const key = cloud.enableCloud();
  expect(get('cloud_backup_last_at')).toBe('');
  expect(await cloud.runCloudBackup()).toBe('done');
  // `objectsOnServer` would ask with the first key, so the copy is fetched by the new one.
  await expect(fetchCopy(key)).resolves.toHaveProperty('picked');
});

test('a key that was shown can be read again until the user has it', async () => {
  const {phone, key, startApp} = await setUp();
  phone.restart();
  const cloud = startApp();
  expect(cloud.keyToSave()).toBe(key);
  cloud.keySaved();
  expect(cloud.keyToSave()).toBeNull();

  cloud.enableCloud();
  // A key that the user brings himself counts as saved, even while another was still waiting to be
  // written down.
  cloud.rememberRestoredKey(OTHER_KEY);
  expect(cloud.keyToSave()).toBeNull();
  cloud.enableCloud();
  cloud.forgetCloudLocal();
  expect(cloud.keyToSave()).toBeNull();
});

test('a download that fails leaves no file', async () => {
  const {standIn, phone, cloud, key, fetchCopy} = await setUp();
  // One character short, so it fails before anything is requested.
  await expect(fetchCopy(key.slice(1))).rejects.toThrow('Ключ - 24 символа');
  expect(standIn.requests()).toEqual([]);
  await cloud.runCloudBackup();
  await expect(fetchCopy(OTHER_KEY)).rejects.toThrow(NO_COPY);
  // The copy itself is found here, and the download breaks off at its chunks.
  standIn.faults.answer(/^GET .*chunks/, 404);
  await expect(fetchCopy(key)).rejects.toThrow('сервер ответил 404');
  expect(phone.leftovers()).toEqual([]);
});
