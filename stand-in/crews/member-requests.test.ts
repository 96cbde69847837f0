/*
 * Checks the requests that crew members post to an owner: what they are worth, which are refused,
 * how repeats, revisions and cancels settle, and whose files they may carry. Each test builds its
 * own owner and crew with withCrew or withTwoCrews and posts through member.post, which fills in a
 * default request that the test changes in part. Decisions come either from the owner's client or
 * directly from `standIn.crews`. Money is in whole hundredths, so 540_27 reads as 540.27.
 */
import {expect, test} from 'vitest';
import {removeObjectWork} from '#/ledger/prices/object-price-list';
import {TOO_MUCH} from '#/ledger/limits';
import type {MemberCommand} from '#/server/formats/team/requests';
import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';
import type {CrewMember, CrewOwner} from '../../tests/server/crew';
import {joinCrew, MEMBER, withCrew, withTwoCrews} from '../../tests/server/crew';
import {bareDevice} from '../../tests/server/device';
import {JPEG, PDF, PNG, WEBP} from '../../tests/server/pictures';
import {uuid} from '../../tests/server/team-replies';

const FILE = uuid(900);
const UNKNOWN = uuid(901);

/**
 * Without a message the spread adds nothing, and the status alone is compared.
 */
const refused = (call: Promise<unknown>, status: number, message?: string) =>
  expect(call).rejects.toMatchObject({status, ...(message && {message})});

/**
 * Revisions of one record: the request ids differ, 801 for the first and 802 for the second, while
 * `record_id` stays 800.
 */
const revision = (rev: number) =>
  ({id: uuid(800 + rev), record_entity: 'outputs', record_id: uuid(800), rev}) as const;

/** Thirty lines at the most that a line can have. */
const many = (ref: string) => Array.from({length: 30}, () => ({ref, qty: 1e6}));

function upload(owner: CrewOwner, member: CrewMember, bytes: Uint8Array, id = FILE) {
  member.files.set('file', Uint8Array.from(bytes));
  // The name and type claim a JPEG whatever the bytes are, so the tests below show that the claim
  // is not believed.
  const source = {uri: 'file', name: 'a.jpg', type: 'image/jpeg'};
  return member.team.uploadFile(owner.space, owner.house.id, id, source);
}

test('a waiting request follows the rates and terms, and an accepted one keeps them', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const {house, works} = owner;
  await owner.team.saveRates(space, member.id, [
    {work_type_id: works.socket, mode: 'none', value: 0},
  ]);
  // 10.005 at 54_00 is exactly 540_27. The socket's rate has mode 'none', so its line has no price
  // and adds nothing to the total.
  const items = [
    {ref: house.chasing, qty: 10.005},
    {ref: house.socket, qty: 2},
  ];
  const accepted = await member.post({items});
  expect(accepted).toMatchObject({
    status: 'pending',
    total: 540_27,
    lines: [
      {ref: house.chasing, name: 'Штроба', unit: 'м', qty: 10.005, price: 54_00, amount: 540_27},
      {name: 'Розетка', price: null, amount: null},
    ],
  });
  standIn.crews.accept(accepted.id);
  await member.post();
  // Changed after one request was accepted and while the other waits: the waiting one is worth
  // 630_00 at the new share, the accepted one stays at 540_27 with its old terms.
  await owner.setShare(member.id, 70);
  await owner.team.saveMaterialTerms(space, member.id, 'member');
  expect(await member.team.myRequests()).toMatchObject([
    {status: 'pending', total: 630_00, material_terms: 'member'},
    {status: 'approved', total: 540_27, material_terms: 'compensate'},
  ]);
  expect(await owner.team.members(space)).toMatchObject([{pending: 1}]);
});

