import {afterEach, beforeEach, expect, it, test, vi} from 'vitest';
import {setSetting} from '#/db/settings';
import {addBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {openBooks} from '../../tests/books/books';
import {BUY_ID, buyReminderOn, buyTrigger, syncBuyReminder} from './buy-reminder';
import type {ReminderNotifications} from './reminder-sync';

// Local times: the tests run in Moscow.
const BEFORE = new Date('2026-03-10T19:59:59');

beforeEach(() => vi.useFakeTimers({now: BEFORE}));
afterEach(() => vi.useRealTimers());

function openList() {
  const {db, deps, object} = openBooks();
  const site = object();
  const add = (due_date: string | null = null, who: 'self' | 'customer' = 'self') =>
    addBuyItem(db, {name: 'Кабель', who, object_id: site, due_date}, deps);
  return {db, deps, add};
}

// The counts are chosen for the Russian plural: 11 takes «позиций», though it ends in 1, while 21
// takes «позицию» again.
test.each([
  [1, 3, 'купить 1 позицию, заказчик привозит 3 позиции'],
  [11, 0, 'купить 11 позиций'],
  [0, 21, 'заказчик привозит 21 позицию'],
])('with %i to buy and %i to come it says «%s»', (self, customer, phrase) => {
  const {db, add} = openList();
  for (let i = 0; i < self; i++) add('2026-03-11');
  for (let i = 0; i < customer; i++) add(null, 'customer');
  // Due a day after tomorrow, so it must not be counted; the undated ones of the customer above
  // are.
  add('2026-03-12');
  expect(buyTrigger(db, BEFORE)).toEqual({
    at: new Date('2026-03-10T20:00:00'),
    title: 'На завтра: список «Купить»',
    body: `${phrase}. Открой «Склад → Купить».`,
  });
  // At 20:00 sharp it is already too late, since the trigger has to lie ahead.
  expect(buyTrigger(db, new Date('2026-03-10T20:00:00'))).toBeNull();
});

it('is not given when it is switched off', () => {
  const {db, deps, add} = openList();
  add();
  expect([buyReminderOn(db), buyTrigger(db) !== null]).toEqual([true, true]);
  setSetting(db, 'buy_reminder', '0', deps);
  expect([buyReminderOn(db), buyTrigger(db)]).toEqual([false, null]);
});

/** A phone that shows what is scheduled, and asks for permission when told to. */
function phone(permitted: () => Promise<boolean> = () => Promise.resolve(true)) {
  const scheduled = new Map<string, string>();
  const notifications: ReminderNotifications = {
    // `void` turns the map's result into undefined, as the promise of the interface wants.
    cancel: id => Promise.resolve(void scheduled.delete(id)),
    isPermitted: permitted,
    ensureChannel: () => Promise.resolve(),
    schedule: ({identifier, body}) => Promise.resolve(void scheduled.set(identifier, body)),
  };
  return {scheduled, notifications};
}

it('follows the list, also while an earlier call still waits for the user', async () => {
  const {db, deps, add} = openList();
  // A placeholder for the compiler; the promise below puts its own `resolve` here at once.
  let allow = (_: boolean) => {};
  const answer = new Promise<boolean>(resolve => (allow = resolve));
  const question = vi.fn(() => answer);
  const {scheduled, notifications} = phone(question);
  const item = add();
  const first = syncBuyReminder(db, notifications);
  // The item may be ticked off only when the first call is already at the question, so that what
  // it found due before is out of date when the answer comes.
  await vi.waitFor(() => expect(question).toHaveBeenCalled());
  setBuyDone(db, item, true, deps);
  const second = syncBuyReminder(db, notifications);
  allow(true);
  await Promise.all([first, second]);
  expect(scheduled).toEqual(new Map());
});

it('is scheduled under its one name, not without permission, and never fails', async () => {
  const {db, add} = openList();
  add();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const refused = phone(() => Promise.resolve(false));
  await syncBuyReminder(db, refused.notifications);
  // An error from the phone ends in a warning, and the promise still resolves.
  const broken = phone(() => Promise.reject(new Error('нет службы')));
  await syncBuyReminder(db, broken.notifications);
  expect(warn).toHaveBeenCalledWith('напоминание «Купить»:', new Error('нет службы'));
  const {scheduled, notifications} = phone();
  await syncBuyReminder(db, notifications);
  // The second call must replace the first notification, not add one.
  await syncBuyReminder(db, notifications);
  expect([refused.scheduled.size, broken.scheduled.size]).toEqual([0, 0]);
  expect([...scheduled.keys()]).toEqual([BUY_ID]);
});
