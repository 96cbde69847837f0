/*
 * Checks who may call which route of the crews, and that no answer tells a caller what is not
 * meant for him. `ROUTES` pairs each address with the statuses due to six callers, and `busySpace`
 * builds a world in which those addresses lead to real records. Each caller walks the whole table
 * in order in a world of his own, while `secretsFrom` lists the values that must not turn up in
 * his answers. Two further tests compare the table with the served routes, and try foreign ids
 * under another owner's space.
 */
import {expect, test} from 'vitest';
import {joinCrew, MEMBER, OWNER, SECOND_MEMBER, withTwoCrews} from '../../tests/server/crew';
import {bareDevice, formOf} from '../../tests/server/device';
import {JPEG} from '../../tests/server/pictures';
import {uuid} from '../../tests/server/team-replies';
import {CREW_FAMILIES} from './families';

const OTHER_OWNER = '+79005550008';
const REVOKED = '+79005550009';
const O = '/razu/spaces/:space';
const M = '/razu/shared/spaces/:space';
const CONDUIT = {name: 'Гофра', unit: 'м', qty: 3, price: 11_00};
/**
 * The record that the undone request was booked as. Its id is also one of the secrets searched for
 * in the answers.
 */
const BOOKED = {entity: 'outputs', id: uuid(8)};
const UNDO_ERROR = 'Работа вошла в акт на 900 ₽';

/** The member is the one whose crew, object and request the paths name. */
const CALLERS = [
  ['the owner', OWNER],
  ['another owner', OTHER_OWNER],
  ['the member', MEMBER],
  ['another crew’s member', SECOND_MEMBER],
  ['a revoked member', REVOKED],
  ['nobody', undefined],
] as const;

/** The status that each of the callers gets, in their order. */
const OWNER_ALONE = [200, 404, 404, 404, 404, 403];
const ANY_ACCOUNT = [200, 200, 200, 200, 200, 403];
/**
 * Both members of the space get 200. The owners and the revoked member are refused with 403, as
 * they are no members of it.
 */
const ANY_MEMBER = [403, 403, 200, 200, 403, 403];
/**
 * The other crew's member belongs to the space, so he passes the check of membership and gets 404
 * for what is not his crew's.
 */
const MEMBER_ALONE = [403, 403, 200, 404, 403, 403];
/**
 * The invite is for somebody outside the space: its owner and its two present members get 409,
 * while the other owner and the revoked member can join.
 */
const ANY_OUTSIDER = [409, 200, 409, 409, 200, 403];

type World = Awaited<ReturnType<typeof busySpace>>;
/**
 * The body is a function of the world, because ids, prices and the invite's code exist only once
 * the world is built.
 */
type Row = [address: string, statuses: number[], body?: (world: World) => unknown];

/**
 * The order of the rows matters, as a caller goes through them in a single world. The purchase,
 * for one, is consented to, edited at `owner_rev` 0, approved, applied, and only then taken back
 * with `gen=0`. Rows for different callers may use up the same record: the owner returns the
 * `unwanted` report and the member withdraws it, each in his own world.
 */
