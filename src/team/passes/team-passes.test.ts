import {sql} from 'drizzle-orm';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {teamState} from '#/db/schema/team';
import {createCashOp} from '#/ledger/money/cash';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {createObject} from '#/ledger/objects/objects';
import {createWorkType} from '#/ledger/prices/work-types';
import {rememberAccount} from '#/server/identity/account-store';
import {teamAutoOpenEnabled} from '#/sync/capture/opening';
import {readTeamState} from '#/sync/capture/state';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {teamStatusView} from '#/sync/sync-status';
import {seconds, stopTime, taking} from '../../../tests/fake-time';
import {withCrew} from '../../../tests/server/crew';
import {hosted} from '../../../tests/server/hosted-phone';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {ownerDevice} from '../../../tests/team/owner-device';
import {teamSteps} from './steps';

/**
 * A push and a pull end in the same path, so the method alone tells them apart.
 */
const PUSH = /^POST .*\/changes$/;
const PULL = /^GET .*\/changes$/;
const OWNER = '+79001234567';

stopTime();
// Keeps the warnings out of the output and also records them, which the deadline test relies on.
// The restore after each test keeps one test's calls from counting in the next.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** An owner who had a house before he signed in, five seconds after the app's start. */
async function owner(steps = teamSteps()) {
  // The time is read anew at each call, so the server's clock moves on with the test's.
  const standIn = testStandIn({now: () => new Date().toISOString()});
  const phone = await testPhone(standIn, {signedInAs: OWNER});
  const {db, deps} = phone;
  // Made before the app is hosted, so the first pass finds the object already there and no change
  // listener announces it.
  const house = createObject(db, {name: 'Дом'}, deps);
  const app = hosted(phone, {steps});
  await seconds(5);
  // All payments of one call go into a single transaction, so a large count lands in the books as
  // one burst.
  const pay = (times = 1) =>
    db.transaction(tx => {
      const payment = {
        object_id: house,
        kind: 'in',
        category: 'customer_payment',
        amount: 100,
        op_date: '2026-03-10',
      } as const;
      for (let count = 0; count < times; count++) createCashOp(tx, payment, deps);
    });
  return {
    ...phone,
    ...app,
    standIn,
    pay,
    // Both this and `sent` are functions because they must read the state at the moment of the
    // check. `sent` takes the first space, so it needs the opening pass to have made one.
    status: () => teamStatusView(db),
    sent: (entity: string) =>
      standIn.spaceRecords(standIn.spaces()[0]!.id).filter(record => record.entity === entity),
  };
}

test('the first pass sends the objects there are and the drafts, and then all is quiet', async () => {
  const {standIn, sent} = await owner();
  expect(sent('objects')).toMatchObject([{data: {name: 'Дом'}}]);
  expect(standIn.requests(/output-drafts$/)).toHaveLength(1);
  // No timer left means that nothing polls or retries while there is nothing to do.
  expect(vi.getTimerCount()).toBe(0);
});

test('a burst of saves leaves in one push, soon after the last of them', async () => {
  const {standIn, db, deps, pay, sent} = await owner();
  pay();
  await seconds(1);
  createObject(db, {name: 'Гараж'}, deps);
  // The wait of 1.5 s starts again with each save. The object is saved at 1 s, so the push is due
  // at 2.5 s: at 2.4 s there is still just the opening push, at 2.6 s the second. A wait counted
  // from the payment would have fired at 1.5 s.
  await seconds(1.4);
  expect(standIn.requests(PUSH)).toHaveLength(1);
  await seconds(0.2);
  expect(standIn.requests(PUSH)).toHaveLength(2);
  expect([sent('cash_ops').length, sent('objects').length]).toEqual([1, 2]);
});

test('a work that no object has leaves soon after it is entered, and then all is quiet', async () => {
  const {standIn, db, deps, sent} = await owner();
  createWorkType(db, {name: 'Гильза', unit: 'шт', default_price: 100}, deps);
  await seconds(5);
  expect(sent('work_types')).toMatchObject([{data: {name: 'Гильза'}}]);
  // Counted after the work has left, so the following minute has to pass without a further pull.
  const pulls = standIn.requests(PULL).length;
  await seconds(60);
  expect([standIn.requests(PULL).length, vi.getTimerCount()]).toEqual([pulls, 0]);
});

