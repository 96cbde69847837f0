/*
 * Exercises the backup routes from start to deletion: which sizes are accepted, when an upload
 * becomes a copy, who may reach it and which copies give way to newer ones. The devices come from
 * deviceOf and share one key unless a test says otherwise, so what tells them apart is the device
 * itself. Copies are kept tiny, one chunk each, and large ones are imitated by changing the stored
 * size.
 */
import {expect, test} from 'vitest';
import {bareDevice} from '../tests/server/device';
import {ENDPOINT, testStandIn} from '../tests/server/stand-in';

const MIB = 1024 * 1024;
const KEY = {backup_id: 'a'.repeat(32), auth: 'b'.repeat(64)};
const WRONG_KEY = {...KEY, auth: 'c'.repeat(64)};
const START = {...KEY, chunks: 1, size: 2, consent_version: 3};
/**
 * START declares 2 bytes and the server expects 28 more around a chunk, so 30 is the exact length.
 * fill tells one content from another.
 */
const sealed = (fill = 0) => new Uint8Array(30).fill(fill);

async function deviceOf(standIn = testStandIn(), phone?: string) {
  const {send, token} = await bareDevice(standIn, phone);
  const status = async (address: string, body?: unknown) => (await send(address, body)).status;
  const start = async (asked = {}) =>
    (await send<{upload_id: string}>('POST /backups/start', {...START, ...asked})).body.upload_id;
  // Sends one whole copy and returns its id. The statuses are not looked at here, so a test has to
  // check what is served afterwards.
  async function sendCopy(asked = {}) {
    const id = await start(asked);
    await send(`PUT /backups/uploads/${id}/chunks/0`, sealed());
    await send(`POST /backups/uploads/${id}/finish`);
    return id;
  }
  // The key travels in a header, since a GET has no body to put it in.
  const chunk = (id: string, auth = KEY.auth) =>
    standIn.fetch(`${ENDPOINT}/backups/copies/${id}/chunks/0`, {
      headers: {Authorization: `Bearer ${token}`, 'X-Backup-Auth': auth},
    });
  const served = (ids: string[]) => Promise.all(ids.map(async id => (await chunk(id)).ok));
  return {standIn, send, status, start, sendCopy, chunk, served};
}

// Each row changes START, which has 2 bytes in 1 chunk. Two chunks are too many for 2 bytes, and
// one is too few for 4 MiB and a byte. In the 413 row 257 chunks would be the right count, so the
// size alone is refused; 256 chunks of 4 MiB make exactly the largest copy allowed.
test.each([
  [{chunks: 2}, 400],
  [{size: 4 * MIB + 1}, 400],
  [{consent_version: 2}, 400],
  [{size: 1024 * MIB + 1, chunks: 257}, 413],
  [{size: 1024 * MIB, chunks: 256}, 200],
])('a start with %o is answered with %i', async (asked, expected) => {
  const {status} = await deviceOf();
  expect(await status('POST /backups/start', {...START, ...asked})).toBe(expected);
});

test('an upload is served once all its chunks are there and it is finished', async () => {
  const {send, status, start, chunk} = await deviceOf();
  const id = await start();
  const upload = `/backups/uploads/${id}`;
  expect(await status(`POST ${upload}/finish`)).toBe(409);
  // The only chunk has position 0, so 1 is out of range; the next line sends one byte too few.
  expect(await status(`PUT ${upload}/chunks/1`, sealed())).toBe(400);
  expect(await status(`PUT ${upload}/chunks/0`, new Uint8Array(29))).toBe(400);
  // The same position is sent twice: it is listed once, and the later content is what gets served
  // at the end.
  for (const fill of [1, 2]) await send(`PUT ${upload}/chunks/0`, sealed(fill));
  expect((await send(`GET ${upload}`)).body).toEqual({received: [0]});
  // Until it is finished, the upload can't be found as a copy, even with the right key.
  expect([await status('POST /backups/latest', KEY), (await chunk(id)).status]).toEqual([404, 404]);

  // The second finish changes nothing and succeeds like the first.
  for (let i = 0; i < 2; i++) expect(await status(`POST ${upload}/finish`)).toBe(204);
  expect((await send('POST /backups/latest', KEY)).body).toMatchObject({upload_id: id, size: 2});
  expect(new Uint8Array(await (await chunk(id)).arrayBuffer())).toEqual(sealed(2));
});

