import {beforeEach, describe, expect, test, vi} from 'vitest';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {purchases} from '#/db/schema/ledger';
import {teamState} from '#/db/schema/team';
import {sha256Hex} from '#/domain/sha256';
import type {WireRecord} from '#/server/formats/team-records';
import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';
import {uuid5} from '#/sync/name-ids';
import {TeamStore} from '#/sync/pass/store';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {AT, DAY, uuid} from '../../../tests/server/team-replies';
import {
  deviceApplyDeps,
  deviceCommandFile,
  deviceDropCommandFile,
  previewRequestFile,
} from './attachments';
import {filesNamedBy} from './coming-files';
import {deviceTeamFiles} from './device-files';

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * `vi.mock` calls are lifted above the imports and other declarations, so the object that their
 * factories use has to be hoisted too. Its members are changed and it is never replaced, since the
 * factories hold on to this one.
 */
const device = vi.hoisted(() => ({
  db: null as Database | null,
  files: new Map<string, Uint8Array<ArrayBuffer>>(),
  /** The files that were read, each as often as it was. */
  read: [] as string[],
  /** Its disk changes the last byte of what it is given. */
  spoils: false,
}));

vi.mock('#/db/app-db', () => ({
  // A getter, because each test has a database of its own and must not get that of the test
  // before.
  get appDb() {
    return device.db;
  },
  nowIso: () => '',
  seedDeps: {},
}));
vi.mock('#/platform/digest', () => import('#/platform/digest.web'));
vi.mock('#/platform/random', () => ({
  randomBytes: (count: number) => crypto.getRandomValues(new Uint8Array(count)),
}));
vi.mock('#/platform/files', () => ({
  documents: 'file:///documents',
  cache: 'file:///cache',
  fileIn: (...names: string[]) => names.join('/'),
  exists: (uri: string) => device.files.has(uri),
  fileSize: (uri: string) => Promise.resolve(device.files.get(uri)!.length),
  readBytes(uri: string) {
    device.read.push(uri);
    return Promise.resolve(device.files.get(uri)!);
  },
  removeFile: (uri: string) => device.files.delete(uri),
  // `slice` stops at the end of the file, so asking a photo of three bytes for its first eight
  // gives three. Reads made here are not noted in `device.read`.
  openReader(uri: string) {
    const bytes = device.files.get(uri)!;
    const read = (from: number, length: number) =>
      Promise.resolve(bytes.slice(from, from + length));
    return Promise.resolve({size: bytes.length, read, close() {}});
  },
  // The damage goes into a copy. Were the caller's own array changed, a check that compares it
  // with what was written would find them equal.
  writeBytes(uri: string, bytes: Bytes) {
    device.files.set(uri, device.spoils ? bytes.slice().fill(0, -1) : bytes);
    return Promise.resolve();
  },
  removeFolder(folder: string) {
    for (const uri of device.files.keys()) if (uri.startsWith(folder)) device.files.delete(uri);
    return Promise.resolve();
  },
}));

vi.mock('#/platform/compress-photo', () => ({
  compressPhoto(uri: string) {
    // The third byte is the first one of the source, so that a test can tell which content the
    // copy was made from.
    device.files.set(
      'file:///cache/copy.jpg',
      Uint8Array.of(0xff, 0xd8, device.files.get(uri)![0]!),
    );
    return Promise.resolve('file:///cache/copy.jpg');
  },
}));

const [SPACE, FILE] = [uuid(900), uuid(901)];
const PHOTO = 'file:///documents/photos/a.JPEG';
const PDF = 'file:///documents/receipts/a.pdf';
const JPEG = Uint8Array.of(0xff, 0xd8, 1);
const jpegOf = (size: number): Bytes => {
  const bytes = new Uint8Array(size);
  bytes.set(JPEG);
  return bytes;
};
/**
 * As long as `JPEG` and with the same beginning, so that only a comparison of content or digest
 * tells them apart.
 */