const ROUTES: Row[] = [
  [`PATCH ${O}`, OWNER_ALONE, () => ({name: 'СтройДом'})],
  [`GET ${O}/changes`, OWNER_ALONE],
  [`GET ${O}/files/:file`, OWNER_ALONE],
  [`GET ${O}/members`, OWNER_ALONE],
  [`PATCH ${O}/members/:member`, OWNER_ALONE, () => ({name: 'Свои'})],
  [`PUT ${O}/members/:member/objects`, OWNER_ALONE, () => ({objects: []})],
  [`GET ${O}/members/:member/rates`, OWNER_ALONE],
  [`PUT ${O}/members/:member/rates`, OWNER_ALONE, () => ({rates: []})],
  [`GET ${O}/members/:member/material-terms`, OWNER_ALONE],
  [`PUT ${O}/members/:member/material-terms`, OWNER_ALONE, () => ({mode: 'member'})],
  [`POST ${O}/members/:member/revoke`, OWNER_ALONE],
  [`GET ${O}/invites`, OWNER_ALONE],
  [`POST ${O}/invites`, OWNER_ALONE, () => ({id: uuid(5), objects: []})],
  [`PATCH ${O}/invites/:invite`, OWNER_ALONE, () => ({color: 1})],
  ['GET /razu/shared/spaces', ANY_ACCOUNT],
  ['GET /razu/shared/requests', ANY_ACCOUNT],
  [`GET ${M}/objects`, ANY_MEMBER],
  [`GET ${M}/objects/:object`, MEMBER_ALONE],
  [`PUT ${M}/objects/:object/files/:file`, MEMBER_ALONE, () => formOf({}, [['upload', JPEG]])],
  [`POST ${M}/requests`, MEMBER_ALONE, ({member}) => member.command()],
  [`GET ${O}/requests`, OWNER_ALONE],
  [`GET ${O}/requests/feed`, OWNER_ALONE],
  [`GET ${O}/requests/to-apply`, OWNER_ALONE],
  [`POST ${O}/requests/lookup`, OWNER_ALONE, ({ids}) => ({ids: [ids.request]})],
  [`POST ${M}/requests/:undoing/unaccept`, MEMBER_ALONE, () => ({reason: 'Ошибся'})],
  [`POST ${O}/requests/:undoing/keep`, OWNER_ALONE, () => ({note: ''})],
  [`POST ${O}/requests/:undoing/unaccept`, OWNER_ALONE],
  [`POST ${O}/requests/:undoing/unaccept/failed`, OWNER_ALONE, () => ({error: UNDO_ERROR})],
  [
    `POST ${O}/requests/:proposing/proposals/:good/accept`,
    OWNER_ALONE,
    ({owner}) => ({owner_rev: 0, object_work_id: owner.house.socket, brigade_price: null}),
  ],
  [`POST ${O}/requests/:proposing/proposals/:bad/reject`, OWNER_ALONE, () => ({owner_rev: 1})],
  [`POST ${O}/requests/:proposing/reject`, OWNER_ALONE, () => ({reason: 'Не сделано'})],
  [`POST ${O}/requests/:purchase/consent`, OWNER_ALONE, () => ({consent: true})],
  [
    `POST ${O}/requests/:purchase/edit`,
    OWNER_ALONE,
    () => ({owner_rev: 0, date: '2026-03-09', note: '', items: [CONDUIT]}),
  ],
  [`POST ${O}/requests/:purchase/approve`, OWNER_ALONE],
  [`POST ${O}/requests/:purchase/applied`, OWNER_ALONE, () => ({records: []})],
  [`POST ${O}/requests/:purchase/unaccept`, OWNER_ALONE],
  [`POST ${O}/requests/:purchase/unaccept/confirm?gen=0`, OWNER_ALONE],
  [`POST ${M}/requests/:request/cancel`, MEMBER_ALONE, () => ({seen_owner_rev: 0})],
  [`POST ${M}/reports`, MEMBER_ALONE, ({member, ids}) => member.report([ids.request])],
  ['GET /razu/shared/reports', ANY_ACCOUNT],
  [`GET ${O}/member-reports`, OWNER_ALONE],
  [`POST ${O}/member-reports/:report/accept`, OWNER_ALONE],
  [`POST ${O}/member-reports/:unwanted/return`, OWNER_ALONE, () => ({reason: 'Не весь месяц'})],
  [`POST ${M}/reports/:unwanted/withdraw`, MEMBER_ALONE],
  [`GET ${O}/settlement`, OWNER_ALONE],
  [`GET ${O}/payouts`, OWNER_ALONE],
  [`POST ${O}/payouts`, OWNER_ALONE, ({member}) => member.advance(100_00)],
  [`POST ${O}/payouts/:payout/edit`, OWNER_ALONE, () => ({base_rev: 1, amount: 200_00})],
  [`POST ${O}/payouts/:payout/cancel`, OWNER_ALONE, () => ({reason: ''})],
  ['GET /razu/shared/payouts', ANY_ACCOUNT],
  [`GET ${O}/handovers`, OWNER_ALONE],
  [`POST ${O}/handovers`, OWNER_ALONE, ({ids}) => ({id: ids.give})],
  ['GET /razu/shared/handovers', ANY_ACCOUNT],
  [`POST ${M}/handovers/:missing/dispute`, MEMBER_ALONE, () => ({note: 'Нет бухты'})],
  [`POST ${O}/handovers/:missing/cancel`, OWNER_ALONE, () => ({reason: ''})],
  [`POST ${M}/handovers/:give/receive`, MEMBER_ALONE],
  [`POST ${M}/handovers`, MEMBER_ALONE, ({cableBack}) => cableBack(uuid(22))],
  [`POST ${O}/handovers/:back/accept`, OWNER_ALONE],
  [`POST ${O}/handovers/:lost/reject`, OWNER_ALONE, () => ({reason: ''})],
  [`GET ${O}/members/:member/given`, OWNER_ALONE],
  [`POST ${O}/members/:member/take-back`, OWNER_ALONE, ({cableBack}) => cableBack(uuid(23))],
  ['POST /razu/shared/join', ANY_OUTSIDER, ({invite}) => ({code: invite.code})],
  // Last, or the owner would come to the line above with a dead code.
  [`POST ${O}/invites/:invite/revoke`, OWNER_ALONE],
];

