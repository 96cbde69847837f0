/*
 * Tests packing and unpacking against each other and against independent implementations, Node's
 * checksum and fflate's zip functions. Archives live in memory: pack collects the output of
 * packZip, and unpacking runs unpackZip over a buffer and records what was written and closed.
 * Damaged archives are made by overwriting single header fields of a good one, so each case
 * reaches one particular check. The refusals are split by whether a writer had been opened by
 * then.
 */
import {randomBytes} from 'node:crypto';
import {crc32 as standardCrc32} from 'node:zlib';
import {strToU8, unzipSync, zipSync} from 'fflate';
import {describe, expect, it} from 'vitest';
import {crc32} from './crc32';
import {isSafeEntryName, MAX_ENTRIES} from './entries';
import type {PackEntry} from './pack-zip';
import {packZip} from './pack-zip';
import {unpackZip} from './unpack-zip';

const TEXT = strToU8('Кабель 3×2,5 '.repeat(100));
const A = 'photos/a.jpg';

/**
 * For toMatchObject: the message must match in full, while other members of the error, such as its
 * cause, are ignored.
 */
const refusal = (message: string) => ({name: 'BackupError', message});

async function pack(entries: PackEntry[], limit?: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  await packZip(entries, chunk => chunks.push(chunk), limit);
  return Buffer.concat(chunks);
}

function unpacking(archive: Uint8Array, limit?: number) {
  // A name appears here as soon as its writer is opened, even if nothing is written, so an empty
  // record proves that none was.
  const written: Record<string, Uint8Array[]> = {};
  const closed: string[] = [];
  const source = {
    size: archive.length,
    // Past the end subarray gives fewer bytes and doesn't throw, so truncated archives exercise
    // the length check in readExact.
    read: (offset: number, length: number) => archive.subarray(offset, offset + length),
    close() {},
  };
  const openWriter = (name: string) => {
    const chunks: Uint8Array[] = (written[name] = []);
    return {write: (bytes: Uint8Array) => chunks.push(bytes), close: () => void closed.push(name)};
  };
  const content = (name: string) => Buffer.concat(written[name]!);
  // The promise is handed over unawaited, so that tests can expect its rejection; the other
  // members are complete only once it has settled.
  return {names: unpackZip(source, openWriter, limit), written, closed, content};
}

it.each([
  ['varnek-kelo.db', true],
  ['manifest.json', true],
  ['team/requests/x.json', true],
  ['photos/_a-1.b.jpg', true],
  ['team/x.json', false],
  ['photos/a/b.jpg', false],
  ['photos/.hidden', false],
  ['Photos/a.jpg', false],
  ['photos/фото.jpg', false],
  ['photos/a.jpg\n', false],
  ['../a', false],
  ['a.jpg', false],
])('the name %j is safe: %s', (name, isSafe) => {
  expect(isSafeEntryName(name)).toBe(isSafe);
});

it('continues the standard checksum over pieces, wherever they lie in memory', () => {
  const bytes = randomBytes(40);
  // The eight starts vary the alignment in memory, and the splits include an empty first and an
  // empty second half.
  for (let start = 0; start < 8; start++) {
    for (let middle = start; middle <= 40; middle++) {
      const halves = [bytes.subarray(start, middle), bytes.subarray(middle)] as const;
      expect(crc32(halves[1], crc32(halves[0]))).toBe(standardCrc32(bytes.subarray(start)));
    }
  }
});

describe('packing', () => {
  it('gives back what went in, whatever the sizes of the chunks, with method 8 throughout', async () => {
    // Covers no chunk at all, empty chunks, and lengths around 65,535, the most that one stored
    // deflate block holds: 65,536 needs a second block for its last byte.
    const sizes = [[], [0], [1], [65_535, 1, 0], [65_536], [98_304, 32_768], [524_288, 200_001]];
    const files = sizes.flatMap((lengths, i) =>
      [false, true].map(deflate => ({
        name: `photos/${i}-${deflate}`,
        deflate,
        parts: lengths.map(length => randomBytes(length).fill(7, length >> 1)),
      })),
    );
    const archive = await pack(files.map(file => ({...file, chunks: () => file.parts})));

    const methods = new Set<number>();
    // The filter only collects the methods; it returns true for every file, so all of them are
    // unpacked.
    const foreign = unzipSync(archive, {filter: file => !!methods.add(file.compression)});
    const {names, content} = unpacking(archive);
    expect(await names).toEqual(files.map(({name}) => name));
    expect([...methods]).toEqual([8]);
    for (const {name, parts} of files) {
      const whole = Buffer.concat(parts);
      expect([content(name).equals(whole), whole.equals(foreign[name]!)]).toEqual([true, true]);
    }
  });

  const entry = (name: string, bytes = 0) => ({name, chunks: () => [new Uint8Array(bytes)]});
  // With a limit of 1000, the 1001 zeros are refused although they would deflate to far less, and
  // the 990 bytes because headers and names add more than 100.
  it.each([
    ['недопустимое имя в архиве: ../a', [entry('../a')]],
    ['в архиве слишком много файлов', Array.from({length: MAX_ENTRIES + 1}, () => entry(A))],
    ['архив больше 4 ГБ - не поддерживается', [{...entry(A, 1001), deflate: true}]],
    ['архив больше 4 ГБ - не поддерживается', [entry(A, 990)]],
  ])('writes no archive that could not be opened: %s', async (message, entries) => {
    await expect(pack(entries, 1000)).rejects.toMatchObject(refusal(message));
  });
});