const OTHER = Uint8Array.of(0xff, 0xd8, 2);
const REFERENCE = `razu-file:${FILE}`;

function naming(uri: unknown, field = 'uri'): WireRecord {
  const data = {[field]: uri};
  return {entity: 'output_photos', id: uuid(1), data, updated_at: AT, deleted: false};
}

async function phoneWithSpace() {
  const standIn = testStandIn();
  const {db, deps, client, files} = await testPhone(standIn, {signedInAs: '+79001234567'});
  Object.assign(device, {db, files, read: [], spoils: false});
  await client.razu.createSpace(SPACE, 'Иван');
  db.update(teamState).set({space: SPACE, space_confirmed: 1}).run();
  const store = new TeamStore(db, deps);
  const teamFiles = deviceTeamFiles(client.razu);
  return {
    standIn,
    db,
    store,
    api: client.razu,
    encode: (record: WireRecord) => teamFiles.encode(record, store),
    async receive(...uris: string[]) {
      for (const id of filesNamedBy(uris.map(uri => naming(uri)))) await teamFiles.fetch(id, store);
    },
    transfers: () => standIn.requests(/files/).length,
    serve: (bytes: Bytes) => standIn.writeFile(SPACE, {id: FILE, mime: '', bytes}),
    /** The next download is not what its header says. */
    garble: () =>
      standIn.faults.add(
        /GET .*files/,
        async (request, pass) => new Response(OTHER, await pass(request)),
      ),
  };
}

let phone: Awaited<ReturnType<typeof phoneWithSpace>>;
beforeEach(async () => {
  phone = await phoneWithSpace();
});

async function failsForGood(work: Promise<unknown>, message: string): Promise<void> {
  await expect(work).rejects.toEqual(new DomainError(message));
}

