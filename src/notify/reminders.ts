import {appDb, onAppTableChange} from '#/db/app-db';
import {TimerSlot} from '#/domain/waiting/timers';
import {syncBuyReminder} from '#/ledger/buying/buy-reminder';
import {onForeground} from '#/platform/app-state';
import {syncEveningReminder} from './evening-sync';
import {phoneReminders} from './phone-reminders';

/** A sync may write many records at once. */
const SETTLING_MS = 100;

const TABLES = ['buy_items', 'objects', 'outputs', 'purchases', 'llm_jobs', 'content_packs'];

/** To be called when a reminder is switched or permitted, and when the books are replaced; never fails. */
export function updateReminders(): void {
  void syncEveningReminder();
  void syncBuyReminder(appDb, phoneReminders);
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
