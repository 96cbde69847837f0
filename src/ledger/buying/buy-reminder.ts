import type {Database} from '#/db/database';
import {getSetting} from '#/db/settings';
import {plural, toIsoDate} from '#/domain';
import {SerialChain} from '#/domain/waiting/serial-chain';
import {buyDueBy} from './buy-list';

export const BUY_ID = 'buy-tomorrow';
/** The local hour of the reminder. */
export const BUY_HOUR = 20;

export interface BuyReminder {
  at: Date;
  title: string;
  body: string;
}

/** The phone's own notifications, on the channel of the reminders. */
export interface ReminderNotifications {
  cancel(identifier: string): Promise<void>;
  /** Whether they may be shown; asks the user while that can still be asked. */
  isPermitted(): Promise<boolean>;
  ensureChannel(): Promise<void>;
  schedule(
    reminder: BuyReminder & {identifier: string; data?: Record<string, string>},
  ): Promise<void>;
}

export function buyReminderOn(db: Database): boolean {
  return getSetting(db, 'buy_reminder') !== '0';
}

/** The evening's reminder of what to buy for tomorrow; null when there is none to give. */
export function buyTrigger(db: Database, now = new Date()): BuyReminder | null {
  if (!buyReminderOn(db)) return null;
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const at = new Date(year, month, day, BUY_HOUR);
  if (now >= at) return null;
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

const syncs = new SerialChain();

/**
 * Brings the scheduled reminder in step with the buy list. Calls run one after another, so that the
 * last one decides what stays scheduled, however long an earlier one waits for the user's permission.
 */
export function syncBuyReminder(db: Database, notifications: ReminderNotifications): Promise<void> {
  return syncs
    .run(() => reschedule(db, notifications))
    .catch((error: unknown) => console.warn('напоминание «Купить»:', error));
}

async function reschedule(db: Database, notifications: ReminderNotifications): Promise<void> {
  await notifications.cancel(BUY_ID);
  const reminder = buyTrigger(db);
  if (!reminder || !(await notifications.isPermitted())) return;
  await notifications.ensureChannel();
  await notifications.schedule({...reminder, identifier: BUY_ID, data: {open: 'buy'}});
}