describe('on the way out', () => {
  // Built as `teamFileId` builds it, with the digest in the name: new content at the same address
  // gets another id.
  const idOf = (bytes: Bytes) => uuid5(SPACE, `team-file:${PHOTO}:${sha256Hex(bytes)}`);

  test('a file goes once for each content, and leaves no copy behind', async () => {
    const record = naming(PHOTO);
    device.files.set(PHOTO, JPEG);
    const encoded = await phone.encode(record);
    // `uploaded` hashes the kept file first only if something has already gone from this address,
    // so the first sending reads the photo just once.
    expect(device.read.filter(uri => uri === PHOTO)).toHaveLength(1);
    expect([record, encoded]).toEqual([naming(PHOTO), naming(`razu-file:${idOf(JPEG)}`)]);
    expect((await phone.encode(naming(PHOTO, 'photo_uri'))).data.photo_uri).toBe(encoded.data.uri);
    for (const ready of [encoded, naming(''), naming(null)]) {
      expect(await phone.encode(ready)).toEqual(ready);
    }
    expect(phone.transfers()).toBe(1);

    device.files.set(PHOTO, OTHER);
    await phone.encode(record);
    expect(phone.standIn.spaceFiles(SPACE)).toEqual(
      [JPEG, OTHER].map(bytes => ({id: idOf(bytes), mime: 'image/jpeg', bytes})),
    );
    expect([...device.files.keys()]).toEqual([PHOTO]);
  });

  // The first fails `isTaken` by its kind, the second by one byte of size, although it begins as a
  // JPEG.
  test.each<[string, Bytes]>([
    ['few can show', new TextEncoder().encode('0000ftypheic')],
    ['is too large', jpegOf(MAX_TEAM_FILE_BYTES + 1)],
  ])('a photo that %s goes as a JPEG, and stays as it is on the phone', async (_, bytes) => {
    device.files.set(PHOTO, bytes);
    const {data} = await phone.encode(naming(PHOTO));
    const [sent] = phone.standIn.spaceFiles(SPACE);
    expect(sent).toMatchObject({mime: 'image/jpeg', bytes: Uint8Array.of(0xff, 0xd8, bytes[0]!)});
    // The registry has the digest of the JPEG, not of the photo that is kept. `intact` fails with
    // `read`, then makes the JPEG anew with `readToSend` and finds the same digest, so nothing is
    // downloaded and the count stays at 1.
    await phone.receive(data.uri as string);
    expect([phone.transfers(), [...device.files.keys()]]).toEqual([1, [PHOTO]]);
    expect(device.files.get(PHOTO) === bytes).toBe(true);
  });

  test('a photo that went as it was, before others became JPEGs, goes no second time', async () => {
    const heic = new TextEncoder().encode('0000ftypheic');
    device.files.set(PHOTO, heic);
    // With a digest of the bytes as they are kept, `uploaded` finds the id through `hashAsKept`
    // and never comes to making a JPEG.
    phone.store.rememberFile(FILE, PHOTO, sha256Hex(heic));
    expect(await phone.encode(naming(PHOTO))).toEqual(naming(REFERENCE));
    expect(phone.transfers()).toBe(0);
  });

  test.each<[unknown, number | null, string]>([
    [PHOTO, null, 'Файл не найден на телефоне'],
    [PDF, 0, 'Файл больше 10 МБ или пустой'],
    [PDF, MAX_TEAM_FILE_BYTES + 1, 'Файл больше 10 МБ или пустой'],
    ['content://1', null, 'Неизвестный путь файла'],
    [0, null, 'Неизвестный путь файла'],
    [REFERENCE, null, 'Файл ещё не подготовлен'],
  ])('%s of %s bytes is the fault of its record alone', async (uri, size, message) => {
    if (size !== null) device.files.set(uri as string, new Uint8Array(size));
    // `Batches` needs the field to send the record without that file where the column may be null.
    const failure = {name: 'TeamRecordError', message, field: 'photo_uri'};
    await expect(phone.encode(naming(uri, 'photo_uri'))).rejects.toMatchObject(failure);
  });

  test('a file of the largest size goes', async () => {
    device.files.set(PHOTO, new Uint8Array(MAX_TEAM_FILE_BYTES));
    await phone.encode(naming(PHOTO));
    expect(phone.standIn.spaceFiles(SPACE)).toHaveLength(1);
  });

  test('a copy that differs, here or there, is not remembered', async () => {
    device.files.set(PHOTO, JPEG);
    const stored = {id: idOf(JPEG), sha256: sha256Hex(JPEG), size: 3, mime: ''};
    // The server reports success, but once with another id and once with another digest;
    // `uploaded` requires both to match.
    for (const differing of [{id: FILE}, {sha256: sha256Hex(OTHER)}]) {
      phone.standIn.faults.answer(/files/, 200, {...stored, ...differing});
      await failsForGood(phone.encode(naming(PHOTO)), 'Загруженный файл отличается от снимка');
    }
    device.spoils = true;
    await failsForGood(phone.encode(naming(PHOTO)), 'Файл отправки не прошёл проверку');
    expect(phone.store.fileInfo(stored.id)).toBeUndefined();
    expect([...device.files.keys()]).toEqual([PHOTO]);
  });
});

