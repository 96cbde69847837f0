import {afterEach, expect, test, vi} from 'vitest';
import {DEFAULT_INSIGHTS} from '#/content/insights-config';
import {stamp} from '#/db/deps';
import {contentPacks} from '#/db/schema/records';
import {setSetting} from '#/db/settings';
import {openBilledBooks} from '../../tests/books/billed-books';
import {EVENING_ID, eveningTrigger, syncEveningReminder} from './evening-reminder';
import type {ReminderNotifications} from './reminder-sync';

/**
 * Months count from zero, so 2 is March.
 */
const today = (hour: number, minute = 0) => new Date(2026, 2, 10, hour, minute);

afterEach(() => void vi.useRealTimers());

function openWorkday() {
  // Without `useFakeTimers` this replaces only the date; a `setTimeout` still runs by itself,
  // which the test of the purchase needs.
  vi.setSystemTime(today(12));
  const books = openBilledBooks(today(9).toISOString());
  books.overdraw('Клей', {output_id: books.work(books.object(), '2026-03-10', 100)});
  const scheduled = new Map<string, Date>();
  const phone: ReminderNotifications = {
    cancel: id => Promise.resolve(void scheduled.delete(id)),
    isPermitted: () => Promise.resolve(true),
    ensureChannel: () => Promise.resolve(),
    schedule: ({identifier, at}) => Promise.resolve(void scheduled.set(identifier, at)),
  };
  const sync = (changed: Partial<ReminderNotifications> = {}) =>
    syncEveningReminder(books.db, {...phone, ...changed});
  return {...books, scheduled, sync};
}

test("it is due on the day of the work, before the content pack's hour", () => {
  const {db, deps} = openWorkday();
  // Hour 24 + 9 runs over into 9:00 on 11 March, a day without work.
  const due = () => [today(18, 59), today(19), today(24 + 9)].map(now => eveningTrigger(db, now));
  expect(due()).toEqual([today(19), null, null]);
  // With the pack's hour at 21, both 18:59 and 19:00 lie before it, so both now give 21:00.
  const payload_json = JSON.stringify({...DEFAULT_INSIGHTS, evening_hour: 21});
  db.insert(contentPacks)
    .values({
      ...stamp(deps),
      kind: 'insights',
      key: 'standard',
      version: 1,
      payload_json,
      fetched_at: deps.now(),
    })
    .run();
  expect(due()).toEqual([today(21), today(21), null]);
});

test('switched off, it is taken away without a question', async () => {
  const {db, deps, scheduled, sync} = openWorkday();
  await sync();
  expect([...scheduled]).toEqual([[EVENING_ID, today(19)]]);
  setSetting(db, 'evening_reminder', '0', deps);
  const isPermitted = vi.fn();
  await sync({isPermitted});
  expect([scheduled.size, isPermitted.mock.calls.length]).toEqual([0, 0]);
});

test('a purchase saved while the permission is being asked for leaves no reminder', async () => {
  const {buy, material, scheduled, sync} = openWorkday();
  let second: Promise<void> | undefined;
  await sync({
    isPermitted() {
      // The purchase and the second call happen inside the first call's question, whose answer
      // comes only with the next timer. The first call must not schedule what it had found due
      // before.
      buy(material(), 1, 100);
      second = sync();
      return new Promise(answer => setTimeout(answer, 0, true));
    },
  });
  await second;
  expect(scheduled.size).toBe(0);
});

test('a refusal and a failure end only their own call', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {scheduled, sync} = openWorkday();
  await sync({isPermitted: () => Promise.resolve(false)});
  expect(scheduled.size).toBe(0);
  await sync({ensureChannel: () => Promise.reject(new Error('busy'))});
  expect([scheduled.size, warn.mock.calls[0]?.[0]]).toEqual([0, 'напоминание о чеках:']);
  // Neither the refusal nor the error may block a later call.
  await sync();
  expect(scheduled.size).toBe(1);
});
