import {describe, expect, test} from 'vitest';
import {OFFICE_PC} from '../../tests/server/cabinet-controls';
import {bareDevice} from '../../tests/server/device';
import {testPhone} from '../../tests/server/phone';
import {JPEG} from '../../tests/server/pictures';
import {testStandIn} from '../../tests/server/stand-in';
import {uuid} from '../../tests/server/team-replies';

const OWNER = '+79001234567';
const SPACE = uuid(1);
const HOUR = 60 * 60;
const NO_CODE = {
  status: 404,
  message: 'Код не найден или устарел - обновите страницу на компьютере',
};
const STALE = {status: 410, message: 'Запрос на вход устарел'};

/**
 * `device` sends raw requests and `team` is the phone's client; both act for `OWNER`. `statuses`
 * returns its results in the order of the ids given.
 */
async function setUp() {
  const standIn = testStandIn();
  const device = await bareDevice(standIn, OWNER);
  await device.send('POST /razu/spaces', {id: SPACE, name: 'Общий учёт'});
  const {team} = (await testPhone(standIn, {signedInAs: OWNER})).client;
  const statuses = (...ids: string[]) =>
    Promise.all(ids.map(async id => (await team.commandStatus(SPACE, id)).status));
  return {standIn, cabinet: standIn.cabinet, device, team, statuses};
}

/**
 * A number sure to differ from the given one: 10, or 11 when the given one is 10.
 */
const another = (number: number) => (number === 10 ? 11 : 10);

describe('a code', () => {
  test('lets in for twelve hours, however it is typed, and leaves no entry in the list', async () => {
    const {standIn, cabinet, team} = await setUp();
    const {code, computer} = cabinet.showCode();
    // I, L, O, 0 and 1 are missing from the pattern because the alphabet of codes leaves them out.
    expect(code).toMatch(/^[A-HJKMNP-Z2-9]{5}-[A-HJKMNP-Z2-9]{5}$/);
    expect(await team.inspectPortal(code.toLowerCase().replace('-', ' '))).toMatchObject(OFFICE_PC);
    expect(computer.isIn()).toBe(false);
    await team.approvePortal(code);
    // Approval uses the code up, so it can't be inspected any more, although its five minutes
    // still run.
    await expect(team.inspectPortal(code)).rejects.toMatchObject(NO_CODE);
    // The list holds just the computers that came by number, so one let in by code is missing even
    // while it is in.
    expect(await team.portalComputers()).toEqual([]);

    // The code itself ran out long ago. Approving it again still succeeds because the session it
    // opened is live and belongs to the same account, and the session's end isn't moved: one
    // second later it is over.
    standIn.moveClock(12 * HOUR - 1);
    await team.approvePortal(code);
    expect(computer.isIn()).toBe(true);
    standIn.moveClock(1);
    expect(() => computer.leave('object_rename', {})).toThrow();
    await expect(team.approvePortal(code)).rejects.toMatchObject(NO_CODE);
  });

  test('lives five minutes', async () => {
    const {standIn, cabinet, team} = await setUp();
    const {code} = cabinet.showCode();
    // At 299 seconds the code is open; at 300 the time equals `expires_at`, which already counts
    // as too late.
    standIn.moveClock(299);
    await team.inspectPortal(code);
    standIn.moveClock(1);
    await expect(team.approvePortal(code)).rejects.toMatchObject(NO_CODE);
  });

  test('is not even looked at for ten minutes after ten wrong ones', async () => {
    const {standIn, cabinet, team} = await setUp();
    for (let i = 0; i < 10; i++) {
      // Inspecting and approving take turns to show that their misses go into one count.
      const guess = i % 2 ? team.inspectPortal : team.approvePortal;
      await expect(guess('AAAAA-AAAAA')).rejects.toMatchObject(NO_CODE);
    }
    standIn.moveClock(599);
    // Shown only now, because a code from the start of the test would have run out at 300 seconds.
    // This one is valid, so the 429 must come from the count of misses.
    const {code} = cabinet.showCode();
    await expect(team.approvePortal(code)).rejects.toMatchObject({status: 429});
    standIn.moveClock(1);
    await team.approvePortal(code);
  });
});

