import {bytesToHex, hexToBytes} from '@noble/hashes/utils.js';
import {expect, test} from 'vitest';
import * as crypto from '#/platform/crypto.web';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {cloudApi} from './cloud-api';
import {
  deriveKeys,
  formatRecoveryKey,
  generateRecoveryKey,
  normalizeRecoveryKey,
} from './recovery-key';
import type {PendingUpload} from './transfer';
import {DEFAULT_CHUNK_BYTES, downloadCopy, sealedSize, uploadCopy} from './transfer';

const KEY = '0123456789ABCDEFGHJKMNPQ';

test('a key is its random bytes, five bits a character', () => {
  // Fifteen bytes are 120 bits, so 24 characters. The first bytes, 00 44 32, read in fives as
  // 00000 00001 00010 00011, the values 0 to 3; the last five bits are 10111, or 23, which is Q.
  const random = () => hexToBytes('00443214c74254b635cf84653a56d7');
  expect(generateRecoveryKey({random})).toBe(KEY);
  expect(formatRecoveryKey(KEY)).toBe('0123-4567-89AB-CDEF-GHJK-MNPQ');
});

test.each([
  [' oi23–4567—89ab_cdef.ghjk-\nmnpq', KEY],
  ['OL23456789ABCDEFGHJKMNPQ', KEY],
  [KEY.slice(1), null],
  [`${KEY}0`, null],
  [KEY.replace('Q', 'U'), null],
])('%j is read as the key %s', (typed, key) => {
  expect(normalizeRecoveryKey(typed)).toBe(key);
});

test('what is derived from a key never changes', async () => {
  const {backupId, auth, enc} = await deriveKeys(crypto, KEY);
  // The first two values find a copy on the server and the third opens it, so a derivation with
  // other results would cut users off from copies already made. Don't adjust these to make the
  // test pass.
  expect([backupId, auth, bytesToHex(enc)]).toEqual([
    '96482dc00aecca30bc28a9bdc653c683',
    'adc34534d67975e9e87bf5a482767412430da1b6c0a8eba7fd751a76982b8ddd',
    '838c9848b8e97a1ce6848418bb9e239f60727846ea60134cd85cb3d7c7794c8f',
  ]);
});

async function setUp(size: number) {
  const standIn = testStandIn();
  const api = cloudApi((await testPhone(standIn)).client);
  const keys = await deriveKeys(crypto, KEY);
  // The fill repeats ten bytes, and 4 MiB divided by ten leaves 4, so the second chunk begins
  // inside the pattern.
  const content = Buffer.alloc(size, 'смета');
  const reads: number[] = [];
  const source = {
    size,
    read(offset: number, length: number) {
      // Logs the chunk's index: an offset of 4,194,304 gives 1. A read off the chunk borders would
      // show as a fraction.
      reads.push(offset / DEFAULT_CHUNK_BYTES);
      return content.subarray(offset, offset + length);
    },
  };
  const upload = (options?: Parameters<typeof uploadCopy>[4]) =>
    uploadCopy(api, crypto, keys, source, options);
  async function comesBackWhole(from = api, withKeys = keys) {
    const chunks: Uint8Array[] = [];
    await downloadCopy(from, crypto, withKeys, plain => chunks.push(plain));
    return Buffer.concat(chunks).equals(content);
  }
  // Leaves the server with chunk 0 but not chunk 1. By then both have been read, so the log is
  // emptied and later holds just what the next upload reads.
  async function breakOffAtSecondChunk() {
    let pending!: PendingUpload;
    standIn.faults.dropRequest(/^PUT .*\/1$/);
    await expect(upload({onStarted: opened => (pending = opened)})).rejects.toThrow('нет связи');
    reads.length = 0;
    return pending;
  }
  return {standIn, api, keys, reads, upload, comesBackWhole, breakOffAtSecondChunk};
}

// An empty copy still takes one chunk, since the count is at least 1; a single byte over 4 MiB
// opens a second.
test.each([
  [0, [0]],
  [DEFAULT_CHUNK_BYTES, [0]],
  [DEFAULT_CHUNK_BYTES + 1, [0, 1]],
])('a copy of %i bytes goes up in the chunks %j and comes back', async (size, chunks) => {
  const {reads, upload, comesBackWhole} = await setUp(size);
  await upload();
  expect(reads).toEqual(chunks);
  expect(await comesBackWhole()).toBe(true);
});