/** Two crews and a revoked one, each with a request, an open invite, and another owner's space. */
async function busySpace() {
  const crews = await withTwoCrews();
  const {standIn, owner, member, second, space} = crews;
  const {house, garage} = owner;
  // Joins before the requests are made and is revoked further down, so that the space keeps a
  // request of a crew that has no access any more.
  const revoked = await joinCrew(owner, {number: REVOKED, name: 'Прежние', share: 30});
  const requests = {
    member: await member.post(),
    second: await second.post({object_id: garage.id, items: [{ref: garage.socket, qty: 1}]}),
    revoked: await revoked.post(),
  };
  // These ids become `good` and `bad` below: the owner accepts one proposal and rejects the other.
  const proposals = [9, 10].map(n => ({id: uuid(n), name: 'Щит', unit: 'шт', qty: 1}));
  const proposing = await member.post({proposals});
  const purchase = await member.post({kind: 'purchase', paid_by: 'member', items: [CONDUIT]});
  const undoing = await member.post();
  // Takes one request through approval, booking, the member's plea to undo it, the owner's consent
  // and a failure. It then carries a booked record and an error text, both of which `secretsFrom`
  // looks for.
  await owner.team.approve(space, undoing.id);
  await owner.team.applied(space, undoing.id, [BOOKED]);
  await member.team.askUnaccept(space, undoing.id, 'Не тот этаж');
  await owner.team.unaccept(space, undoing.id);
  await owner.team.unacceptFailed(space, undoing.id, UNDO_ERROR);
  // Each report gets a fresh request, so that accepting one and returning the other do not touch
  // the same work.
  const report = await member.submit([(await member.post()).id]);
  const unwanted = await member.submit([(await member.post()).id]);
  const {payouts} = await owner.team.createPayouts(space, member.advance(300_00));
  // `give` is received at once, before the returns of cable below. `missing` stays unanswered, so
  // that the member can dispute it and the owner can cancel it.
  const [give, missing] = [await owner.give(member.id), await owner.give(member.id)];
  await member.team.receiveHandover(space, give.id);
  const lines = [{material_id: owner.materials.cable, qty: 1}];
  // Makes the body of a return for a given id. It goes out with the world, because the table needs
  // further returns under the unused ids 22 and 23.
  const cableBack = (id: string) => ({id, object_id: house.id, note: '', lines});
  const back = await member.team.createReturn(space, cableBack(uuid(20)));
  const lost = await member.team.createReturn(space, cableBack(uuid(21)));
  await owner.team.revoke(space, revoked.id);
  // The table's row that posts an invite sends this same `uuid(5)`, so it names an invite that
  // already exists.
  const invite = await owner.team.invite(space, uuid(5), [house.id]);

  const file = uuid(6);
  // The upload below names its picture by the uri `photo`, which has to be known to the member's
  // files first.
  member.files.set('photo', JPEG);
  await member.team.uploadFile(space, house.id, file, {
    uri: 'photo',
    name: 'a',
    type: 'image/jpeg',
  });
  const otherOwner = await bareDevice(standIn, OTHER_OWNER);
  // Gives the other owner a space of his own, `uuid(7)`, which the last test puts into the paths.
  await otherOwner.send('POST /razu/spaces', {id: uuid(7), name: 'Чужие'});

  // The keys are the names that stand after a colon in the addresses of `ROUTES`. A name missing
  // here would put the word "undefined" into the path.
  const ids = {
    space,
    file,
    member: member.id,
    invite: invite.id,
    object: house.id,
    request: requests.member.id,
    purchase: purchase.id,
    undoing: undoing.id,
    proposing: proposing.id,
    report: report.id,
    unwanted: unwanted.id,
    payout: payouts[0]!.id,
    give: give.id,
    missing: missing.id,
    back: back.id,
    lost: lost.id,
    good: uuid(9),
    bad: uuid(10),
  };
  return {...crews, revoked, requests, invite, ids, cableBack};
}