describe('on the way in', () => {
  const PULLED = `file:///documents/photos/${FILE}.jpg`;

  test('a file comes once, among the photos, and again when it is damaged', async () => {
    phone.serve(JPEG);
    await phone.receive(REFERENCE, '', REFERENCE);
    await phone.receive(REFERENCE);
    // A file that came from the space is remembered under its address here, so a record that names
    // it gets the same id back and nothing is uploaded.
    expect(await phone.encode(naming(PULLED))).toEqual(naming(REFERENCE));
    expect(phone.transfers()).toBe(1);

    // The damaged file has the right length, so it is the digest that makes `fetch` download it
    // again to the same address.
    device.files.set(PULLED, OTHER);
    await phone.receive(REFERENCE);
    expect([...device.files]).toEqual([[PULLED, JPEG]]);
  });

  test('a lost file of the phone comes back under a new address', async () => {
    phone.serve(JPEG);
    // The registry knows the file, but nothing lies at its address. The digest still counts: what
    // comes down must match it before the new address is remembered.
    phone.store.rememberFile(FILE, PHOTO, sha256Hex(JPEG));
    await phone.receive(REFERENCE);
    expect(phone.store.fileInfo(FILE)?.local_uri).toBe(PULLED);
  });

  // One for each check of `fetch`, in the order in which it makes them: the size, the declared
  // digest, the known digest, and the saved copy read back.
  test.each<[string, () => unknown]>([
    ['Размер файла бригады вне лимита пилота', () => phone.serve(new Uint8Array(0))],
    ['Файл сервера не прошёл проверку', () => phone.garble()],
    [
      'Файл сервера отличается от известного телефону',
      () => phone.store.rememberFile(FILE, PHOTO, sha256Hex(OTHER)),
    ],
    ['Копия файла не прошла проверку', () => (device.spoils = true)],
  ])('%s', async (message, trouble) => {
    trouble();
    // The first case has already put its empty file there, which must not be overwritten.
    if (phone.standIn.spaceFiles(SPACE).length === 0) phone.serve(JPEG);
    await failsForGood(phone.receive(REFERENCE), message);
    // Where the known digest differs, the registry still has `PHOTO`, so the address can't be
    // expected to be undefined.
    expect(phone.store.fileInfo(FILE)?.local_uri).not.toBe(PULLED);
  });
});

describe('an attachment', () => {
  test('of a request is checked, and fetched once for a look and once to stay', async () => {
    const {api, store} = phone;
    const preview = () => previewRequestFile(api, SPACE, FILE, 'application/pdf');
    const save = () => deviceApplyDeps(api, SPACE).saveFile(FILE, 'image/jpeg');
    phone.serve(JPEG);
    for (const fetch of [preview, save]) {
      phone.garble();
      await failsForGood(fetch(), 'Файл заявки не прошёл проверку');
    }
    expect(device.files.size).toBe(0);

    const shown = `file:///cache/team-preview/${FILE}.pdf`;
    expect([await preview(), await preview()]).toEqual([shown, shown]);
    expect(store.fileInfo(FILE)).toBeUndefined();

    const kept = `file:///documents/team/requests/${FILE}.jpg`;
    // A file cut short at the final address has to be replaced, not taken for the finished one.
    device.files.set(kept, JPEG.slice(0, 1));
    expect([await save(), await save()]).toEqual([kept, kept]);
    // Four transfers: two garbled downloads, one for the preview and one for the file that stays.
    // The second call of each finds its file on the phone.
    expect([device.files.get(kept), phone.transfers()]).toEqual([JPEG, 4]);
  });

  test('of a command is dropped unless a record names it', async () => {
    const {db, store} = phone;
    const save = deviceCommandFile(phone.api, SPACE);
    phone.serve(JPEG);
    phone.garble();
    await expect(save(FILE)).rejects.toEqual(new Error('файл не прошёл проверку'));
    const uri = await save(FILE);
    expect(uri).toBe(`file:///documents/receipts/pc-${FILE}.jpg`);
    deviceDropCommandFile()(FILE, uri);
    expect([device.files.size, store.fileInfo(FILE)]).toEqual([0, undefined]);

    // The purchase is a deleted one, and even so its photo has to stay.
    const times = {created_at: AT, updated_at: AT, deleted_at: AT};
    const photo_uri = await save(FILE);
    db.insert(purchases)
      .values({id: uuid(1), ...times, doc_date: DAY, total: 1, source: 'manual', photo_uri})
      .run();
    // `uri` is from the first saving but fits the second as well, since the address is made from
    // the file's id.
    deviceDropCommandFile()(FILE, uri);
    expect([device.files.size, store.fileInfo(FILE)?.local_uri]).toEqual([1, uri]);
  });
});
