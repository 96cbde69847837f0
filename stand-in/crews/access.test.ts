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
const ANY_MEMBER = [403, 403, 200, 200, 403, 403];
const MEMBER_ALONE = [403, 403, 200, 404, 403, 403];
const ANY_OUTSIDER = [409, 200, 409, 409, 200, 403];

type World = Awaited<ReturnType<typeof busySpace>>;
type Row = [address: string, statuses: number[], body?: (world: World) => unknown];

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
  [`POST ${M}/requests/:request/cancel`, MEMBER_ALONE, () => ({seen_owner_rev: 0})],
  ['POST /razu/shared/join', ANY_OUTSIDER, ({invite}) => ({code: invite.code})],
  // Last, or the owner would come to the line above with a dead code.
  [`POST ${O}/invites/:invite/revoke`, OWNER_ALONE],
];

/** Two crews and a revoked one, each with a request, an open invite, and another owner's space. */
async function busySpace() {
  const crews = await withTwoCrews();
  const {standIn, owner, member, second, space} = crews;
  const {house, garage} = owner;
  const revoked = await joinCrew(owner, {number: REVOKED, name: 'Прежние', share: 30});
  const requests = {
    member: await member.post(),
    second: await second.post({object_id: garage.id, items: [{ref: garage.socket, qty: 1}]}),
    revoked: await revoked.post(),
  };
  await owner.team.revoke(space, revoked.id);
  const invite = await owner.team.invite(space, uuid(5), [house.id]);

  const file = uuid(6);
  member.files.set('photo', JPEG);
  await member.team.uploadFile(space, house.id, file, {
    uri: 'photo',
    name: 'a',
    type: 'image/jpeg',
  });
  const otherOwner = await bareDevice(standIn, OTHER_OWNER);
  await otherOwner.send('POST /razu/spaces', {id: uuid(7), name: 'Чужие'});

  const ids = {
    space,
    file,
    member: member.id,
    invite: invite.id,
    object: house.id,
    request: requests.member.id,
  };
  return {...crews, revoked, requests, invite, ids};
}

/** All that a caller other than the owner must never be told, as it would stand in JSON. */
function secretsFrom(number: string | undefined, world: World): unknown[] {
  const {owner, member, second, revoked, requests, invite} = world;
  const {house, garage} = owner;
  const ownersPrices = [90_00, 350_00, 47_00, 900_00];
  const shares = [6000, 4500, 3000, 'share'];
  const fields = ['owner_price', 'owner_amount', 'base_price', 'default_price', 'mode', 'value'];
  const ofMember = [member.id, 'Электрики', requests.member.id, 54_00, 210_00];
  const ofSecond = [second.id, 'Отделочники', requests.second.id, 40_50, 157_50];
  return [
    ...[...ownersPrices, ...shares, ...fields, invite.code],
    ...[revoked.id, 'Прежние', requests.revoked.id],
    ...(number === MEMBER ? [] : [...ofMember, ...Object.values(house), 'Дом']),
    ...(number === SECOND_MEMBER ? [] : [...ofSecond, ...Object.values(garage), 'Гараж']),
  ];
}

function filled(address: string, ids: Record<string, string>): string {
  return address.replace(/:(\w+)/g, (_, name: string) => ids[name]!);
}

function keysAndValues(json: unknown): unknown[] {
  if (typeof json !== 'object' || json === null) return [json];
  return Object.entries(json).flatMap(([key, value]) => [key, ...keysAndValues(value)]);
}

test('the table has every route of the crews', () => {
  const served = CREW_FAMILIES.flatMap(({routes}) => routes.map(r => `${r.method} ${r.path}`));
  expect(ROUTES.map(([address]) => address)).toEqual(expect.arrayContaining(served));
});

test.each(CALLERS.map(([name, number], column) => ({name, number, column})))(
  '$name gets his due of every route, and nothing more',
  async ({number, column}) => {
    const world = await busySpace();
    const device = await bareDevice(world.standIn, number);
    const secrets = number === OWNER ? [] : secretsFrom(number, world);
    for (const [address, statuses, body] of ROUTES) {
      const answer = await device.send(filled(address, world.ids), body?.(world));
      const leaked = keysAndValues(answer.body).filter(told => secrets.includes(told));
      expect({status: answer.status, leaked}, address).toEqual({
        status: statuses[column],
        leaked: [],
      });
    }
  },
);

test('another owner reaches no crew and no invite through his own space', async () => {
  const world = await busySpace();
  const device = await bareDevice(world.standIn, OTHER_OWNER);
  const ids = {...world.ids, space: uuid(7)};
  for (const [address, , body] of ROUTES.filter(([path]) => /:member|:invite/.test(path))) {
    expect((await device.send(filled(address, ids), body?.(world))).status, address).toBe(404);
  }
});
