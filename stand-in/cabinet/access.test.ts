/*
 * Checks who may use which route of the cabinet. `ROUTES` pairs each address with the statuses for
 * the four callers, and every caller sends the whole table, top to bottom, to a new world from
 * `busyCabinet`. Another test compares the table with the routes that `CABINET_FAMILIES` serves,
 * and the last one tries foreign commands under the caller's own space.
 */
import {expect, test} from 'vitest';
import {MEMBER, OWNER, withCrew} from '../../tests/server/crew';
import {bareDevice} from '../../tests/server/device';
import {JPEG} from '../../tests/server/pictures';
import {uuid} from '../../tests/server/team-replies';
import {CABINET_FAMILIES} from './families';

const OTHER_OWNER = '+79005550008';
const O = '/razu/spaces/:space';
const P = '/razu/portal';

const CALLERS = [
  ['the owner', OWNER],
  ['another owner', OTHER_OWNER],
  ['a crew member', MEMBER],
  ['nobody', undefined],
] as const;

/** The status that each of the callers gets, in their order. */
const OWNER_ALONE = [200, 404, 404, 403];
/**
 * These routes act for the calling account itself, so a stranger gets 200 too; the search for
 * leaked ids shows that he sees nothing of the owner's.
 */
const ANY_ACCOUNT = [200, 200, 200, 403];

type World = Awaited<ReturnType<typeof busyCabinet>>;
type Row = [address: string, statuses: number[], body?: (world: World) => unknown];

/**
 * The order matters, as the rows share one world: commands are settled before their computer is
 * revoked, since that cancels those still waiting and `failed` would then get 409. The used code
 * comes before the last row, which ends its session.
 */
const ROUTES: Row[] = [
  [`GET ${O}/commands/to-apply`, OWNER_ALONE],
  [`GET ${O}/commands/:good`, OWNER_ALONE],
  [`GET ${O}/files/:file`, OWNER_ALONE],
  [`POST ${O}/commands/:good/applied`, OWNER_ALONE, () => ({records: []})],
  [`POST ${O}/commands/:bad/failed`, OWNER_ALONE, () => ({error: 'Нет'})],
  [`POST ${P}/inspect`, ANY_ACCOUNT, ({shown}) => ({code: shown.code})],
  [`POST ${P}/approve`, ANY_ACCOUNT, ({shown}) => ({code: shown.code})],
  [`POST ${P}/approve`, OWNER_ALONE, ({used}) => ({code: used.code})],
  [`GET ${P}/requests`, ANY_ACCOUNT],
  [`POST ${P}/requests/:request/approve`, OWNER_ALONE, ({asking}) => ({number: asking.number})],
  [`POST ${P}/requests/:doubtful/deny`, OWNER_ALONE],
  [`GET ${P}/computers`, ANY_ACCOUNT],
  [`POST ${P}/computers/:computer/revoke`, OWNER_ALONE],
  [`POST ${P}/revoke`, ANY_ACCOUNT],
];

async function busyCabinet() {
  const {standIn, owner, space} = await withCrew();
  const {cabinet} = standIn;
  const otherOwner = await bareDevice(standIn, OTHER_OWNER);
  await otherOwner.send('POST /razu/spaces', {id: uuid(7), name: 'Чужие'});
  const computer = cabinet.letIn(OWNER);
  // The owner takes `used` at once, while `shown` stays open to whichever account approves it
  // first.
  const [shown, used] = [cabinet.showCode(), cabinet.showCode()];
  await owner.team.approvePortal(used.code);
  const asking = cabinet.askSignIn(OWNER);
  const ids: Record<string, string> = {
    space,
    file: computer.upload(JPEG),
    good: computer.leave('object_rename', {}),
    bad: computer.leave('object_rename', {}),
    request: asking.computer.id,
    doubtful: cabinet.askSignIn(OWNER).computer.id,
    computer: computer.id,
  };
  return {standIn, owner, otherOwner, computer, shown, used, asking, ids};
}

function filled(address: string, ids: Record<string, string>): string {
  return address.replace(/:(\w+)/g, (_, name: string) => ids[name]!);
}

test('the table has every route of the cabinet', () => {
  const served = CABINET_FAMILIES.flatMap(({routes}) => routes.map(r => `${r.method} ${r.path}`));
  // Placeholder names differ between table and routes, so they are dropped: `commands/:good` and
  // `commands/:command` both become `commands/:`.
  const shape = (address: string) => address.replace(/:\w+/g, ':');
  // A served route without a row fails the test; rows beyond the served routes do not.
  expect(ROUTES.map(([address]) => shape(address))).toEqual(
    expect.arrayContaining(served.map(shape)),
  );
});

test.each(CALLERS.map(([name, number], column) => ({name, number, column})))(
  '$name gets his due of every route, and nothing more',
  async ({number, column}) => {
    const world = await busyCabinet();
    const device = await bareDevice(world.standIn, number);
    const isOwner = number === OWNER;
    for (const [address, statuses, body] of ROUTES) {
      const answer = await device.send(filled(address, world.ids), body?.(world));
      const told = JSON.stringify(answer.body);
      const leaked = Object.values(world.ids).filter(id => !isOwner && told.includes(id));
      expect([answer.status, leaked], address).toEqual([statuses[column], []]);
    }
    // The owner's run has revoked the computer and settled both requests; after anyone else's run
    // they must be untouched.
    expect(world.computer.isIn()).toBe(!isOwner);
    expect(await world.owner.team.portalRequests()).toHaveLength(isOwner ? 0 : 2);
  },
);

test('another owner reaches no command through his own space', async () => {
  const world = await busyCabinet();
  for (const [address, , body] of ROUTES.filter(([path]) => path.includes('commands/:'))) {
    // Uuid 7 is his own space, so the 404 has to come from the lookup of the command by space and
    // id together.
    const own = filled(address, {...world.ids, space: uuid(7)});
    expect((await world.otherOwner.send(own, body?.(world))).status, address).toBe(404);
  }
});
