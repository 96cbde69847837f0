/*
 * Runs withSentPhoto over mocked device modules, with the file's first bytes and size set by each
 * row. Every case is tried three times: with compression that works, with compression that fails,
 * and with the file marked exact. The send callback returns the file it was given, so the result
 * shows what would have left.
 */
import {beforeEach, expect, test, vi} from 'vitest';
import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';
import {CLIP, JPEG, PDF, PNG, WEBP} from '../../../tests/server/pictures';
import {withSentPhoto} from './sent-photo';

/**
 * vi.mock calls are lifted above the imports, so the object that their factories use has to be
 * hoisted too.
 */
const device = vi.hoisted(() => ({
  start: new Uint8Array(),
  size: 0,
  compress: () => Promise.resolve('copy'),
  deleted: [] as unknown[],
}));

vi.mock('#/platform/files', () => ({
  openReader: () =>
    Promise.resolve({size: device.size, read: () => Promise.resolve(device.start), close() {}}),
}));
// Looks up device.compress at each call, so that a test can replace it halfway.
vi.mock('#/platform/compress-photo', () => ({compressPhoto: () => device.compress()}));
vi.mock('#/platform/kept-files', () => ({
  deleteFile: (uri: string) => device.deleted.push(uri),
}));

beforeEach(() => {
  device.compress = () => Promise.resolve('copy');
  device.deleted = [];
});

const HEIC = new TextEncoder().encode('0000ftypheic');
const TABLE = new TextEncoder().encode('PK\x03\x04');
const PHOTO = 'image/jpeg';
const UNKNOWN = 'application/octet-stream';

// The last column is the sent name, or null where the file goes out untouched. The limit itself
// still passes; one byte more makes a JPEG.
test.each<[Uint8Array, number, name: string, type: string, sent: string | null]>([
  [JPEG, 1, 'a.jpg', PHOTO, null],
  [JPEG, MAX_TEAM_FILE_BYTES, 'a.heic', 'image/heic', null],
  [JPEG, MAX_TEAM_FILE_BYTES + 1, 'a.jpg', PHOTO, 'a.jpg'],
  [PNG, 1, 'a.png', 'image/png', null],
  [PNG, MAX_TEAM_FILE_BYTES + 1, 'a.b.png', 'image/png', 'a.b.jpg'],
  [HEIC, 1, 'a.jpg', PHOTO, 'a.jpg'],
  [HEIC, 1, 'IMG_1.HEIC', UNKNOWN, 'IMG_1.jpg'],
  [WEBP, 1, 'a', UNKNOWN, 'a.jpg'],
  [new Uint8Array(), 0, 'a.jpg', PHOTO, 'a.jpg'],
  [PDF, MAX_TEAM_FILE_BYTES + 1, 'a.jpg', PHOTO, null],
  [CLIP, 1, 'voice.m4a', 'audio/mp4', null],
  [TABLE, MAX_TEAM_FILE_BYTES + 1, 'a.xlsx', UNKNOWN, null],
])('%s of %i bytes as %s, %s', async (start, size, name, type, sent) => {
  Object.assign(device, {start, size});
  const file = {uri: 'own', name, type};
  const asSent = sent ? {uri: 'copy', name: sent, type: PHOTO} : file;
  expect(await withSentPhoto(file, ready => Promise.resolve(ready))).toEqual(asSent);
  expect(device.deleted).toEqual(sent ? ['copy'] : []);

  // A file that needs no JPEG must not notice that compression is broken.
  device.compress = () => Promise.reject(new Error('Not a picture that I know'));
  const unaided = withSentPhoto(file, ready => Promise.resolve(ready));
  if (sent) await expect(unaided).rejects.toThrow('Not a picture');
  else expect(await unaided).toEqual(file);

  const exact = {...file, exact: true} as const;
  expect(await withSentPhoto(exact, ready => Promise.resolve(ready))).toEqual(exact);
});