describe('unpacking', () => {
  const whole = Buffer.from(zipSync({[A]: TEXT, 'photos/b.jpg': TEXT}));
  // The archive has no comment, so its last 22 bytes are the end record; the directory's offset
  // stands 16 bytes into it.
  const end = whole.length - 22;
  const directory = whole.readUInt32LE(end + 16);
  // Changes a copy, so the cases can't affect one another. The width is in bytes.
  const patched = (offset: number, value: number, width = 4) => {
    const archive = Buffer.from(whole);
    archive.writeUIntLE(value, offset, width);
    return archive;
  };

  it('takes what a file manager made: folders, stored and empty entries, a comment', async () => {
    const stored = zipSync({photos: {'a.jpg': TEXT, empty: new Uint8Array()}}, {level: 0});
    // The 65,535 trailing bytes are the most the search for the end record can cross; one more is
    // refused below. The limit equals the text's length, which shows that it is inclusive and that
    // the folder and the empty file add nothing.
    const {names, content} = unpacking(Buffer.concat([stored, Buffer.alloc(65_535)]), TEXT.length);
    expect(await names).toEqual([A, 'photos/empty']);
    expect([content(A), content('photos/empty')]).toEqual([Buffer.from(TEXT), Buffer.alloc(0)]);
  });

  // Cutting 40 bytes off the front leaves the end record intact, but the directory it describes
  // would now run past the end. The last 'b.jpg' is the name in the directory, so changing it
  // there makes two entries with one name. Zeroing the first local signature is noticed only by
  // dataOffset, still before a writer is opened.
  it.each([
    ['это не zip или архив оборван (не докачан?)', new Uint8Array()],
    ['это не zip или архив оборван (не докачан?)', whole.subarray(0, -1)],
    ['это не zip или архив оборван (не докачан?)', Buffer.concat([whole, Buffer.alloc(65_536)])],
    ['архив оборван (не докачан?)', whole.subarray(40)],
    ['архив больше 4 ГБ - не поддерживается', patched(end + 10, 0xffff, 2)],
    ['архив больше 4 ГБ - не поддерживается', patched(end + 16, 0xffffffff)],
    ['в архиве слишком много файлов', patched(end + 10, 20_001, 2)],
    ['архив повреждён (каталог)', patched(end + 10, 20_000, 2)],
    ['архив повреждён (каталог)', patched(end + 12, 2 ** 24 + 1)],
    ['архив повреждён (каталог)', patched(directory, 0)],
    ['архив зашифрован', patched(directory + 8, 1, 2)],
    ['в архиве посторонний файл: ../x', zipSync({[A]: TEXT, '../x': TEXT})],
    [`в архиве дважды ${A}`, patched(whole.lastIndexOf('b.jpg'), 'a'.charCodeAt(0), 1)],
    [`неизвестное сжатие в ${A}`, patched(directory + 10, 12, 2)],
    ['архив слишком большой после распаковки', patched(directory + 24, 0xffffffff)],
    [`архив повреждён: ${A}`, patched(0, 0)],
  ])('refuses before it writes: %s', async (message, archive) => {
    const {names, written} = unpacking(archive);
    await expect(names).rejects.toMatchObject(refusal(message));
    expect(written).toEqual({});
  });

  // The byte 0xff at the start of the data announces a block type that deflate doesn't have, so
  // the decompressor itself fails. The text has 2,000 bytes, so a declared 5 is exceeded and 9,000
  // is never reached.
  it.each([
    [`архив повреждён: ${A}`, patched(30 + A.length, 0xff, 1)],
    [`архив повреждён или слишком большой: ${A}`, patched(directory + 24, 5)],
    [`архив повреждён: ${A} - ${TEXT.length} байт из 9000`, patched(directory + 24, 9000)],
    [`архив повреждён: ${A} - не сходится контрольная сумма`, patched(directory + 16, 1)],
  ])('stops at a damaged entry and closes it: %s', async (message, archive) => {
    const {names, closed} = unpacking(archive);
    await expect(names).rejects.toMatchObject(refusal(message));
    // The damaged entry is closed exactly once, and the second entry is never opened.
    expect(closed).toEqual([A]);
  });

  it('inflates a bomb only as far as its declared size', async () => {
    const bomb = Buffer.from(zipSync({[A]: new Uint8Array(30e6)}, {level: 1}));
    // Declares 20 million bytes for an entry that holds 30 million.
    bomb.writeUInt32LE(20e6, bomb.readUInt32LE(bomb.length - 6) + 24);
    const {names, written, content} = unpacking(bomb);
    await expect(names).rejects.toMatchObject(refusal(`архив повреждён или слишком большой: ${A}`));
    expect(content(A).length).toBeLessThanOrEqual(20e6);
    // A written piece is a view into the chunk that came out of the decompressor, so its buffer
    // shows that chunk's size: 16,384 bytes in, at most about 1,032 times as many out, or 16.9
    // million.
    expect(written[A]![0]!.buffer.byteLength).toBeLessThan(17e6);
  });
});
