/*
 * Checks how OwnerPassRunner folds requests that arrive while a pass holds the gate. The callbacks
 * write words to a log in the order in which they are called, and the tests compare that log after
 * moving the fake clock. A real SinglePass serves as the gate, so giving up a slow pass and
 * queueing exclusive operations are exercised too.
 */
import {expect, test, vi} from 'vitest';
import {SinglePass} from '#/domain/waiting/single-pass';
import {seconds, stopTime, taking} from '../../../tests/fake-time';
import type {OwnerPassCallbacks} from './owner-pass-runner';
import {OwnerPassRunner} from './owner-pass-runner';

stopTime();

/** Each step of the head and each tail takes ten seconds. */
function ownerPasses(otherwise: Partial<OwnerPassCallbacks> = {}) {
  const log: string[] = [];
  const gate = new SinglePass(() => Date.now());
  const runner = new OwnerPassRunner(gate, {
    active: () => true,
    // push returns the new length, which is above 0, so this logs the kind of pass and answers
    // true.
    needed: outgoingOnly => log.push(outgoingOnly ? 'outgoing' : 'full') > 0,
    async head(clearConflict, more) {
      if (clearConflict) log.push('clear');
      do {
        log.push('step');
        // more is asked after the step, so requests made during these ten seconds lead to one
        // further step, however many they were.
        await taking(10);
      } while (more());
      return true;
    },
    tail() {
      log.push('tail');
      return taking(10);
    },
    followUp: () => log.push('later'),
    ...otherwise,
  });
  return {log, gate, runner};
}

type Request = (runner: OwnerPassRunner) => Promise<void>;

// The first pass has its head from 0 to 10 s and its tail from 10 to 20 s, so 5 falls in the head
// and 15 in the tail. A retry that joins adds a step but no second 'clear'. A refresh in the tail
// needs a whole new pass, since the running tail began before it.
test.each<[string, number, Request, string]>([
  ['runs in the head', 5, runner => runner.run(), 'step tail'],
  ['runs in the tail', 15, runner => runner.run(), 'tail later'],
  ['retries in the head', 5, runner => runner.run(false, true), 'step tail'],
  ['ticks', 5, runner => runner.live(0), 'tail'],
  ['refreshes in the head', 5, runner => runner.refresh(), 'tail'],
  ['refreshes in the tail', 15, runner => runner.refresh(), 'tail full step tail'],
])('three %s are folded', async (_, at, request, rest) => {
  const {log, runner} = ownerPasses();
  void runner.run(true, true);
  await seconds(at);
  const requests = Promise.all([1, 2, 3].map(() => request(runner)));
  // Time has to move before the requests are awaited, as they settle only when the passes end.
  await seconds(60);
  await requests;
  expect(log.join(' ')).toBe(`outgoing clear step ${rest}`);
  expect(runner.currentStage).toBe('idle');
});

test.each<[string, Partial<OwnerPassCallbacks>, string[]]>([
  ['nothing is needed', {needed: () => false}, []],
  ['the need can’t be told', {needed: () => JSON.parse('') as boolean}, []],
  ['the head finds a conflict', {head: () => Promise.resolve(false)}, ['full']],
  ['the account has gone', {active: () => false}, []],
])('no tail runs when %s', async (_, otherwise, expected) => {
  const {log, runner} = ownerPasses(otherwise);
  await runner.run();
  expect(log).toEqual(expected);
});

test('a request outlives a pass that is given up, whose late end disturbs nothing', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const heads = [200, 100];
  const {log, runner} = ownerPasses({head: () => taking(heads.shift()!).then(() => true)});
  void runner.run(true);
  await seconds(1);
  void runner.run();
  await seconds(190);
  // The first pass was given up by now and the full one is under way, so this request belongs to
  // the second pass and becomes its 'later'. The first head ends at 200 s and must neither start a
  // tail nor take that request.
  void runner.run(true);
  await seconds(20);
  expect([runner.currentStage, log]).toEqual(['head', ['outgoing', 'full']]);
  await seconds(100);
  expect(log).toEqual(['outgoing', 'full', 'tail', 'later']);
  warn.mockRestore();
});

test('a request outlives exclusive operations that follow one another', async () => {
  const {log, gate, runner} = ownerPasses();
  void gate.exclusive(() => taking(5));
  void gate.exclusive(() => taking(5));
  void runner.run();
  // The two operations hold the gate until 10 s, so at 9 s the request has waited through one
  // release and is still waiting.
  await seconds(9);
  expect(log).toEqual([]);
  await seconds(30);
  expect(log).toEqual(['full', 'step', 'tail']);
});
