/*
 * Calls `rescheduleEvening` with the app's database and `phoneReminders`, sparing callers both
 * arguments.
 */
import {appDb} from '#/db/app-db';
import {rescheduleEvening} from './evening-reminder';
import {phoneReminders} from './phone-reminders';

/** Never fails. */
export function syncEveningReminder(): Promise<void> {
  return rescheduleEvening(appDb, phoneReminders);
}