test('a purchase is worth its own prices, and a write-off nothing', async () => {
  const {owner, member} = await withCrew();
  // 2.5 at 50_00 is 125_00 and 3 at 10_00 is 30_00, together 155_00. The second line names its
  // material itself and so has no `ref`.
  const items = [
    {ref: owner.materials.cable, qty: 2.5, price: 50_00},
    {name: 'Гофра', unit: 'м', qty: 3, price: 10_00},
  ];
  expect(await member.post({kind: 'purchase', paid_by: 'member', items})).toMatchObject({
    total: 155_00,
    lines: [
      {name: 'Кабель', amount: 125_00},
      {ref: null, name: 'Гофра', amount: 30_00},
    ],
  });
  const free = {price: 0, amount: 0};
  // The same lines with the same prices, which a write-off sets to zero.
  expect(await member.post({kind: 'writeoff', items})).toMatchObject({
    total: 0,
    lines: [free, free],
  });
});

test('what does not fit the owner’s books is refused, and a removed price line passes', async () => {
  const {standIn, owner, member} = await withCrew();
  const {house, garage, materials} = owner;
  // Each entry changes the default request in one respect; the key names the case if it fails. The
  // 30th of February has the right form of a date and still must not pass.
  const unfit: Record<string, Partial<MemberCommand>> = {
    'no such day': {date: '2026-02-30'},
    'a line of another object': {items: [{ref: garage.chasing, qty: 1}]},
    'a work without a line': {items: [{name: 'Штроба', unit: 'м', qty: 1}]},
    'a price on a work': {items: [{ref: house.chasing, qty: 1, price: 0}]},
    'a foreign material': {kind: 'purchase', items: [{ref: UNKNOWN, qty: 1}]},
    'a foreign material used': {materials: [{ref: UNKNOWN, name: 'Гофра', unit: 'м', qty: 1}]},
    'a nameless material': {kind: 'writeoff', items: [{qty: 1}]},
    'a proposal in a purchase': {
      kind: 'purchase',
      items: [{ref: materials.cable, qty: 1}],
      proposals: [{id: UNKNOWN, name: 'Щит', unit: 'шт', qty: 1}],
    },
    'a file that never came': {files: [FILE]},
  };
  for (const [name, changes] of Object.entries(unfit)) {
    await expect(member.post(changes), name).rejects.toMatchObject({status: 422});
  }
  // An object that the crew was not given is answered as if it did not exist, with 404 instead of
  // 422.
  await refused(member.post({object_id: garage.id}), 404, 'Объект не найден');
  expect(standIn.crews.requests()).toEqual([]);

  removeObjectWork(owner.db, house.chasing, owner.deps);
  // The removal reaches the server with this push. The crew may have done the work before it heard
  // of that, so the request is still taken at its old price.
  await owner.push();
  expect(await member.post()).toMatchObject({total: 540_00});
});

// The content is made by functions because the ids of materials and works exist only once the test
// has its owner. Each small line of the second case is worth 4000 × 1e8 = 4e11, and the three
// together 1.2e12, so the sum has to be checked and not just the lines.
test.each<[string, (owner: CrewOwner) => Partial<MemberCommand>]>([
  [
    'purchase',
    ({materials}) => ({
      kind: 'purchase',
      paid_by: 'member',
      items: Array.from({length: 30}, () => ({ref: materials.cable, qty: 1e6, price: 1e8})),
    }),
  ],
  [
    'purchase of small lines',
    ({materials}) => ({
      kind: 'purchase',
      items: Array.from({length: 3}, () => ({ref: materials.cable, qty: 4000, price: 1e8})),
    }),
  ],
  ['work', ({house}) => ({items: many(house.socket)})],
])('a %s worth more than books can hold is refused', async (_kind, content) => {
  const {owner, member} = await withCrew();
  await refused(member.post(content(owner)), 422, TOO_MUCH);
});

test('a rate that makes a waiting request worth too much spoils no list, and can not be accepted', async () => {
  const {owner, member, space} = await withCrew();
  const {team, works, house} = owner;
  // At the rate in force when they are posted, 54_00, these lines come to 1.62e11 and are
  // accepted. The new rate would make them 3e15.
  const items = many(house.chasing);
  const requests = [await member.post({items}), await member.post({items})];
  const small = await member.post();
  const rate = {work_type_id: works.chasing, mode: 'fixed', value: 1e8} as const;
  await team.saveRates(space, member.id, [rate]);
  expect((await team.requests(space)).map(({id}) => id)).toHaveLength(3);
  // Each of the two large requests counts as 1e12 instead of its 3e15, and the small one as 10 ×
  // 1e8 = 1e9, so the settlement can still be shown.
  expect((await team.settlement(space)).members).toMatchObject([{potential: 2e12 + 1e9}]);
  await refused(team.approve(space, requests[0]!.id), 422, TOO_MUCH);
  expect(await team.approve(space, small.id)).toMatchObject({status: 'approved'});
});

