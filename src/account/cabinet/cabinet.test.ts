import {describe, expect, test} from 'vitest';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {computerRow, revokeComputer} from './computers';
import {approveLogin, denyLogin} from './login-answers';
import type {PollTrigger} from './login-poller';
import {createPortalLoginPoller, gapFor, pickRequest, shouldPoll} from './login-poller';
import {isWholePortalCode, typedPortalCode} from './pairing-code';

const OWNER = '+79001234567';
const POLL = '/razu/portal/requests';
/**
 * Matches both answers, so one fault can cover an approval and the denial after it.
 */
const ANSWER = /\/(approve|deny)$/;
const MINUTE = 60_000;

async function setUp() {
  const standIn = testStandIn();
  const {team} = (await testPhone(standIn, {signedInAs: OWNER})).client;
  return {
    team,
    faults: standIn.faults,
    cabinet: standIn.cabinet,
    poller: createPortalLoginPoller(() => team),
    now: Date.parse(standIn.services.clock.now()),
  };
}

// The fourth row begins with three Cyrillic letters that look Latin; they are dropped and seven
// characters remain. The last row has 17 characters and is cut to 16, which leaves exactly ten
// once the hyphens are taken out.
test.each([
  ['abcde-fg234', 'ABCDE-FG234', true],
  ['ab cde.fg234', 'ABCDEFG234', true],
  ['A-BCDEFG23-4', 'A-BCDEFG23-4', true],
  ['АВСDE-FG234', 'DE-FG234', false],
  ['ABCDE-FG23', 'ABCDE-FG23', false],
  ['ABCDEFG2345', 'ABCDEFG2345', false],
  ['ABCDE------FG2345', 'ABCDE------FG234', true],
])('of %j the field keeps %j; whole: %s', (text, kept, isWhole) => {
  expect([typedPortalCode(text), isWholePortalCode(kept)]).toEqual([kept, isWhole]);
});

describe('the list of computers', () => {
  test('has words for what the server leaves out', () => {
    // Half past midnight in local time. East of UTC the ISO text carries the previous day, so the
    // expected 05.03 shows that the row uses the local day.
    const created_at = new Date(2026, 2, 5, 0, 30).toISOString();
    const computer = {id: 'a', user_agent: null, ip_net: '  ', created_at, expires_at: 'скоро'};
    expect(computerRow(computer)).toEqual({
      id: 'a',
      title: 'Браузер: не указан',
      lines: ['Сеть: не определена', 'подтверждён 05.03.2026 · до -'],
    });
  });

  test('loses a computer once it is revoked, also when it can’t be fetched again', async () => {
    const {team, faults, cabinet} = await setUp();
    const [office, home] = [cabinet.letIn(OWNER), cabinet.letIn(OWNER)];
    const shown = await team.portalComputers();
    // The revocation itself fails here, so the call must reject and not return a shortened list.
    faults.dropRequest(/revoke$/);
    await expect(revokeComputer(team, shown, office.id)).rejects.toThrow();

    // Let in after shown was fetched, so it tells the two sources apart. The first result lacks it
    // because it is shown without the office; the second has it because that list came from the
    // server.
    const third = cabinet.letIn(OWNER);
    faults.dropRequest('/razu/portal/computers');
    expect(await revokeComputer(team, shown, office.id)).toMatchObject([{id: home.id}]);
    expect(await revokeComputer(team, shown, home.id)).toMatchObject([{id: third.id}]);
  });
});

