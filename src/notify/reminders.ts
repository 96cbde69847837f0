import {appDb, onAppTableChange, seedDeps} from '#/db/app-db';
import {TimerSlot} from '#/domain/waiting/timers';
import {onForeground} from '#/platform/app-state';
import * as notifications from '#/platform/notifications';
import {reminders} from '#/platform/reminders';
import {syncBuyReminder} from './buy-reminder';
import {syncEveningReminder} from './evening-reminder';
import {isPermitted} from './permission';
import type {ReminderNotifications} from './reminder-sync';

const phone: ReminderNotifications = {
  ...reminders,
  isPermitted: () => isPermitted(appDb, notifications, seedDeps),
};

/** A sync may write many records at once. */
const SETTLING_MS = 100;

const TABLES = ['buy_items', 'objects', 'outputs', 'purchases', 'llm_jobs', 'content_packs'];

/** To be called when a reminder is switched or permitted, and when the books are replaced; never fails. */
export function updateReminders(): void {
  void syncEveningReminder(appDb, phone);
  void syncBuyReminder(appDb, phone);
}

/**
 * Keeps the reminders in step with the books, whoever writes to them, and with the days: what was
 * noted on Monday for Thursday is due for a reminder on Wednesday. Gives the way to stop.
 */
export function followReminders(): () => void {
  const soon = new TimerSlot();
  const update = () => soon.set(updateReminders, SETTLING_MS);
  update();
  const stops = [onAppTableChange(TABLES, update), onForeground(update), () => soon.clear()];
  return () => stops.forEach(stop => stop());
}