test('one crew can not fill the inbox of its owner', async () => {
  const {standIn, owner, member, second, space} = await withTwoCrews();
  const first = await member.post(revision(1));
  // Writes 999 copies straight into the table, which with the first request makes 1000 waiting.
  // The copies get `record_id` null, so that the next revision replaces the first request and none
  // of them.
  standIn.services.store.run(
    `WITH RECURSIVE n (i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < 1000)
      INSERT INTO crew_requests (id, member_id, changed, request)
      SELECT 'copy-' || i, member_id, changed + i, json_set(request, '$.id', 'copy-' || i, '$.record_id', NULL)
      FROM crew_requests, n`,
  );
  await refused(member.post(), 409);
  // A repeat adds nothing and passes although the inbox is full.
  expect(await member.post({id: first.id})).toMatchObject({status: 'pending'});
  // The new revision takes the place of the waiting one, so the number stays at 1000.
  expect(await member.post(revision(2))).toMatchObject({status: 'pending'});
  const {garage} = owner;
  // The limit is counted for each crew: the other one can still post.
  await second.post({object_id: garage.id, items: [{ref: garage.socket, qty: 1}]});
  // A rejected request no longer waits, which leaves room for exactly one more.
  await owner.team.reject(space, revision(2).id, 'Не сделано');
  await member.post();
  await refused(member.post(), 409);
});

test('a repeat gives the request as it stands, whatever it says, but only to its sender', async () => {
  const {standIn, owner, member, second, space} = await withTwoCrews();
  const {id} = await member.post();
  standIn.crews.reject(id, 'Не сделано');
  // Takes the object from the crew. A repeat must not fail on that, since the request was stored
  // when the crew still had it.
  await owner.team.scope(space, member.id, []);
  const device = await bareDevice(standIn, MEMBER);
  // The body holds nothing but the id: the stored request is found before the rest would be
  // checked.
  expect(await device.send(`POST /razu/shared/spaces/${space}/requests`, {id})).toMatchObject({
    status: 200,
    body: {status: 'rejected', reject_reason: 'Не сделано', total: 540_00},
  });
  await refused(second.post({id}), 409);
  expect(standIn.crews.requests()).toHaveLength(1);
});

test('of one record at most one revision waits, and none after an accepted one', async () => {
  const {standIn, owner, member, second} = await withTwoCrews();
  const {garage} = owner;
  const elsewhere = {object_id: garage.id, items: [{ref: garage.socket, qty: 1}]};
  // The other crew uses the same record id with a higher revision, which must not touch this
  // member's revisions.
  await second.post({...revision(9), ...elsewhere});
  // Revision 3 cancels the waiting 1. Revision 2 arrives late and is stored as cancelled at once,
  // so the newest one stays in force whatever the order of arrival.
  for (const rev of [1, 3, 2]) await member.post(revision(rev));
  expect(standIn.crews.requests().map(({rev, status}) => [rev, status])).toEqual([
    [9, 'pending'],
    [1, 'cancelled'],
    [3, 'pending'],
    [2, 'cancelled'],
  ]);
  standIn.crews.accept(revision(3).id);
  await refused(member.post(revision(4)), 409, 'Заказчик уже принял прежнюю версию записи');
});