test('what could not be sent goes at its retry time, or at once when the network is back or the user asks', async () => {
  const {standIn, passes, happens, pay, status} = await owner();
  // One push is dropped, about 1.5 s after the payment. At 31 s the payment still waits and at 32
  // s it is gone, so the retry comes some 30 s after the failure, and returning to the foreground
  // at 20 s doesn't hurry it.
  standIn.faults.dropRequest(PUSH);
  pay();
  await seconds(20);
  happens('foreground');
  await seconds(11);
  expect(status().waiting).toBe(1);
  await seconds(1);
  expect(status()).toMatchObject({waiting: 0, lastError: null});

  // After twenty minutes of failures the network works again, but a second later the payment still
  // waits: nothing tells the phone until the `online` event comes, and that one does cut the wait
  // short.
  standIn.faults.dropRequest(/^/, Infinity);
  pay();
  await seconds(1200);
  standIn.faults.clear();
  await seconds(1);
  expect(status().waiting).toBe(1);
  happens('online');
  await seconds(1);
  expect(status()).toMatchObject({waiting: 0, lastError: null});

  // A conflict is not retried by time, so an hour changes nothing. The three refusals are used up
  // before the user asks, since the pass he asks for succeeds.
  standIn.faults.answer(PUSH, 409, {detail: 'Запись изменена'}, 3);
  pay();
  await seconds(3600);
  expect(status()).toMatchObject({waiting: 1, status: 'conflict'});
  passes.requestTeamRetry();
  await seconds(0.1);
  expect(status()).toMatchObject({waiting: 0, status: 'ok'});
});

test('asking again without a network takes no deletion of which the user has yet to be told', async () => {
  const {standIn, db, passes, pay, status} = await owner();
  standIn.faults.dropRequest(/^/, Infinity);
  pay();
  await seconds(10);
  passes.requestTeamRetry();
  await seconds(1);
  // The retry clears the state of a failure before it knows whether the server can be reached.
  // With no answer it must leave `settling` off, and the later retry sends the payment as usual.
  expect(readTeamState(db)).toMatchObject({status: 'ok', settling: false});
  standIn.faults.clear();
  passes.requestTeamRetry();
  await seconds(0.1);
  expect(status()).toMatchObject({waiting: 0, lastError: null});
});

test('a sync that outlasts the deadline of its pass ends by itself, without a conflict', async () => {
  const {standIn, pay, status, sent} = await owner();
  // Three slow pushes of 80 s take 240 s, which is longer than the pass may last. The 500 payments
  // need all three if a push carries 200, as it does in the test below.
  standIn.faults.add(PUSH, (request, pass) => taking(80).then(() => pass(request)), 3);
  pay(500);
  await seconds(200);
  // Saved while the abandoned sync is still sending. It must follow in a later push and not
  // collide with the one under way, so the count ends at 501 with nothing lost or doubled.
  pay();
  await seconds(60);
  expect(console.warn).toHaveBeenCalledWith('team pass', 'не дождались сети');
  expect(status()).toMatchObject({waiting: 0, status: 'ok'});
  expect(sent('cash_ops')).toHaveLength(501);
});

test('another account that signs in during a run gets nothing of the books', async () => {
  const {standIn, db, deps, client, identity, signIn, pay, status, sent} = await owner();
  // Kept now, because the snapshot becomes null with the sign-out and the owner of the space is
  // checked at the end.
  const first = identity.getSnapshot();
  const push = standIn.faults.hold(PUSH);
  // One more than fits in a push: 200 records hang in the held request and the last one stays on
  // the phone.
  pay(201);
  await seconds(2);
  await client.authLogout();
  rememberAccount(db, null, deps);
  await seconds(0);
  expect([identity.getSnapshot(), teamAutoOpenEnabled()]).toEqual([null, false]);
  await signIn('+79007654321');
  await seconds(1);
  // The count is taken before the release, so any request that the old run or the new account
  // makes to the spaces afterwards would show.
  const before = standIn.requests(/^\/razu\/spaces/).length;
  push.release();
  await seconds(60);

  expect(standIn.requests(/^\/razu\/spaces/)).toHaveLength(before);
  expect(standIn.spaces()).toMatchObject([{account_id: first}]);
  // The 200 had left under the first account and may arrive. The 201st would have gone out under
  // the second one, so it stays.
  expect(sent('cash_ops')).toHaveLength(200);
  expect(status().lastError).toBe('Общий учёт на этом телефоне принадлежит другому аккаунту');
});