/** All that a caller other than the owner must never be told, as it would stand in JSON. */
function secretsFrom(number: string | undefined, world: World): unknown[] {
  const {owner, member, second, revoked, requests, invite} = world;
  const {house, garage} = owner;
  const ownersPrices = [90_00, 350_00, 47_00, 900_00];
  // Shares count in hundredths of a percent: the revoked crew joined with 30, which is stored as
  // 3000.
  const shares = [6000, 4500, 3000, 'share'];
  const fields = ['owner_price', 'owner_amount', 'base_price', 'default_price', 'mode', 'value'];
  // The crew has 60 percent of the owner's prices: 54_00 of 90_00, and 210_00 of 350_00. These
  // figures are secret from everybody but the owner and this crew.
  const ofMember = [member.id, 'Электрики', requests.member.id, 54_00, 210_00];
  // The same prices at 45 percent: 40_50 of 90_00, and 157_50 of 350_00.
  const ofSecond = [second.id, 'Отделочники', requests.second.id, 40_50, 157_50];
  // The first lines hold for each caller who is not the owner. The last two are dropped for the
  // crew that they describe, since it may see its own name, prices and object.
  return [
    ...[...ownersPrices, ...shares, ...fields, invite.code],
    ...['part', 'source_object_id'],
    ...['applied_record_ids', BOOKED.id, 'unaccept_error', UNDO_ERROR],
    ...[revoked.id, 'Прежние', requests.revoked.id],
    ...(number === MEMBER ? [] : [...ofMember, ...Object.values(house), 'Дом']),
    ...(number === SECOND_MEMBER ? [] : [...ofSecond, ...Object.values(garage), 'Гараж']),
  ];
}

function filled(address: string, ids: Record<string, string>): string {
  return address.replace(/:(\w+)/g, (_, name: string) => ids[name]!);
}

/**
 * Flattens an answer into its keys and its plain values at any depth. Keys count too, so that a
 * field such as `owner_price` is found even when its value is null. Array indexes come out as
 * strings and do no harm.
 */
function keysAndValues(json: unknown): unknown[] {
  if (typeof json !== 'object' || json === null) return [json];
  return Object.entries(json).flatMap(([key, value]) => [key, ...keysAndValues(value)]);
}

test('the table has every route of the crews', () => {
  const served = CREW_FAMILIES.flatMap(({routes}) => routes.map(r => `${r.method} ${r.path}`));
  // Drops the names of parameters and the query, so that `/requests/:undoing/keep` equals the
  // served path whatever its parameter is called.
  const shape = (address: string) => address.replace(/:\w+/g, ':').replace(/\?.*/, '');
  // Works one way only: a served route without a row fails the test, while the table may hold more
  // rows than there are routes.
  expect(ROUTES.map(([address]) => shape(address))).toEqual(
    expect.arrayContaining(served.map(shape)),
  );
});

// The position in `CALLERS` is the index into each list of statuses, so both must keep the same
// order.
test.each(CALLERS.map(([name, number], column) => ({name, number, column})))(
  '$name gets his due of every route, and nothing more',
  async ({number, column}) => {
    const world = await busySpace();
    const device = await bareDevice(world.standIn, number);
    // The owner may see everything in his space, so only his statuses are checked.
    const secrets = number === OWNER ? [] : secretsFrom(number, world);
    for (const [address, statuses, body] of ROUTES) {
      const answer = await device.send(filled(address, world.ids), body?.(world));
      // Compares whole values and their types: the number 5400 is found, but not a longer text
      // that contains it.
      const leaked = keysAndValues(answer.body).filter(told => secrets.includes(told));
      // Status and leaks are compared together, with the address as the message, so that a failure
      // names its route and shows both.
      expect({status: answer.status, leaked}, address).toEqual({
        status: statuses[column],
        leaked: [],
      });
    }
  },
);

test('another owner reaches no crew, invite or request through his own space', async () => {
  const world = await busySpace();
  const device = await bareDevice(world.standIn, OTHER_OWNER);
  // Only the space is replaced. All other ids still belong to the first owner, so the paths mix
  // his own space with foreign records.
  const ids = {...world.ids, space: uuid(7)};
  // Keeps the owner's routes that name a record in the path. Lists and creations have no foreign
  // id there, and would rightly succeed in his own space.
  const naming = ROUTES.filter(
    ([path]) =>
      path.includes(O) && /(members|invites|requests|handovers|reports|payouts)\/:/.test(path),
  );
  for (const [address, , body] of naming) {
    expect((await device.send(filled(address, ids), body?.(world))).status, address).toBe(404);
  }
  // The lookup takes its ids in the body, so its row is not among those above. Unknown ids are
  // left out of the answer instead of causing a 404.
  const found = await device.send(filled(`POST ${O}/requests/lookup`, ids), {ids: [ids.request]});
  expect(found.body).toEqual({requests: []});
});