test('a member cancels his own waiting requests, also on an object taken from him', async () => {
  const {standIn, owner, member, second, space} = await withTwoCrews();
  const [waiting, decided] = [await member.post(), await member.post()];
  standIn.crews.accept(decided.id);
  await owner.team.scope(space, member.id, []);
  // To another crew the request does not exist, and its attempt leaves it waiting.
  await refused(second.team.cancelRequest(space, waiting.id), 404);
  expect(standIn.crews.waiting()).toHaveLength(1);

  const cancelled = {...waiting, status: 'cancelled'};
  expect(await member.team.cancelRequest(space, waiting.id)).toEqual(cancelled);
  // Cancelling again gives the same answer, while a request already accepted can not be cancelled.
  expect(await member.team.cancelRequest(space, waiting.id)).toEqual(cancelled);
  await refused(member.team.cancelRequest(space, decided.id), 409);
});

test('a cancel that overtakes its post is remembered, for its sender alone', async () => {
  const {member, second, space} = await withTwoCrews();
  // The answer is 404, but the id is kept, so the post that arrives later is stored as cancelled.
  await refused(member.team.cancelRequest(space, uuid(1)), 404);
  await refused(second.team.cancelRequest(space, uuid(2)), 404);
  expect(await member.post({id: uuid(1)})).toMatchObject({status: 'cancelled'});
  // The cancel of this id came from the other crew and does not bind its real sender.
  expect(await member.post({id: uuid(2)})).toMatchObject({status: 'pending'});
});

test('the last changed comes first; a revoked member reads none until he is invited again', async () => {
  const {owner, member, space} = await withCrew();
  for (const n of [1, 2, 3]) await member.post({id: uuid(n)});
  await member.team.cancelRequest(space, uuid(1));
  const listed = async (filter = {}) => (await member.team.myRequests(filter)).map(({id}) => id);
  // Posted in the order 1, 2, 3; the cancel made 1 the last changed, so it moves to the front.
  expect(await listed({space})).toEqual([1, 3, 2].map(n => uuid(n)));
  expect(await listed({limit: 1, offset: 1})).toEqual([uuid(3)]);
  expect(await listed({space: UNKNOWN})).toEqual([]);

  await owner.team.revoke(space, member.id);
  expect(await listed()).toEqual([]);
  // The member sees no requests now, but 2 and 3 still wait for the owner.
  expect(await owner.team.members(space)).toMatchObject([{pending: 2}]);
  // Told 404, his phone would take a request for cancelled that the owner can still accept.
  await member.team.join((await owner.team.invite(space, UNKNOWN, [])).code);
  // He is back as a new crew, yet the request he sent under the old one is still his to cancel.
  expect(await member.team.cancelRequest(space, uuid(2))).toMatchObject({status: 'cancelled'});
});

test('a file is its sender’s, serves several of his requests and reaches the owner', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const other = await joinCrew(owner, {number: '+79005550009'});
  await upload(owner, member, JPEG);
  // The same bytes under the same id count as a repeat; other bytes, or another sender with the
  // same bytes, are refused.
  await upload(owner, member, JPEG);
  await refused(upload(owner, member, PNG), 409);
  await refused(upload(owner, other, JPEG), 409);
  await refused(other.post({files: [FILE]}), 422);
  // This file is in the space without having been uploaded by the member, so even equal bytes do
  // not make it his.
  standIn.writeFile(space, {id: UNKNOWN, mime: 'image/jpeg', bytes: JPEG});
  await refused(upload(owner, member, JPEG, UNKNOWN), 409);

  // Both posts run at once with one file: the first to use it must not take it from the other.
  await Promise.all([member.post({files: [FILE]}), member.post({files: [FILE]})]);
  expect((await owner.client.razu.downloadVerified(space, FILE)).bytes).toEqual(JPEG);
});

test('a file is a JPEG, PNG or PDF by its bytes, of at most 10 MiB', async () => {
  const {standIn, owner, member, space} = await withCrew();
  await refused(upload(owner, member, WEBP), 422);
  await refused(upload(owner, member, new Uint8Array()), 422);
  // These bytes are zeros and no picture either, so 413 shows that the size is judged before the
  // content.
  await refused(upload(owner, member, new Uint8Array(MAX_TEAM_FILE_BYTES + 1)), 413);
  await upload(owner, member, PDF);
  // The stored type comes from the bytes, although the upload claimed 'image/jpeg'.
  expect(standIn.spaceFiles(space)).toMatchObject([{id: FILE, mime: 'application/pdf'}]);
});
