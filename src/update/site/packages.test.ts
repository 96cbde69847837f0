/*
 * Tests the download, check and installation of packages against a phone made of a map of files, a
 * fake download and a fake installer. Each case gets its own from phone() and looks at the files
 * left behind, the calls made or the progress heard. ANNOUNCED carries the true digest of BYTES,
 * so any other content kept under its name fails the check.
 */
import {createHash, randomBytes} from 'node:crypto';
import {afterEach, expect, it, test, vi} from 'vitest';
import {UPDATE_ORIGIN} from '#/domain/maker';
import {promised} from '#/platform/open-files';
import {memoryFiles} from '../../../tests/backup/storage';
import {build} from '../../../tests/update/builds';
import {isTrustedUpdateUrl} from './origin';
import type {PackageDevice} from './packages';
import {Packages} from './packages';

const CACHE = 'file:///cache/';
const APK = `${CACHE}update-45.apk`;
const BYTES = new Uint8Array(randomBytes(600_000));
/**
 * The copy has a buffer of exactly its 32 bytes. sha256Digest below hands out .buffer, which for a
 * Node Buffer may be a larger shared pool.
 */
const digestOf = (bytes: Uint8Array) =>
  Uint8Array.from(createHash('sha256').update(bytes).digest());
const ANNOUNCED = build(45, {sha256: Buffer.from(digestOf(BYTES)).toString('hex')});
const DAMAGED = 'Файл обновления повреждён или подменён - не устанавливаю.';

afterEach(() => void vi.useRealTimers());

function phone() {
  const contents = new Map<string, Uint8Array>();
  // Stores the bytes whatever the status, so a failed reply leaves a file behind as well.
  const serving =
    (bytes: Uint8Array, status?: number): PackageDevice['downloadPackage'] =>
    (_url, to) =>
      promised(() => (contents.set(to, bytes), status));
  const download = vi.fn(serving(BYTES, 200));
  const installer = vi.fn<PackageDevice['requestInstaller']>().mockResolvedValue();
  const packages = new Packages({
    ...memoryFiles(contents, 'file:///documents/', () => {}),
    readBytes: uri => promised(() => contents.get(uri)!),
    writeBytes: (uri, bytes) => promised(() => void contents.set(uri, bytes)),
    downloadPackage: download,
    requestInstaller: installer,
    sha256Digest: bytes => promised(() => digestOf(bytes).buffer),
  });
  const heard: (number | null | 'end')[] = [];
  packages.subscribeProgress(
    fraction => heard.push(fraction),
    () => heard.push('end'),
  );
  const names = () => [...contents.keys()].map(uri => uri.slice(CACHE.length)).sort();
  return {packages, contents, names, download, serving, installer, heard};
}

// The origin must match letter for letter: capitals, http or a host that merely begins alike are
// refused. So is a rest that climbs out of the path, hides a dot as %2E, or holds a backslash or
// an @.
test.each([
  [`${UPDATE_ORIGIN}builds/app-1.2.apk`, true],
  [`${UPDATE_ORIGIN.toUpperCase().replace('HTTPS', 'https')}app.apk`, false],
  [`${UPDATE_ORIGIN.replace('https', 'http')}app.apk`, false],
  [`${UPDATE_ORIGIN.slice(0, -1)}.other.example/app.apk`, false],
  ...['a/../b', '%2E/b', 'a\\b', '@other.example'].map(rest => [UPDATE_ORIGIN + rest, false]),
] as [string, boolean][])('%s is trusted: %s', (url, trusted) => {
  expect(isTrustedUpdateUrl(url)).toBe(trusted);
});

it('downloads once for two presses, and not at all for a later one', async () => {
  const {packages, names, download, installer} = phone();
  await Promise.all([ANNOUNCED, ANNOUNCED].map(packages.downloadAndInstall));
  expect(names()).toEqual(['update-45.apk', 'update-45.apk.ok']);
  await packages.downloadAndInstall(ANNOUNCED);
  expect(download).toHaveBeenCalledOnce();
  // Three presses, two requests: the first two share a run, and the third finds the package with
  // its marker and needs no download.
  expect(installer.mock.calls).toEqual([[APK], [APK]]);
});

// The marker holds code, name and address, so a change in either of the last two makes the kept
// package useless. An empty lost deletes nothing.
test.each([
  ['the record names another address', {url: `${UPDATE_ORIGIN}other.apk`}, ''],
  ['the record names another version', {latest: '2.0'}, ''],
  ['the package is gone', {}, APK],
  ['the app was killed before the marker', {}, `${APK}.ok`],
])('downloads again when %s', async (_, change, lost) => {
  const {packages, contents, download} = phone();
  await packages.downloadAndInstall(ANNOUNCED);
  contents.delete(lost);
  await packages.downloadAndInstall({...ANNOUNCED, ...change});
  expect(download).toHaveBeenCalledTimes(2);
});

