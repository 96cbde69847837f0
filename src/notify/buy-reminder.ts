import {appDb, onAppTableChange} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {TimerSlot} from '#/domain/waiting/timers';
import {syncBuyReminder} from '#/ledger/buying/buy-reminder';
import {onForeground} from '#/platform/app-state';
import {phoneReminders} from './phone-reminders';

/** A sync may write many items at once. */
const SETTLING_MS = 100;

/** To be called when the reminder is switched or permitted, and when the books are replaced; never fails. */
export function updateBuyReminder(): void {
  void syncBuyReminder(appDb, phoneReminders);
}

/**
 * Keeps the reminder in step with the buy list, whoever writes to it, and with the days: what was
 * noted on Monday for Thursday is due for a reminder on Wednesday. Gives the way to stop.
 */
export function followBuyList(): () => void {
  const soon = new TimerSlot();
  let day = '';
  const update = () => {
    day = toIsoDate(new Date());
    soon.set(updateBuyReminder, SETTLING_MS);
  };
  const newDay = () => {
    if (toIsoDate(new Date()) !== day) update();
  };
  update();
  const stops = [
    onAppTableChange(['buy_items', 'objects'], update),
    onForeground(newDay),
    () => soon.clear(),
  ];
  return () => stops.forEach(stop => stop());
}