describe('a sign-in request', () => {
  test('hides its number among three, at any place', async () => {
    const {cabinet, device} = await setUp();
    // Many requests are made so that the right number turns up at each of the three places.
    const numbers = Array.from({length: 80}, () => cabinet.askSignIn(OWNER).number);
    type Listed = {requests: {choices: number[]}[]};
    const {requests} = (await device.send<Listed>('GET /razu/portal/requests')).body;
    // The raw answer is checked key by key: nothing besides `choices` may hint at the number.
    expect(Object.keys(requests[0]!).join()).toBe('id,user_agent,ip_net,expires_at,choices');
    expect(requests.filter(({choices}) => new Set(choices).size !== 3)).toEqual([]);
    // The list must come in the order of asking for the indexes to match. A number absent from its
    // choices would give -1 and fail the comparison below.
    const places = requests.map(({choices}, i) => choices.indexOf(numbers[i]!));
    expect(new Set(places)).toEqual(new Set([0, 1, 2]));
  });

  test('with the right number gives a listed computer for ninety days', async () => {
    const {standIn, cabinet, team} = await setUp();
    // Control characters are dropped before the cut to 200 characters, so 4 letters of the first
    // word and 196 of the 300 repeated ones remain. A null stays null.
    const boasting = {user_agent: `Хром\0\n${'я'.repeat(300)}`, ip_net: null};
    const {number, computer} = cabinet.askSignIn(OWNER, boasting);
    await team.approvePortalRequest(computer.id, number);
    standIn.moveClock(90 * 24 * HOUR - 1);
    // Repeating the right answer is accepted while the computer is in, but it doesn't prolong the
    // ninety days, as the last step shows.
    await team.approvePortalRequest(computer.id, number);
    const isIn = {status: 409, message: 'Этот вход уже разрешён - отзовите компьютер в «Аккаунте»'};
    await expect(team.denyPortalRequest(computer.id)).rejects.toMatchObject(isIn);
    // Once the computer is in, a wrong number is refused with 409 and doesn't throw it out.
    await expect(team.approvePortalRequest(computer.id, another(number))).rejects.toMatchObject(
      isIn,
    );
    expect(await team.portalComputers()).toMatchObject([
      {id: computer.id, user_agent: `Хром${'я'.repeat(196)}`, ip_net: null},
    ]);
    standIn.moveClock(1);
    expect([await team.portalComputers(), computer.isIn()]).toEqual([[], false]);
  });

  // One way to end a request. The result is `unknown` because some endings return a promise and
  // moving the clock need not; the test awaits either.
  type Ending = (world: Awaited<ReturnType<typeof setUp>>, id: string, number: number) => unknown;
  test.each<[string, Ending]>([
    ['two minutes', ({standIn}) => standIn.moveClock(120)],
    ['a denial', ({team}, id) => team.denyPortalRequest(id)],
    ['signing out everywhere', ({team}) => team.revokePortal()],
    [
      'a wrong number',
      ({team}, id, number) =>
        expect(team.approvePortalRequest(id, another(number))).rejects.toMatchObject({
          status: 403,
          message: 'Число не совпало - вход отклонён. Начните заново на компьютере',
        }),
    ],
    [
      'the revocation of its computer',
      ({team}, id, number) =>
        team.approvePortalRequest(id, number).then(() => team.revokePortalComputer(id)),
    ],
  ])('is over after %s', async (_, end) => {
    const world = await setUp();
    const {team} = world;
    const {number, computer} = world.cabinet.askSignIn(OWNER);
    await end(world, computer.id, number);
    // Even the right number comes too late now, and the answer is the same however the request
    // ended.
    await expect(team.approvePortalRequest(computer.id, number)).rejects.toMatchObject(STALE);
    await expect(team.denyPortalRequest(computer.id)).rejects.toMatchObject(STALE);
    expect([await team.portalRequests(), computer.isIn()]).toEqual([[], false]);
  });
});