describe('the poller', () => {
  test.each<[PollTrigger, object, boolean]>([
    ['timer', {}, true],
    ['timer', {onTab: false}, false],
    ['start', {onTab: false}, true],
    ['foreground', {onTab: false}, true],
    ['start', {account: null}, false],
    ['timer', {active: false}, false],
  ])('%s with %j polls: %s', (trigger, moment, polls) => {
    // Each row overrides just the fields it names in a moment that would otherwise poll.
    expect(shouldPoll({account: 1, active: true, onTab: true, trigger, ...moment})).toBe(polls);
  });

  test('polls once at a time, and keeps the gap of each trigger', async () => {
    const {poller, now} = await setUp();
    // Not awaited on purpose: reset clears the gap but not the poll in flight, so even a minute
    // later a second one is refused.
    const polling = poller.poll(now);
    poller.reset();
    expect(poller.canPoll(now + MINUTE)).toBe(false);
    await polling;
    await poller.poll(now);
    const after = (trigger: PollTrigger, ...times: number[]) =>
      times.map(ms => poller.canPoll(now + ms, gapFor(trigger)));
    // The timer's gap is 20,000 - 500 = 19,500 ms, the others' 5000 ms; each pair tests the last
    // refused and the first allowed millisecond.
    expect(after('foreground', 4999, 5000)).toEqual([false, true]);
    expect(after('timer', 19_499, 19_500)).toEqual([false, true]);
  });

  // The 500 and the unreadable 200 set no pause, so what holds them back is the ordinary 5000 ms
  // gap.
  test.each([
    [403, 30 * MINUTE],
    [404, 30 * MINUTE],
    [429, 5 * MINUTE],
    [500, 5000],
    [200, 5000],
  ])('after an unusable answer %i rests %i ms, unless the account changes', async (status, ms) => {
    const {poller, faults, now} = await setUp();
    faults.answer(POLL, status, {});
    expect(await poller.poll(now)).toBeNull();
    expect([poller.canPoll(now + ms - 1), poller.canPoll(now + ms)]).toEqual([false, true]);
    poller.reset();
    expect(poller.canPoll(now)).toBe(true);
  });

  test('offers each request once, in the server’s order, and holds it until it expires', async () => {
    const {poller, faults, cabinet, now} = await setUp();
    const [first, second] = [1, 2].map(() => cabinet.askSignIn(OWNER).computer.id);
    expect((await poller.poll(now))?.id).toBe(first);
    poller.markShown(first!);
    expect(poller.pending(now)).toBeNull();
    // Forgets the pending request and the gap but not what was shown, so the next poll passes over
    // the first request.
    poller.reset();
    const request = (await poller.poll(now))!;
    expect(request.id).toBe(second);

    // A failed poll leaves the pending request in place, and it can be offered until the last
    // millisecond before its expiry.
    faults.dropRequest(POLL);
    expect(await poller.poll(now)).toBeNull();
    expect(poller.pending(now + 2 * MINUTE - 1)).toEqual(request);
    expect(poller.pending(now + 2 * MINUTE)).toBeNull();
    // An unreadable expiry counts as time 0, which has long passed.
    expect(pickRequest([{...request, expires_at: 'скоро'}], new Set(), now)).toBeNull();
  });
});

describe('an answer', () => {
  const retry = (why: string) => ({
    kind: 'retry',
    text: `Не получилось отправить: ${why}. Попробуйте ещё раз.`,
  });
  const rejected = {kind: 'rejected', text: 'Отказ'};
  const unreadable = retry('ответ сервера не по контракту');
  const denied = {kind: 'denied', text: 'Вход отклонён.'};

  // The columns part at 404 and 410: a request that is gone can't be approved, but for a denial
  // that is as good as done. At 403 the denial is refused too, as the computer may be in.
  test.each([
    [403, rejected, rejected],
    [404, rejected, denied],
    [410, rejected, denied],
    [429, retry('Отказ'), retry('Отказ')],
    [503, retry('Отказ'), retry('Отказ')],
    [200, unreadable, unreadable],
  ])('that meets a %i', async (status, approval, denial) => {
    const {team, faults, cabinet} = await setUp();
    const {number, computer} = cabinet.askSignIn(OWNER);
    // The fault covers two requests, the approval and the denial below.
    faults.answer(ANSWER, status, {detail: 'Отказ'}, 2);
    expect(await approveLogin(team, computer.id, number)).toEqual(approval);
    expect(await denyLogin(team, computer.id)).toEqual(denial);
  });

  test('whose reply is lost can be given again, and a denial never hides that the computer is in', async () => {
    const {team, faults, cabinet} = await setUp();
    const {number, computer} = cabinet.askSignIn(OWNER);
    faults.loseAnswer(ANSWER);
    expect(await approveLogin(team, computer.id, number)).toEqual(retry('нет связи с сервером'));
    expect(await denyLogin(team, computer.id)).toEqual({
      kind: 'rejected',
      text: 'Этот вход уже разрешён - отзовите компьютер в «Аккаунте»',
    });
    expect((await approveLogin(team, computer.id, number)).kind).toBe('approved');
  });
});
