/*
 * Works out the evening's reminder from the buy list and keeps the phone's scheduled notification
 * in step with it. `buyTrigger` only reads the books; `syncBuyReminder` hands its result to
 * `syncReminder` under a fixed identifier.
 */
import type {Database} from '#/db/database';
import {getSetting} from '#/db/settings';
import {plural, toIsoDate} from '#/domain';
import {buyDueBy} from '#/ledger/buying/buy-list';
import type {DueReminder, ReminderNotifications} from './reminder-sync';
import {syncReminder} from './reminder-sync';

export const BUY_ID = 'buy-tomorrow';
/** The local hour of the reminder. */
export const BUY_HOUR = 20;

export function buyReminderOn(db: Database): boolean {
  // Only '0' switches it off, so it is on until the user says otherwise.
  return getSetting(db, 'buy_reminder') !== '0';
}

/** The evening's reminder of what to buy for tomorrow; null when there is none to give. */
export function buyTrigger(db: Database, now = new Date()): DueReminder | null {
  if (!buyReminderOn(db)) return null;
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const at = new Date(year, month, day, BUY_HOUR);
  if (now >= at) return null;
  // Date carries `day + 1` over the end of a month: 31 March gives 1 April.
  const {self, customer} = buyDueBy(db, toIsoDate(new Date(year, month, day + 1)));
  const items = (count: number) => `${count} ${plural(count, 'позицию', 'позиции', 'позиций')}`;
  const phrases = [
    self > 0 && `купить ${items(self)}`,
    customer > 0 && `заказчик привозит ${items(customer)}`,
  ].filter(Boolean);
  if (phrases.length === 0) return null;
  return {
    at,
    title: 'На завтра: список «Купить»',
    body: `${phrases.join(', ')}. Открой «Склад → Купить».`,
  };
}

export function syncBuyReminder(db: Database, notifications: ReminderNotifications): Promise<void> {
  // A function and not a value, so that the list can be read again after waiting for the user's
  // permission.
  const due = () => {
    const reminder = buyTrigger(db);
    return reminder && {...reminder, data: {open: 'buy'}};
  };
  return syncReminder({identifier: BUY_ID, name: '«Купить»', due}, notifications);
}