describe('commands', () => {
  test('wait as they came, oldest first, and take one outcome', async () => {
    const {cabinet, team, statuses} = await setUp();
    const computer = cabinet.letIn(OWNER);
    // A payload may be any JSON value. The zero character survives because JSON writes it as an
    // escape.
    const payloads = [{name: 'До\0м'}, null, [1], 7];
    const ids = payloads.map(payload => computer.leave('any', payload));
    const [good, bad, late, dropped] = ids as [string, string, string, string];
    expect(await team.commandsToApply(SPACE)).toMatchObject(
      payloads.map((payload, i) => ({id: ids[i], kind: 'any', payload})),
    );

    const records = [{entity: 'objects', id: uuid(2)}];
    for (const id of [late, dropped]) computer.cancel(id);
    expect(await team.commandApplied(SPACE, good, records)).toEqual({});
    await team.commandFailed(SPACE, bad, 'Объект удалён');
    // The phone had applied the change before it learnt of the cancellation, so `applied` still
    // replaces `cancelled`.
    await team.commandApplied(SPACE, late, []);
    // Any other second outcome is refused, including a failure reported after a cancellation.
    for (const second of [
      () => team.commandApplied(SPACE, good, []),
      () => team.commandApplied(SPACE, bad, []),
      () => team.commandFailed(SPACE, good, 'Нет'),
      () => team.commandFailed(SPACE, dropped, 'Нет'),
    ]) {
      await expect(second()).rejects.toMatchObject({status: 409});
    }
    expect(() => computer.cancel(good)).toThrow();
    expect(await team.commandsToApply(SPACE)).toEqual([]);
    expect(await statuses(...ids)).toEqual(['applied', 'failed', 'applied', 'cancelled']);
    expect([computer.outcome(good), computer.outcome(bad)]).toEqual([
      {status: 'applied', records},
      {status: 'failed', error: 'Объект удалён'},
    ]);
  });

  test('that still wait are cancelled when their computer loses its access', async () => {
    const {cabinet, team, statuses} = await setUp();
    const {code, computer: guest} = cabinet.showCode();
    await team.approvePortal(code);
    const [office, home] = [cabinet.letIn(OWNER), cabinet.letIn(OWNER)];
    // One command is settled and three wait, one from each computer, so the statuses below show
    // whose commands a revocation touches.
    const ids = [office, office, home, guest].map(computer => computer.leave('any', {}));
    await team.commandApplied(SPACE, ids[0]!, []);

    // Revoking twice must do no harm: the ended session is still found, and the second call
    // changes nothing.
    for (let i = 0; i < 2; i++) await team.revokePortalComputer(office.id);
    expect(await statuses(...ids)).toEqual(['applied', 'cancelled', 'pending', 'pending']);
    expect(() => office.upload(JPEG)).toThrow();
    expect(await team.portalComputers()).toMatchObject([{id: home.id}]);

    // This also reaches the guest, who came by code and can't be revoked from the list.
    await team.revokePortal();
    expect(await statuses(...ids)).toEqual(['applied', 'cancelled', 'cancelled', 'cancelled']);
    expect([home.isIn(), guest.isIn()]).toEqual([false, false]);
  });
});

test('a deleted account leaves no computer in and no command behind', async () => {
  const {standIn, cabinet, device} = await setUp();
  const computer = cabinet.letIn(OWNER);
  computer.leave('any', {});
  cabinet.askSignIn(OWNER);
  await device.send('POST /auth/delete-account', {confirm: 'УДАЛИТЬ'});
  expect(computer.isIn()).toBe(false);
  // A command row names a space and no account, so it goes with its space through `ON DELETE
  // CASCADE`.
  const left = 'SELECT id FROM cabinet_commands UNION SELECT id FROM cabinet_sign_ins';
  expect(standIn.services.store.all(left)).toEqual([]);
});
