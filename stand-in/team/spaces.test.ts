import {createHash} from 'node:crypto';
import {afterEach, expect, test, vi} from 'vitest';
import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';
import type {PushChange} from '#/server/formats/team-records';
import {testPhone} from '../../tests/server/phone';
import {testStandIn} from '../../tests/server/stand-in';
import {AT, uuid} from '../../tests/server/team-replies';

const SPACE = uuid(900);
const FILE = uuid(901);
const BYTES = Uint8Array.of(1, 2, 3);

/**
 * The same n gives the same record. A base revision of 0 says that the server has no such record
 * yet; work(1, 1) edits what the first push saved as revision 1.
 */
function work(n: number, base_revision = 0, name = 'Штроба'): PushChange {
  const data = {created_at: AT, name, unit: 'м', default_price: 100, preset_key: null};
  return {entity: 'work_types', id: uuid(n), data, updated_at: AT, deleted: false, base_revision};
}

/**
 * Takes the envelope of a work type and replaces its entity and data. The push is accepted only
 * once FILE is uploaded, while output 51 is never written: that reference need only look like an
 * id.
 */
const photo: PushChange = {
  ...work(50),
  entity: 'output_photos',
  data: {created_at: AT, output_id: uuid(51), uri: `razu-file:${FILE}`},
};

async function withSpace() {
  const standIn = testStandIn();
  const {client, files} = await testPhone(standIn, {signedInAs: '+79001234567'});
  const {razu} = client;
  await razu.createSpace(SPACE, 'Объекты бригады');
  return {
    standIn,
    client,
    razu,
    // The number becomes the batch id, so using it again is a repeat in the server's eyes,
    // whatever the changes.
    push: (batch: number, ...changes: PushChange[]) =>
      razu.push(SPACE, {batch_id: uuid(batch), changes}),
    // Each call overwrites the one local file "photo", so uploads differ on the server only by id
    // and bytes.
    upload: (bytes: Uint8Array<ArrayBuffer>, id = FILE) => {
      files.set('photo', bytes);
      return razu.upload(SPACE, id, {uri: 'photo', name: 'a.jpg', type: 'image/jpeg'});
    },
  };
}

/**
 * The result has to be awaited, or a test could end before the status is compared.
 */
const refused = (call: Promise<unknown>, status: number) =>
  expect(call).rejects.toMatchObject({status});

afterEach(() => vi.restoreAllMocks());

test('an account has one space, which nobody else can see or take', async () => {
  const {standIn, client, razu, upload} = await withSpace();
  await upload(BYTES);
  const space = {id: SPACE, name: 'Объекты бригады', revision: 0};
  // Creating again with the same id is a repeat: it gives the stored space, and the second name is
  // dropped.
  expect(await razu.createSpace(SPACE, 'Другое имя')).toEqual(space);
  await refused(razu.createSpace(uuid(1), 'Второй'), 409);
  expect(await razu.spaces()).toEqual([space]);
  expect(await client.team.ownerName(SPACE)).toBeNull();

  const stranger = await testPhone(standIn);
  const foreign = stranger.client.razu;
  expect(await foreign.status()).toMatchObject({available: true, account_id: null});
  await refused(foreign.spaces(), 403);
  await stranger.signIn('+79007654321');
  expect((await foreign.status()).account_id).toBe(2);
  // The id is taken by another account's row, so nothing is inserted and the stranger still has no
  // space.
  await refused(foreign.createSpace(SPACE, 'Чужой'), 409);
  expect(await foreign.spaces()).toEqual([]);
  // From here on the stranger owns a space, so the 404s come from comparing ids and not from
  // having none.
  await foreign.createSpace(uuid(2), 'Свой');
  stranger.files.set('x', BYTES);
  await refused(foreign.pull(SPACE, 0), 404);
  await refused(foreign.push(SPACE, {batch_id: uuid(1), changes: [work(1)]}), 404);
  await refused(foreign.upload(SPACE, FILE, {uri: 'x', name: 'x', type: 'x/y'}), 404);
  await refused(foreign.downloadVerified(SPACE, FILE), 404);
  // The stranger's own space is a valid path, yet it doesn't lead to a file that lies in another
  // one.
  await refused(foreign.downloadVerified(uuid(2), FILE), 404);
  await refused(stranger.client.team.putOutputDrafts(SPACE, []), 404);
});

test.each<[string, PushChange, number]>([
  ['a stale base', work(1, 0), 409],
  ['a base for a record that it lacks', work(3, 1), 409],
  ['a record twice', work(2), 422],
  ['a missing field', {...work(3), data: {name: 'Штроба'}}, 422],
  ['a reference that is no id', {...photo, data: {...photo.data, output_id: '1'}}, 422],
  ['a file that is not there', photo, 422],
])('a batch with %s changes nothing', async (_, change, status) => {
  const {standIn, push} = await withSpace();
  await push(1, work(1));
  // The good change goes first, so a server that saved changes one by one would leave record 2
  // behind. In the row "a record twice" the second change is that same record.
  await refused(push(2, work(2), change), status);
  expect(standIn.spaceRecords(SPACE)).toMatchObject([{id: uuid(1), revision: 1}]);
  // The refused batch used up neither its id nor a revision: batch 2 is accepted now, and its
  // record gets revision 2 right after 1.
  expect((await push(2, work(2))).server_revision).toBe(2);
});

