import {beforeEach, expect, it, onTestFinished, test, vi} from 'vitest';
import {setSetting} from '#/db/settings';
import {testPhone} from '../../tests/server/phone';
import {testStandIn} from '../../tests/server/stand-in';
import {build, INSTALLED} from '../../tests/update/builds';
import type {Channel} from './check';
import {
  bannerVisible,
  cachedUpdate,
  checkForUpdate,
  dismissUpdate,
  isCheckDue,
  onUpdateInfo,
  requiredUpdate,
  resetUpdateState,
  updateStatus,
} from './check';

const START = '2026-03-10T09:00:00.000Z';
const DAY = 24 * 60;
const after = (minutes: number) => new Date(Date.parse(START) + minutes * 60_000).toISOString();

beforeEach(resetUpdateState);

/**
 * Must be called from within a test, because it removes its listener through onTestFinished. The
 * returned check sets the clock before it asks, so the minutes may also run backwards.
 */
async function phoneOffered(record = build(45)) {
  const standIn = testStandIn();
  standIn.publishVersion(record);
  const {db, client, deps} = await testPhone(standIn);
  const heard = vi.fn();
  onTestFinished(onUpdateInfo(heard));
  const check = (minutes: number, force = false, channel: Channel = 'site') => {
    deps.at(after(minutes));
    return checkForUpdate(db, client, deps, force, channel);
  };
  return {standIn, db, deps, heard, check, asked: () => standIn.requests('/version').length};
}

// An update is required when the installed code is below min_code: 40 against 42 blocks, but 40
// against 40 is only an offer. Without an installed code there is nothing to replace.
test.each([
  [40, build(45, {min_code: 42}), 'required'],
  [40, build(45, {min_code: 40}), 'available'],
  [40, build(40), 'none'],
  [40, null, 'none'],
  [null, build(45, {min_code: 42}), 'none'],
])('build %s with %j: %s', (installed, info, status) => {
  expect(updateStatus(installed, info)).toBe(status);
});

// An unreadable time counts as no check at all. So does one an hour ahead, or a clock set back
// would hold checks off until it caught up.
test.each([null, '', 'yesterday', after(60)])('a check is due after one at %j', checkedAt => {
  expect(isCheckDue(checkedAt, START)).toBe(true);
});

// The two calls at minute 0 share one request, and minute 1439 is answered from storage. Minute
// 1440 is due again and the forced call adds another, which makes three.
it('asks once a day, and whenever it is forced', async () => {
  const {check, asked, heard} = await phoneOffered();
  expect(await Promise.all([check(0), check(0)])).toEqual([build(45), build(45)]);
  expect(await check(DAY - 1)).toEqual(build(45));
  expect(asked()).toBe(1);
  await check(DAY);
  await check(DAY, true);
  expect(asked()).toBe(3);
  expect(heard).toHaveBeenCalledTimes(3);
});

// The rustore check comes at minute 1, far inside the day, yet it must ask, because the answer
// stored for the site says nothing about the store.
it("takes the other channel's answer for none, and asks at once", async () => {
  const {standIn, db, check} = await phoneOffered();
  standIn.publishVersion(build(44), 'rustore');
  await check(0);
  expect(cachedUpdate(db, 'rustore')).toBeNull();
  expect(await check(1, false, 'rustore')).toEqual(build(44));
  expect(cachedUpdate(db)).toBeNull();
});

// The 404 also starts a new day of quiet: the check an hour later sends no third request.
it('takes a 404 for the answer that there is no version', async () => {
  const {standIn, db, check, asked, heard} = await phoneOffered();
  await check(0);
  standIn.publishVersion(null);
  expect(await check(DAY, true)).toBeNull();
  expect(heard).toHaveBeenLastCalledWith(null);
  expect(bannerVisible(db, INSTALLED)).toBeNull();
  await check(DAY + 60);
  expect(asked()).toBe(2);
});

test.each([
  [500, ''],
  [200, build(46, {min_code: 47})],
  [200, build(46, {sha256: 'ABC'})],
])('a reply %i %j leaves the stored answer and ten quiet minutes', async (status, body) => {
  const {standIn, check, asked, heard} = await phoneOffered();
  await check(0);
  // The failure at DAY is the second request. Neither nine minutes later nor a clock set back to
  // -60 ends the quiet time. DAY + 10 sends the third, and the forced check a minute later sends
  // the fourth and rejects instead of falling back on the stored answer.
  standIn.faults.answer('/version', status, body, Infinity);
  expect(await check(DAY)).toEqual(build(45));
  await check(DAY + 9);
  await check(-60);
  expect(asked()).toBe(2);
  await check(DAY + 10);
  await expect(check(DAY + 11, true)).rejects.toThrow();
  expect(asked()).toBe(4);
  expect(heard).toHaveBeenCalledOnce();
});

// Both orders are tried, so the outcome cannot depend on which caller started the request.
test.each([[[false, true]], [[true, false]]])(
  'of callers forced %j who share a failed request, only the forced one fails',
  async forced => {
    const {standIn, check, asked} = await phoneOffered();
    standIn.faults.answer('/version', 503);
    const outcomes = await Promise.allSettled(forced.map(force => check(0, force)));
    expect(outcomes.map(({status}) => status === 'rejected')).toEqual(forced);
    expect(asked()).toBe(1);
  },
);

it('blocks only by an answer of the last 24 hours', async () => {
  const {db, check} = await phoneOffered(build(45, {min_code: 42}));
  await check(0);
  const blocks = (minutes: number) => requiredUpdate(db, INSTALLED, after(minutes)) !== null;
  // The window includes the moment of the answer and excludes its far end: at exactly 1440 minutes
  // the answer no longer blocks, nor does one dated a minute ahead of the clock.
  expect([-1, 0, DAY - 1, DAY].map(blocks)).toEqual([false, true, true, false]);
  // A required update is left to the blocking demand and gets no banner.
  expect(bannerVisible(db, INSTALLED)).toBeNull();
});

it('puts off one build, not the next', async () => {
  const {standIn, db, deps, check} = await phoneOffered();
  await check(0);
  dismissUpdate(db, 45, deps);
  expect(bannerVisible(db, INSTALLED)).toBeNull();
  standIn.publishVersion(build(46));
  await check(DAY);
  expect(bannerVisible(db, INSTALLED)).toEqual(build(46));
});

// The first string is broken JSON, the second parses but lacks fields; neither may throw.
test.each(['{', '{"code":45}'])('the stored answer %s reads as none', async stored => {
  const {db, deps} = await phoneOffered();
  setSetting(db, 'update_info', stored, deps);
  expect(cachedUpdate(db)).toBeNull();
});