test('copies answer only to their key, an upload only to its device', async () => {
  const {standIn, sendCopy, start} = await deviceOf();
  const copy = await sendCopy();
  const upload = `/backups/uploads/${await start()}`;
  // This second device has the right key but did not begin the upload. A wrong key gives 403,
  // another device's upload 404, and the closing 200 shows that the key alone is enough to read a
  // finished copy.
  const {status, chunk} = await deviceOf(standIn);
  expect([
    await status('POST /backups/start', {...START, ...WRONG_KEY}),
    await status('POST /backups/latest', WRONG_KEY),
    await status('POST /backups/delete', WRONG_KEY),
    (await chunk(copy, WRONG_KEY.auth)).status,
    await status(`GET ${upload}`),
    await status(`PUT ${upload}/chunks/0`, sealed()),
    await status(`POST ${upload}/finish`),
    (await chunk(copy)).status,
  ]).toEqual([403, 403, 403, 403, 404, 404, 404, 200]);
  expect(JSON.stringify(standIn.services.store.all('SELECT * FROM backup_keys'))).not.toContain(
    KEY.auth,
  );
});

test('three copies are kept, fewer when they fill the room, and none goes for an open upload', async () => {
  const {standIn, start, sendCopy, served} = await deviceOf();
  // Sent one after another, so the ids stand from oldest to newest.
  const ids = [await sendCopy(), await sendCopy(), await sendCopy()];
  await start();
  expect(await served(ids)).toEqual([true, true, true]);
  // The fourth finished copy pushes out the oldest; the open upload before it had pushed out none.
  ids.push(await sendCopy());
  expect(await served(ids)).toEqual([false, true, true, true]);

  // Gives the stored copies a size of 600 MiB without sending that much. The next one has 2 bytes:
  // with one older copy the total stays under 1024 MiB, with two it is 1200 MiB and more, so two
  // copies remain instead of three.
  standIn.services.store.run('UPDATE backup_uploads SET size = ?', 600 * MIB);
  ids.push(await sendCopy());
  expect(await served(ids)).toEqual([false, false, false, true, true]);
});

test('deleting takes copies and open uploads with their files', async () => {
  const {standIn, status, start, sendCopy, served} = await deviceOf();
  const {store} = standIn.services;
  const copy = await sendCopy();
  const open = await start();
  // Only the finished copy has sent a chunk, so there is a single row to find.
  const {file} = store.get<{file: string}>('SELECT file FROM backup_chunks')!;
  expect(await status('POST /backups/delete', KEY)).toBe(204);
  expect(await served([copy])).toEqual([false]);
  expect(await status(`GET /backups/uploads/${open}`)).toBe(404);
  expect(() => store.files.read(file)).toThrow();
  // The key is still known, so the answer is 404 for no copies and not 403.
  expect(await status('POST /backups/delete', KEY)).toBe(404);
});

test('a deleted account takes the copies that its devices sent, and no others', async () => {
  const leaving = await deviceOf(testStandIn(), '+79990000001');
  // Both devices use the same key, so the two copies differ only in the device that sent them.
  const staying = await deviceOf(leaving.standIn);
  const ids = [await leaving.sendCopy(), await staying.sendCopy()];
  await leaving.send('POST /auth/delete-account', {confirm: 'УДАЛИТЬ'});
  expect(await staying.served(ids)).toEqual([false, true]);
});