test.each([
  [{url: 'https://other.example/app.apk'}, /^Адрес обновления не с [\w.-]+ - не скачиваю\.$/],
  [{sha256: undefined}, 'Сервер не прислал контрольную сумму обновления - не скачиваю.'],
])('downloads nothing for %j', async (change, message) => {
  const {packages, download} = phone();
  await expect(packages.downloadAndInstall({...ANNOUNCED, ...change})).rejects.toThrow(message);
  expect(download).not.toHaveBeenCalled();
});

// The first two fail by status, before the file leaves its .part name; the third lacks its last
// byte and fails by digest.
test.each([
  [404, 'Не скачалось (ответ сервера 404). Проверьте сеть и повторите.'],
  [undefined, 'Не скачалось (ответ сервера -). Проверьте сеть и повторите.'],
  [200, DAMAGED],
])('installs nothing of other bytes with status %s, and starts afresh', async (status, message) => {
  const {packages, download, serving, installer} = phone();
  download.mockImplementationOnce(serving(BYTES.subarray(0, -1), status));
  await expect(packages.downloadAndInstall(ANNOUNCED)).rejects.toThrow(message);
  expect(installer).not.toHaveBeenCalled();
  await packages.downloadAndInstall(ANNOUNCED);
  expect(download).toHaveBeenCalledTimes(2);
});

it('checks a kept package each time, and throws away one that has changed', async () => {
  const {packages, contents, names, installer} = phone();
  await packages.downloadAndInstall(ANNOUNCED);
  // Same size and an intact marker, so only the digest can tell. slice() keeps BYTES itself from
  // being reversed.
  contents.set(APK, BYTES.slice().reverse());
  await expect(packages.downloadAndInstall(ANNOUNCED)).rejects.toThrow(DAMAGED);
  expect(names()).toEqual([]);
  expect(installer).toHaveBeenCalledOnce();
});

// Of size 1000, 5 bytes are still 0 % and 505 still 50 %, so both are dropped, while 500 and 510
// get through. Without a size each null is passed on.
test.each([
  [1000, [0, 0.5, 0.51, 1, 'end']],
  [-1, [0, null, null, null, null, 1, 'end']],
])('tells the progress of a download of size %i', async (size, reports) => {
  const {packages, download, serving, heard} = phone();
  download.mockImplementationOnce((url, to, onProgress) => {
    for (const written of [5, 500, 505, 510]) onProgress(written, size);
    return serving(BYTES, 200)(url, to, onProgress);
  });
  await packages.downloadAndInstall(ANNOUNCED);
  expect(heard).toEqual(reports);
});

it("goes on with a build's download when another's ends", async () => {
  const {packages, download} = phone();
  // Without a digest this run fails before any download, while the other goes on under its own
  // code.
  const older = packages.downloadAndInstall({...ANNOUNCED, code: 44, sha256: undefined});
  const newer = packages.downloadAndInstall(ANNOUNCED);
  await expect(older).rejects.toThrow();
  expect(packages.isDownloading()).toBe(true);
  // Joins the run still going; had the older one's end cleared it, this press would start a run of
  // its own.
  await Promise.all([newer, packages.downloadAndInstall(ANNOUNCED)]);
  expect(download).toHaveBeenCalledOnce();
  expect(packages.isDownloading()).toBe(false);
});

test.each([
  ['ActivityAlreadyStartedException', /^Установщик уже открыт\./],
  ['Caused by: IntentLauncher activity is already started.', /^Установщик уже открыт\./],
  ['No Activity found', /^No Activity found$/],
])("passes on the installer's refusal %s", async (refusal, message) => {
  const {packages, installer} = phone();
  installer.mockRejectedValue(new Error(refusal));
  await expect(packages.downloadAndInstall(ANNOUNCED)).rejects.toThrow(message);
});

it('waits three seconds for an installer that stays open, and drops its later failure', async () => {
  vi.useFakeTimers();
  const {packages, installer} = phone();
  // Fails after 5 seconds, when the wait of 3 is over and the run has already resolved.
  installer.mockImplementation(() => new Promise((_, reject) => setTimeout(reject, 5000)));
  const run = packages.downloadAndInstall(ANNOUNCED);
  await vi.advanceTimersByTimeAsync(2900);
  expect(packages.isDownloading()).toBe(true);
  await vi.advanceTimersByTimeAsync(200);
  await run;
  // Lets the late rejection happen: left unhandled, it would fail the test run.
  await vi.runAllTimersAsync();
});

it('clears away the files of installed builds only', async () => {
  const {packages, contents, names} = phone();
  // A different ending, a later build and a name without a number: the last gives NaN, which is
  // never <= 57.
  const kept = ['update-57.apk.tmp', 'update-58.apk', 'update-x.apk'];
  const all = ['update-57.apk', 'update-56.apk.ok', 'update-12.apk.part', ...kept];
  for (const name of all) contents.set(CACHE + name, BYTES);
  // With the installed code unknown, nothing may be removed.
  await packages.cleanupDownloadedApks(null);
  expect(names()).toHaveLength(all.length);
  await packages.cleanupDownloadedApks(57);
  expect(names()).toEqual(kept);
});