test('a device that another one has cut off learns it from its next push, and asks for a sign-in', async () => {
  const {standIn, pay, status} = await owner();
  const {client} = await testPhone(standIn, {signedInAs: OWNER});
  await client.authRequest('+79007654321', 'sms');
  await client.authChangePhone('+79007654321', standIn.lastCode('+79007654321'));
  // The change of number happens on the other device, and this one has made no request since. Its
  // push is what reveals it, and the payment stays waiting without becoming a conflict.
  expect(status()).toMatchObject({isSignedOut: false});
  pay();
  await seconds(2);
  expect(status()).toMatchObject({isSignedOut: true, status: 'ok', waiting: 1});
});

test('all that enters the books waits for the rows of a first pull, but not for an empty space', async () => {
  const {standIn, db, passes, pay} = await owner();
  const LISTS = ['handovers', 'requests/to-apply', 'commands/to-apply', 'payouts'];
  const asked = (list: string) => standIn.requests(new RegExp(`spaces/[^/]+/${list}$`)).length;
  // The pass may wait on timers, so the clock has to move while it is awaited. Awaiting the pass
  // first could hang.
  const refresh = () => Promise.all([passes.refreshTeamNow(), seconds(1)]);
  async function askedAfter(wait: () => Promise<unknown>): Promise<string[]> {
    const before = LISTS.map(asked);
    await wait();
    return LISTS.filter((list, i) => asked(list) > before[i]!);
  }
  pay();
  await seconds(5);
  // Puts the phone back to where it has pulled nothing yet, while the server still holds rows.
  // Forgetting the steps' own memory as well makes the next pass start from the beginning.
  db.update(teamState).set({cursor: 0, pulled: 0}).run();
  forgetTeamSync(db);
  standIn.faults.dropRequest(PULL);
  expect(await askedAfter(refresh)).toEqual([]);
  // They have not run, so they don't rest either.
  expect(await askedAfter(() => seconds(60))).toEqual(LISTS);

  // The space is gone and pushes fail, so there are no rows to wait for. The lists are asked for
  // although the cursor stays at 0, which would otherwise look like an unfinished first pull.
  standIn.loseSpace(standIn.spaces()[0]!.id);
  standIn.faults.dropRequest(PUSH, Infinity);
  expect(await askedAfter(refresh)).toEqual(LISTS);
  expect(db.select().from(teamState).get()?.cursor).toBe(0);
});

test('a start without a network knows the account, and one that has none starts no pass', async () => {
  const phone = await owner();
  const {standIn, db, deps, pay} = phone;
  const account = phone.identity.getSnapshot();
  // The first app is closed before a second one is hosted on the same database, so the account can
  // come from nowhere but the phone itself.
  phone.close();
  standIn.faults.dropRequest(/^/, Infinity);
  const {identity} = hosted(phone);
  await seconds(1);
  expect([identity.getSnapshot(), teamAutoOpenEnabled()]).toEqual([account, true]);

  rememberAccount(db, null, deps);
  await seconds(1);
  const before = standIn.requests().length;
  pay();
  await seconds(3600);
  expect([identity.getSnapshot(), standIn.requests().length]).toEqual([null, before]);
});

test('the parts of the tail rest, unless the user comes back or asks; a failure stops no other', async () => {
  const log: string[] = [];
  const step = (name: string, part: 'inbox' | 'apply') => ({
    name,
    part,
    // `push` returns the new length, so the step notes its name and fails with a different message
    // at each run. As all of them fail, a name later in the log proves that the failure before it
    // stopped nothing.
    run: () => Promise.reject(new Error(`${log.push(name)}`)),
  });
  // The inbox is listed last but logged first, so its part decides the order and not its place
  // here.
  const tail = [step('a', 'apply'), step('b', 'apply'), step('inbox', 'inbox')];
  const {passes, identity, happens} = await owner({tail, member: []});
  async function after(wait: number, action: () => unknown): Promise<string> {
    await seconds(wait);
    void action();
    await seconds(0.1);
    // Empties the log, so each result holds just what ran since the call before. The first one
    // picks up the tail of the opening pass.
    return log.splice(0).join(' ');
  }
  expect(await after(0, () => {})).toBe('inbox a b');
  // Too soon for either part. Twenty seconds later the inbox has rested enough but `a` and `b`
  // have not, and after another 90 s both parts are due.
  expect(await after(10, () => happens('online'))).toBe('');
  expect(await after(20, () => happens('online'))).toBe('inbox');
  expect(await after(0, () => passes.refreshOwnerInbox(identity.getSnapshot()!, true))).toBe(
    'inbox',
  );
  expect(await after(90, () => happens('online'))).toBe('inbox a b');
  expect(await after(0, () => happens('foreground'))).toBe('inbox a b');
  expect(await after(0, passes.refreshTeamNow)).toBe('inbox a b');
});

