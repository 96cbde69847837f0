/*
 * Checks how open screens read and refresh: no query is repeated while a screen opens, dates
 * follow the clock past midnight, and the margin stays hidden during a first load. The day tests
 * move the faked system time and then let the app notice, either by a minute of timers or by a
 * return to the foreground.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, screen} from '@testing-library/react-native';
import {AppState} from 'react-native';
import {appDb} from '#/db/app-db';
import {formatDate, formatMonth, toIsoDate} from '#/domain';
import {noteFirstPull} from '#/sync/pass/pull/first-pull';
import {open, press, settle, startApp} from './app';
import {fillBooks} from './filled-books';
import {nativeSqlite} from './native-sqlite';

beforeAll(() => void fillBooks());

it.each(['/audit', '/cash', '/jobs', '/trash'])('%s reads its books once', async address => {
  await startApp();
  // Spied on only after the start, so that the queries of the start itself are not counted.
  const run = jest.spyOn(nativeSqlite.NativeDatabase.prototype, 'run');
  await open(address);
  // The values are part of the key: the same SQL with other arguments is another query. The list
  // is built before mockRestore, which also forgets the recorded calls.
  const asked = run.mock.calls
    .map(([sql, values]) => `${sql} ${JSON.stringify(values)}`)
    .filter(query => !query.includes('total_changes'));
  run.mockRestore();
  expect(asked.length).toBeGreaterThan(0);
  // Keeps second and later occurrences: a, b, a leaves one a.
  expect(asked.filter((query, index) => asked.indexOf(query) !== index)).toEqual([]);
});

it.each([
  ['left open overnight', () => jest.advanceTimersByTimeAsync(60_000)],
  ['brought back on another day', () => Promise.resolve(returnToForeground())],
])('follows the day when %s', async (_, pass) => {
  await startApp();
  const today = new Date();
  // One minute past midnight; in December the month index 12 rolls over to January.
  const dayOfNextMonth = (day: number) =>
    new Date(today.getFullYear(), today.getMonth() + 1, day, 0, 1);
  expect(screen.getAllByText(`Маржа · ${formatMonth(today)}`)).toHaveLength(1);

  // This moves the clock without firing timers, so the screen learns of the new day only through
  // pass.
  jest.setSystemTime(dayOfNextMonth(1));
  await act(pass);
  await settle();
  expect(screen.getAllByText(`Маржа · ${formatMonth(dayOfNextMonth(1))}`)).toHaveLength(1);

  await press('tab', 'Работы');
  // On the 1st, day 2 is still in the future and cannot be chosen.
  expect(screen.getByRole('button', {name: '2'})).toBeDisabled();
  jest.setSystemTime(dayOfNextMonth(2));
  await act(pass);
  await settle();
  expect(screen.getByRole('button', {name: '2'})).toBeEnabled();

  // What is typed at that hour was done on the day that has just ended.
  await open('/cash/new');
  const typedOn = formatDate(toIsoDate(dayOfNextMonth(1)));
  expect(screen.getByLabelText('Дата').props.value).toBe(typedOn);
});

it('tells no money while the books of an account are loading', async () => {
  await startApp();
  const margin = () => screen.queryAllByText(/^Маржа/).length;
  expect(margin()).toBeGreaterThan(0);
  // At 0.9 the first load is unfinished; null marks it as over.
  for (const [part, isTold] of [
    [0.9, false],
    [null, true],
  ] as const) {
    act(() => noteFirstPull(appDb, part));
    await settle();
    expect(margin() > 0).toBe(isTold);
  }
});

function returnToForeground(): void {
  // Calls the listeners recorded at registration, as no real system event arrives here.
  for (const [event, listener] of jest.mocked(AppState).addEventListener.mock.calls) {
    if (event === 'change') listener('active');
  }
}
