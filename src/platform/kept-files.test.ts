/*
 * Runs the functions that keep, find, delete and encode files against a map from address to
 * content. The mocked file calls read and change that map, so a test sets entries to arrange files
 * and looks them up to see the effect. The tests share it, and it is reset to one picked photo
 * before each.
 */
import {beforeEach, expect, it, test, vi} from 'vitest';
import {
  deleteFile,
  fileExists,
  holdDeletions,
  isPdf,
  keepFile,
  liesIn,
  toDataUri,
} from './kept-files';

/**
 * Hoisted along with the mocks below, whose functions close over it.
 */
const files = vi.hoisted(() => new Map<string, string>());

function contentOf(uri: string): string {
  const content = files.get(uri);
  if (content === undefined) throw new Error(`${uri} is missing`);
  return content;
}

// The phone's file system: addresses and their contents.
vi.mock('./files', () => ({
  documents: 'file:///documents/',
  cache: 'file:///cache/',
  exists: (uri: string) => files.has(uri),
  fileIn: (folder: string, ...names: string[]) => folder + names.join('/'),
  // A missing source throws at once here; keepFile is async, so its caller still gets a rejection.
  copyFile(from: string, to: string) {
    files.set(to, contentOf(from));
    return Promise.resolve();
  },
  removeFile(uri: string) {
    // Throws for an absent address too, so that a test can show deleteFile swallowing the error.
    if (!files.delete(uri)) throw new Error(`${uri} is locked`);
  },
  readBase64: (uri: string) => Promise.resolve(btoa(contentOf(uri))),
}));
vi.mock('./random', () => ({
  randomBytes: (count: number) => crypto.getRandomValues(new Uint8Array(count)),
}));

const PICKED = 'file:///cache/picked.png';

beforeEach(() => {
  files.clear();
  files.set(PICKED, 'photo');
});

it('copies the same picked photo under two names and leaves it where it was', async () => {
  const kept = [await keepFile(PICKED, 'photos', 'jpg'), await keepFile(PICKED, 'photos', 'jpg')];
  expect(new Set(kept).size).toBe(2);
  for (const uri of kept) {
    expect(uri).toMatch(/^file:\/\/\/documents\/photos\/[0-9a-f-]{36}\.jpg$/);
    expect(files.get(uri)).toBe('photo');
  }
  expect(files.has(PICKED)).toBe(true);
});

it('lets the failure of a copy reach the screen', async () => {
  await expect(keepFile('file:///cache/gone.png', 'photos', 'jpg')).rejects.toThrow('is missing');
});

it('deletes a file and takes a locked or missing one for deleted', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  deleteFile(PICKED);
  expect(files.size).toBe(0);
  // PICKED is gone by now: removeFile throws and deleteFile only warns. For null it returns
  // earlier.
  expect(() => [PICKED, '', null].forEach(deleteFile)).not.toThrow();
});

it('deletes no file that is still needed, nor one of which that can’t be told', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The first pass of the loop is told true; the second gets an error, as "damaged" isn't in the
  // map. That error comes before removeFile is reached, so the file stays.
  const isNeeded = vi
    .fn()
    .mockReturnValueOnce(true)
    .mockImplementationOnce(() => contentOf('damaged'));
  const stop = holdDeletions(isNeeded);
  for (let time = 0; time < 2; time++) {
    deleteFile(PICKED);
    expect(files.has(PICKED)).toBe(true);
  }
  // Puts back the default that holds nothing; the hold is module state and would last into later
  // tests.
  stop();
  deleteFile(PICKED);
  expect(files.has(PICKED)).toBe(false);
});

test.each([
  ['file:///documents/photos/1.jpg', true],
  ['file:///documents/team/requests/1.pdf', true],
  ['file:///cache/picked.png', true],
  ['file:///documents/SQLite/varnek-kelo.db', false],
  ['file:///documents/photos/../SQLite/varnek-kelo.db', false],
  ['file:///documents/backup/before.zip', false],
  ['file:///storage/Download/passport.pdf', false],
  ['content://media/1', false],
])('a row that names %s has a file of its own: %s', (uri, isOwn) => {
  // Foreign addresses are stored as well, so a false below comes from the ownership rule and not
  // from absence.
  files.set(uri, 'content');
  expect(fileExists(uri)).toBe(isOwn);
  deleteFile(uri);
  expect(files.has(uri)).toBe(!isOwn);
});

it('turns a file into a data address, or into nothing', async () => {
  expect(await toDataUri(PICKED)).toBe('data:image/jpeg;base64,cGhvdG8=');
  expect(await toDataUri(PICKED, 'image/png')).toBe('data:image/png;base64,cGhvdG8=');
  expect(await toDataUri('file:///cache/gone.png')).toBeNull();
});

test.each([
  ['file:///receipts/SCAN.PDF', true],
  ['file:///receipts/scan.pdf.jpg', false],
])('%s is a PDF: %s', (path, pdf) => {
  expect(isPdf(path)).toBe(pdf);
});

// Addresses are decoded before the check: "%2E%2E" becomes a ".." segment and is refused, while
// "%E0" is malformed, makes decodeURIComponent throw and counts as outside.
test.each([
  ['file:///documents/photos/1.jpg', true],
  ['file:///documents/varnek-kelo.db', false],
  ['file:///documents/photos/../varnek-kelo.db', false],
  ['file:///documents/photos/%2E%2E/varnek-kelo.db', false],
  ['file:///documents/photos/%E0', false],
  ['content://media/1', false],
])('%s is one of the photos: %s', (uri, photo) => {
  expect(liesIn('file:///documents/photos/', uri)).toBe(photo);
});
