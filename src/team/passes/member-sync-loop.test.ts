/*
 * Drives a MemberSyncLoop with mocked callbacks on a fake clock and checks when it calls sync and
 * what delay it hands to schedule. Each test builds its own loop through memberLoop, changes what
 * the mocks answer, and moves time with seconds. The mocks never start a scheduled run themselves,
 * so a retry happens here only when a test calls run or runOnline.
 */
import {expect, test, vi} from 'vitest';
import {DomainError} from '#/db/domain-error';
import {seconds, stopTime, taking} from '../../../tests/fake-time';
import {MemberSyncLoop} from './member-sync-loop';

stopTime();

function memberLoop() {
  const host = {
    allowed: vi.fn(() => true),
    outgoing: vi.fn(() => false),
    sync: vi.fn(() => Promise.resolve()),
    schedule: vi.fn<(delay: number) => void>(),
    nowMs: () => Date.now(),
  };
  return {...host, loop: new MemberSyncLoop(host)};
}

const refusal = (status: number) => Object.assign(new Error('отказ'), {status});

// The first run counts as one call, so two calls mean that the further run started. With the usual
// gap of 300 s, 120 s is too soon unless something is outgoing or the run is forced; the last row
// shows that a missing permission outweighs both.
test.each([
  {after: 120, outgoing: false, forced: false, allowed: true, runs: false},
  {after: 120, outgoing: true, forced: false, allowed: true, runs: true},
  {after: 120, outgoing: false, forced: true, allowed: true, runs: true},
  {after: 300, outgoing: false, forced: false, allowed: true, runs: true},
  {after: 300, outgoing: true, forced: true, allowed: false, runs: false},
])('a further run: %o', async given => {
  const {loop, sync, outgoing, allowed} = memberLoop();
  await loop.run();
  await seconds(given.after);
  outgoing.mockReturnValue(given.outgoing);
  allowed.mockReturnValue(given.allowed);
  await loop.run(given.forced);
  expect(sync).toHaveBeenCalledTimes(given.runs ? 2 : 1);
});

test('failures double the wait, in which only forced runs start, and a success ends it', async () => {
  const {loop, sync, outgoing, schedule} = memberLoop();
  outgoing.mockReturnValue(true);
  sync.mockRejectedValue(refusal(503));
  for (let tries = 0; tries < 4; tries++) await loop.run(true);
  expect(schedule.mock.calls.flat()).toEqual([30_000, 60_000, 120_000, 240_000]);
  // The fourth failure set the wait to 240 s, so at 239 s an unforced run is still refused, even
  // though outgoing gives true.
  await seconds(239);
  await loop.run();
  expect([sync.mock.calls.length, loop.debounceDelay(1500)]).toEqual([4, null]);

  sync.mockResolvedValueOnce();
  await loop.run(true);
  expect(loop.debounceDelay(1500)).toBe(1500);
  // Nothing is forced here: the success has cleared the wait and outgoing makes the run due. It
  // fails again, and the delay is back at 30 s rather than 480 s because the count restarted.
  await loop.run();
  expect(schedule).toHaveBeenLastCalledWith(30_000);
});

test('a network that is back ends the wait, also that of a run which is still to fail', async () => {
  const {loop, sync, schedule} = memberLoop();
  sync.mockRejectedValue(new Error('нет сети'));
  for (let tries = 0; tries < 6; tries++) await loop.run(true);
  // This seventh sync is still running when runOnline clears the count and joins it. Its failure 5
  // s later is therefore counted as the first and asks for 30 s.
  sync.mockReturnValueOnce(taking(5).then(() => Promise.reject(new Error('нет сети'))));
  void loop.run(true);
  void loop.runOnline();
  await seconds(5);
  expect(schedule).toHaveBeenLastCalledWith(30_000);

  await loop.runOnline();
  expect(sync).toHaveBeenCalledTimes(8);
  sync.mockRejectedValue(refusal(401));
  await loop.run(true);
  // After a 401 the loop is stopped, so runOnline doesn't force a run and the count of syncs stays
  // at 9.
  await loop.runOnline();
  expect([sync.mock.calls.length, loop.isStopped]).toEqual([9, true]);
});

test('a sync that hangs counts as failed at the deadline', async () => {
  const {loop, sync, schedule} = memberLoop();
  sync.mockReturnValue(taking(1000));
  void loop.run();
  await seconds(180);
  expect(schedule).toHaveBeenCalledExactlyOnceWith(30_000);
});

test.each([
  [refusal(401), (loop: MemberSyncLoop) => loop.run(true)],
  [new DomainError('нельзя'), (loop: MemberSyncLoop) => Promise.resolve(loop.reset())],
])('%s stops the loop until it is started anew', async (error, restart) => {
  const {loop, sync, schedule} = memberLoop();
  sync.mockRejectedValueOnce(error);
  await loop.run();
  // A gap of 0 would make any run due, so only the stop can hold this one back.
  await loop.run(false, 0);
  expect([loop.isStopped, sync.mock.calls.length, schedule.mock.calls]).toEqual([true, 1, []]);
  await restart(loop);
  expect(loop.isStopped).toBe(false);
});

test('what is saved during a sync gets the next one at once', async () => {
  const {loop, sync, outgoing, schedule} = memberLoop();
  sync.mockReturnValue(taking(5));
  const running = loop.run();
  outgoing.mockReturnValue(true);
  // The same promise must come back, which is why run hands out the one in flight. The call also
  // notes the outgoing data, hence the delay of 0 at the end.
  expect(loop.run()).toBe(running);
  await seconds(5);
  expect(schedule).toHaveBeenCalledExactlyOnceWith(0);
});

test('a refusal for the account that has gone does not stop the new one', async () => {
  const {loop, sync, schedule} = memberLoop();
  sync.mockReturnValue(taking(5).then(() => Promise.reject(refusal(401))));
  void loop.run();
  // The reset changes the number that the running pass remembered at its start, so its 401 is
  // ignored and a run for the new account is scheduled at once.
  loop.reset();
  await seconds(5);
  expect([loop.isStopped, schedule.mock.calls]).toEqual([false, [[0]]]);
});
