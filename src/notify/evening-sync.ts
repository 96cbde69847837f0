import {appDb} from '#/db/app-db';
import {rescheduleEvening} from './evening-reminder';
import {phoneReminders} from './phone-reminders';

/** To be called whenever the day may have got or lost an output, a purchase or a receipt; never fails. */
export function syncEveningReminder(): Promise<void> {
  return rescheduleEvening(appDb, phoneReminders);
}
