/*
 * Checks how requests share a run, by counting calls of mocked passes, failures and landings.
 * `flightOf` builds a fresh `SingleFlight` around the given pass, so no state goes from one case
 * to the next. Each test then awaits the promise of `run`, which resolves even when the pass
 * throws.
 */
import {expect, test, vi} from 'vitest';
import {SingleFlight} from './single-flight';

function flightOf(pass: () => Promise<boolean | void>) {
  const flight = {pass: vi.fn(pass), failed: vi.fn(), landed: vi.fn()};
  return {...flight, run: new SingleFlight(flight).run};
}

test.each([
  ['fold into one further pass, for which all wait', undefined, 2],
  ['are dropped when the pass ends the run', false, 1],
])('requests during a pass %s', async (_, outcome, passes) => {
  const {run, pass, landed} = flightOf(() => Promise.resolve(outcome));
  await Promise.race([run(), run(), run()]);
  expect(pass).toHaveBeenCalledTimes(passes);
  expect(landed).toHaveBeenCalledOnce();
  // After an outcome of false `again` is still true from the folded requests; the new run clears
  // it before its pass, so one call adds one pass.
  await run();
  expect(pass).toHaveBeenCalledTimes(passes + 1);
});

test('a request from the first step of a pass waits for its turn', async () => {
  const steps: string[] = [];
  const {run} = flightOf(async () => {
    steps.push('begin');
    // True in the first pass alone, or each pass would ask for another without end.
    if (steps.length === 1) void run();
    await Promise.resolve();
    steps.push('end');
  });
  await run();
  expect(steps).toEqual(['begin', 'end', 'begin', 'end']);
});

test('errors of the pass and of what follows it reach nobody who waits', async () => {
  const {run, failed, landed} = flightOf(() => Promise.reject(new Error('pass')));
  landed.mockImplementation(() => {
    throw new Error('landing');
  });
  await run();
  expect(failed.mock.calls).toEqual([[new Error('pass')], [new Error('landing')]]);
});