// The opening pass lies five seconds further back than the number says. A focus pulls at 18 s but
// not at 10 s. A timer goes by the 60 s it is given, so 18 s is too early and 63 s is enough.
test.each([
  ['focus', 5, false],
  ['focus', 13, true],
  ['timer', 13, false],
  ['timer', 58, true],
] as const)('a %s tick %i s later pulls: %s', async (reason, later, pulls) => {
  const {standIn, passes} = await owner();
  const before = standIn.requests(PULL).length;
  await seconds(later);
  await Promise.all([passes.liveTeamTick(reason, 60_000), seconds(0.1)]);
  expect(standIn.requests(PULL).length > before).toBe(pulls);
});

test('the member syncs at the start, after a saved draft, and anew for a new sign-in', async () => {
  const sync = vi.fn(() => Promise.resolve());
  const {db, signIn, happens} = await owner({tail: [], member: [sync]});
  // Both events come within seconds of the starting sync and add none to it.
  happens('foreground');
  happens('online');
  await seconds(1);
  expect(sync).toHaveBeenCalledTimes(1);

  // Written as plain SQL, so the sync can come from nothing but the change of the table, after its
  // 1.5 s delay.
  db.run(sql`INSERT INTO _team_drafts
    (id, request_id, account, space, object_id, kind, body, created_at, updated_at)
    VALUES ('d', 'r', 1, 's', 'o', 'output', '{}', 't', 't')`);
  await seconds(1.5);
  expect(sync).toHaveBeenCalledTimes(2);

  // Stands for the member account known before. The new sign-in has to drop it and sync without
  // waiting for a gap.
  db.update(teamState).set({member_account: 1}).run();
  await signIn('+79007654321');
  await seconds(0.1);
  expect(sync).toHaveBeenCalledTimes(3);
  expect(db.select().from(teamState).get()?.member_account).toBeNull();
});

test('the team rests only when a sync that was given up has ended too, and goes on afterwards', async () => {
  const log: string[] = [];
  // The first sync takes 200 s, the second none. The rest is asked for at 190 s, so the work waits
  // until 200 s and ends at 260 s, and then the second sync runs, before the check at 290 s.
  const syncs = [200, 0];
  const sync = () => taking(syncs.shift()!).then(() => log.push('sync ended'));
  const {passes} = await owner({tail: [], member: [sync]});
  await seconds(185);
  void passes.whileTeamRests(() => taking(60).then(() => log.push('work ended')));
  await seconds(100);
  expect(log).toEqual(['sync ended', 'work ended', 'sync ended']);
});

test('a restore waits for no answer of a stalled network, and the sync goes on after it', async () => {
  const {standIn, passes, pay, status, sent} = await owner();
  // Never settles, so waiting for it would last forever: the requests have to be broken off.
  const stall = () => new Promise<Response>(() => {});
  standIn.faults.add(PUSH, stall);
  standIn.faults.add(/^GET \/razu\/shared/, stall, Infinity);
  pay();
  passes.requestMemberSync();
  // Long enough for the push to leave after its 1.5 s delay, so the owner's and the member's
  // requests both hang when the rest begins.
  await seconds(2);
  const work = vi.fn(() => Promise.resolve());
  void passes.whileTeamRests(work);
  await seconds(1);
  expect(work).toHaveBeenCalledOnce();
  await seconds(1);
  // The push that was cut short leaves no error behind, and the payment goes out once after the
  // work.
  expect(status()).toMatchObject({waiting: 0, lastError: null});
  expect(sent('cash_ops')).toHaveLength(1);
});

test("a crew's work comes with its labour, however lately the pass before it has asked for either", async () => {
  const {
    standIn,
    owner: phone,
    member,
    space,
  } = await withCrew({
    now: () => new Date().toISOString(),
  });
  const tablet = await testPhone(standIn, {signedInAs: OWNER});
  createObject(tablet.db, {name: 'Баня'}, tablet.deps);
  const {passes} = hosted(tablet);
  await seconds(5);
  const accepting = ownerDevice(phone, space);
  await accepting.accept((await member.post()).id);
  await accepting.pass();

  // With the time before it this exceeds the focus gap, so the tick does pull. The pass is held in
  // a variable because the clock must move before it can be awaited.
  await seconds(12);
  const pass = passes.liveTeamTick('focus', 30_000);
  await seconds(1);
  await pass;

  // Both sums are checked together, since work that arrived without its labour would show earnings
  // with too little cost.
  expect(getObjectFinance(tablet.db, phone.house.id)).toMatchObject({
    earned: 900_00,
    labor: 540_00,
  });
});