test('the same chunk is never sealed the same way twice', async () => {
  // Key, text and associated data are equal both times, so the results can differ only by a fresh
  // IV. One byte of text makes 29 sealed ones.
  const seal = () => crypto.encrypt(new Uint8Array(32), Uint8Array.of(1), Uint8Array.of(2));
  const sealed = await seal();
  expect(sealed).toHaveLength(sealedSize(1));
  expect(sealed).not.toEqual(await seal());
});

test('a resumed upload reads only what the server lacks, and reports every chunk', async () => {
  const {reads, upload, comesBackWhole, breakOffAtSecondChunk} = await setUp(
    DEFAULT_CHUNK_BYTES + 1,
  );
  const pending = await breakOffAtSecondChunk();
  const progress: string[] = [];
  // Chunk 0 is skipped but still reported, so the progress doesn't jump.
  await upload({pending, onProgress: (done, total) => progress.push(`${done}/${total}`)});
  expect({reads, progress}).toEqual({reads: [1], progress: ['1/2', '2/2']});
  expect(await comesBackWhole()).toBe(true);
});

// A size of 5 differs from the source's, so the server isn't even asked what it has; an unknown id
// makes that question fail. Either way both chunks are read again.
test.each([{size: 5}, {upload_id: 'unknown'}])('an upload with %o starts anew', async other => {
  const {reads, upload, breakOffAtSecondChunk} = await setUp(DEFAULT_CHUNK_BYTES + 1);
  await upload({pending: {...(await breakOffAtSecondChunk()), ...other}});
  expect(reads).toEqual([0, 1]);
});

// The first answer is well formed but names another chunk size; the second lacks the upload's id.
// Both must fail before `onStarted`, or the caller would keep an upload that can't go on.
test.each([
  [{upload_id: 'u', chunk_bytes: 1024}, 'сервер ждёт другой размер куска - обновите приложение'],
  [{chunk_bytes: DEFAULT_CHUNK_BYTES}, 'ответ сервера не по контракту'],
])('nothing is sent after the answer %o', async (answer, message) => {
  const {standIn, reads, upload} = await setUp(1);
  standIn.faults.answer('/backups/start', 200, answer);
  await expect(upload({onStarted: () => expect.unreachable()})).rejects.toThrow(message);
  expect(reads).toEqual([]);
});

test('a download asks again for a chunk that did not come, and gives up in the end', async () => {
  const {standIn, api, keys, upload} = await setUp(DEFAULT_CHUNK_BYTES + 1);
  await upload();
  const download = async () => {
    const pauses: number[] = [];
    // Resolves at once and notes the delay, so no test waits for real. Infinity in the list marks
    // a download that gave up.
    const pause = (ms: number) => Promise.resolve(pauses.push(ms));
    await downloadCopy(api, crypto, keys, () => {}, {pause}).catch(() => pauses.push(Infinity));
    return pauses;
  };
  // Two failures worth a retry cost two pauses, and the third request succeeds. A 404 is passed on
  // without a pause. The lasting fault comes last: three pauses, then a fourth request whose error
  // ends the download.
  standIn.faults.cutBody(/^GET .*chunks.1$/, 'break');
  standIn.faults.answer(/^GET .*chunks.1$/, 502);
  expect(await download()).toEqual([1000, 5000]);
  standIn.faults.answer(/^GET .*chunks.1$/, 404);
  expect(await download()).toEqual([Infinity]);
  standIn.faults.dropRequest(/^GET .*chunks/, Infinity);
  expect(await download()).toEqual([1000, 5000, 15_000, Infinity]);
});

test('a chunk out of its place, another cipher key and a short copy are refused', async () => {
  const {api, keys, upload, comesBackWhole} = await setUp(DEFAULT_CHUNK_BYTES + 1);
  await upload();
  const closed = 'копия не расшифровывается - ключ не тот или копия повреждена';
  // Swaps chunks 0 and 1. Each arrives intact, but its index is part of the associated data, so it
  // doesn't open in the other's place.
  await expect(
    comesBackWhole({...api, get: (id, index, auth) => api.get(id, 1 - index, auth)}),
  ).rejects.toThrow(closed);
  await expect(comesBackWhole(api, {...keys, enc: new Uint8Array(32)})).rejects.toThrow(closed);
  const latest = await api.latest(keys.backupId, keys.auth);
  // Every chunk opens here; only the sum of their lengths, one byte below the stated size, gives
  // the copy away.
  await expect(
    comesBackWhole({...api, latest: () => Promise.resolve({...latest, size: latest.size + 1})}),
  ).rejects.toThrow('копия скачалась не целиком - попробуйте ещё раз');
});
