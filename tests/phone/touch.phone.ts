/*
 * Tests touches whose timing matters: double taps, quick repeated taps, a touch that turns into a
 * scroll, a tap right after a change of tab, and the keyboard over a field. Faked timers set the
 * pauses exactly, and tap() presses at one fixed point so that two quick taps look like a double
 * tap to the app.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, fireEvent, screen} from '@testing-library/react-native';
import type {ReactTestInstance} from 'react-test-renderer';
import {DeviceEventEmitter, ScrollView, TextInput} from 'react-native';
import {appDb, seedDeps} from '#/db/app-db';
import {formatMonth} from '#/domain';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {listCashOps} from '#/ledger/money/cash';
import {deleteWithUndo} from '#/ui/undo/pending-delete';
import {fill, goBack, open, press, settle, startApp} from './app';
import {fillBooks} from './filled-books';

beforeAll(() => void fillBooks());

/** Always at the same place. */
async function tap(target: ReactTestInstance, pause: number): Promise<void> {
  // Date.now() follows the faked clock, so the timestamps of two taps differ by the pause between
  // them.
  fireEvent.press(target, {nativeEvent: {pageX: 40, pageY: 500, timestamp: Date.now()}});
  await act(() => jest.advanceTimersByTimeAsync(pause));
}

it('takes a double tap for one, and the next tap again', async () => {
  const app = await startApp();
  await open('/cash');
  const add = screen.getByRole('button', {name: /операци/i});
  await tap(add, 150);
  await tap(add, 1000);
  // One step back must land on /cash. Had both taps opened a form, a second /cash/new would still
  // be there.
  await goBack();
  expect(app.getPathname()).toBe('/cash');

  await tap(add, 1000);
  expect(app.getPathname()).toBe('/cash/new');
});

it('keeps the second half of a double tap from the row that has slid up', async () => {
  for (const name of ['Гвозди', 'Саморезы', 'Дюбели']) {
    addBuyItem(appDb, {name, qty: 1, who: 'self'}, seedDeps);
  }
  await startApp();
  await press('tab', 'Склад');
  await press('tab', /^Купить/);
  // Queried anew at each call, since the first row changes once an item is bought.
  const open = () => screen.getAllByRole('checkbox', {name: 'Куплено'});
  expect(open()).toHaveLength(3);
  await tap(open()[0]!, 150);
  // Comes 150 ms after the first tap and hits the row that has moved into its place; the count
  // stays at 2. The tap after a full second does count.
  await tap(open()[0]!, 1000);
  expect(open()).toHaveLength(2);
  await tap(open()[0]!, 1000);
  expect(open()).toHaveLength(1);
});

it('turns as many months as the user taps, however fast', async () => {
  await startApp();
  await open('/cash');
  const back = screen.getByRole('button', {name: 'Прошлый месяц'});
  // Here quick taps must not be merged: three taps go back three months even at 100 ms apart.
  for (const pause of [100, 100, 1000]) await tap(back, pause);
  const now = new Date();
  // Day 1 avoids an overflow, as the 31st may not exist three months earlier; a negative month
  // index falls into the previous year.
  const shown = formatMonth(new Date(now.getFullYear(), now.getMonth() - 3, 1));
  expect(screen.getByText(`ДДС · ${shown}`)).toBeTruthy();
});

it('carries a deletion out before a button acts, and not when the user but scrolls by it', async () => {
  await startApp();
  await open('/cash/new');
  await fill('Сумма, ₽', '5');
  const before = listCashOps(appDb).length;
  const found: number[] = [];
  // Deletes nothing and only notes how many operations exist when it is called, which reveals its
  // order relative to the save.
  const run = () => found.push(listCashOps(appDb).length);
  act(() => deleteWithUndo('cash-1', 'операция', run, () => undefined, 60_000));
  const save = screen.getByRole('button', {name: 'Сохранить'});
  const touch = {nativeEvent: {pageX: 40, pageY: 500, timestamp: Date.now()}, persist() {}};
  fireEvent(save, 'responderGrant', touch);
  await act(() => jest.advanceTimersByTimeAsync(500));
  // Ending a touch by termination is what happens when a scroll takes it over, so no press follows
  // and the deletion must still wait.
  fireEvent(save, 'responderTerminate', touch);
  expect(found).toEqual([]);

  await tap(save, 1000);
  // The deletion ran once and saw the old count, so it came before the save added its operation.
  expect(found).toEqual([before]);
  expect(listCashOps(appDb)).toHaveLength(before + 1);
});

it('answers the first touch on a tab that was just changed to', async () => {
  const app = await startApp();
  fireEvent.press(screen.getByRole('tab', {name: 'Объекты'}));
  await act(() => jest.advanceTimersByTimeAsync(50));
  // Only 50 ms after the tab press: a guard against double taps must not swallow a touch on
  // another button.
  await tap(screen.getByRole('button', {name: 'Новый объект'}), 1000);
  expect(app.getPathname()).toBe('/object/new');
});

it('scrolls only the screen of the focused field out from under the keyboard', async () => {
  await startApp();
  await open('/cash');
  await open('/object/new');
  // The search covers the mounted screens; the last field belongs to the form opened on top.
  const fields = screen.UNSAFE_getAllByType(TextInput);
  const field = fields.at(-1)!.instance as TextInput;
  // Puts the field at y = 5000, far below the top edge of the keyboard.
  field.measureInWindow = told => told(0, 5000, 300, 48);
  jest.spyOn(TextInput.State, 'currentlyFocusedInput').mockReturnValue(field);
  const scrollTo = jest.spyOn(ScrollView.prototype, 'scrollTo').mockClear();

  act(() => DeviceEventEmitter.emit('keyboardDidShow', {endCoordinates: {height: 300}}));
  await settle();
  // A second call would mean that the cash screen underneath had scrolled as well.
  expect(scrollTo).toHaveBeenCalledTimes(1);
});