test('a known batch gets its first answer and changes nothing, however late it comes', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {standIn, push} = await withSpace();
  // The request is held back: the phone sees a network error, and the server stores nothing until
  // deliver is called.
  const deliver = standIn.faults.deliverLate(/changes/);
  await expect(push(1, work(1))).rejects.toMatchObject({kind: 'network'});
  expect(standIn.spaceRecords(SPACE)).toEqual([]);
  // Both arrivals of this request must count as one, which the single revision 1 below shows.
  standIn.faults.deliverTwice(/changes/);
  const first = await push(1, work(1));
  expect(first).toEqual({
    saved: [{entity: 'work_types', id: uuid(1), revision: 1}],
    server_revision: 1,
  });

  // Moves the record to revision 2 before the held request arrives, so applying that one again
  // would show. The zero character in the name has to survive storage.
  await push(2, work(1, 1, 'Новое\0имя'));
  expect(await (await deliver())[0]!.json()).toEqual(first);
  // A known batch id with other changes is a conflict and doesn't get the first answer.
  await refused(push(1, work(7)), 409);
  expect(standIn.spaceRecords(SPACE)).toMatchObject([{revision: 2, data: {name: 'Новое\0имя'}}]);
});

test('pages bring the latest state of each record, by revision', async () => {
  const {standIn, razu, push} = await withSpace();
  const empty = {records: [], has_more: false};
  expect(await razu.pull(SPACE, 0)).toEqual({...empty, cursor: 0, server_revision: 0});
  // The records take revisions 1 to 200 and fill one page exactly, which must not promise another.
  await push(1, ...Array.from({length: 200}, (_, n) => work(n)));
  expect(await razu.pull(SPACE, 0)).toMatchObject({cursor: 200, has_more: false});

  await push(2, work(200));
  const {entity, id, data, updated_at} = work(0);
  const removed = {entity, id, data, updated_at, deleted: true};
  // Record 0 is written again on the server's side and moves from revision 1 to 202, so revision 1
  // is no longer found.
  standIn.writeRecords(SPACE, removed);
  const page = await razu.pull(SPACE, 0);
  expect(page).toMatchObject({cursor: 201, has_more: true, server_revision: 202});
  // The page runs from revision 2 to 201 without a gap: index 0 gives 2, and index 199 gives 201.
  expect(page.records.map(record => record.revision)).toEqual(page.records.map((_, n) => n + 2));
  const end = {...empty, cursor: 202, server_revision: 202};
  expect(await razu.pull(SPACE, 201)).toEqual({...end, records: [{...removed, revision: 202}]});
  // A cursor beyond the last change comes back as the server's own revision, 202.
  expect(await razu.pull(SPACE, 500)).toEqual(end);
});

test('a file keeps its content, within the limits of size', async () => {
  const {razu, push, upload} = await withSpace();
  const sha256 = createHash('sha256').update(BYTES).digest('hex');
  const stored = {id: FILE, sha256, size: 3, mime: 'image/jpeg'};
  expect([await upload(BYTES), await upload(BYTES)]).toEqual([stored, stored]);
  // An id is bound to its first content; only the same bytes may be sent again.
  await refused(upload(Uint8Array.of(4)), 409);
  expect(await razu.downloadVerified(SPACE, FILE)).toEqual({bytes: BYTES, sha256});
  await push(1, photo);

  await refused(upload(new Uint8Array(0), uuid(1)), 422);
  await refused(upload(new Uint8Array(MAX_TEAM_FILE_BYTES + 1), uuid(1)), 413);
  // Exactly the limit is still accepted. The id is that of the two refused uploads, so they didn't
  // occupy it.
  await upload(new Uint8Array(MAX_TEAM_FILE_BYTES), uuid(1));
});

test('the drafts are replaced, without those of unknown objects', async () => {
  const {standIn, client} = await withSpace();
  // Makes object 1 known; object 2 stays unknown, so its draft is the one skipped.
  standIn.writeRecords(SPACE, {...work(1), entity: 'objects'});
  const draft = (n: number) =>
    ({kind: 'manual', object_id: uuid(n), at: AT, works: 1, total: null, started: false}) as const;
  const answer = await client.team.putOutputDrafts(SPACE, [draft(1), draft(2)]);
  expect([answer, standIn.outputDrafts(SPACE)]).toEqual([{saved: 1, skipped: 1}, [draft(1)]]);
  await client.team.putOutputDrafts(SPACE, []);
  expect(standIn.outputDrafts(SPACE)).toEqual([]);
});

test.each(['is lost', 'goes with its account'])('a space that %s leaves nothing', async how => {
  const {standIn, client, push, upload} = await withSpace();
  // The spy lets the real method run and only records the name under which the file was kept.
  const keep = vi.spyOn(standIn.services.store.files, 'keep');
  await upload(BYTES);
  // A record now names the file, and the file must go all the same.
  await push(1, photo);
  if (how === 'is lost') standIn.loseSpace(SPACE);
  else await client.authDeleteAccount('УДАЛИТЬ');
  expect([standIn.spaces(), standIn.spaceRecords(SPACE)]).toEqual([[], []]);
  const name = keep.mock.results[0]!.value as string;
  expect(() => standIn.services.store.files.read(name)).toThrow();
});
