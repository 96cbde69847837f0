import {appDb} from '#/db/app-db';
import {reminders} from '#/platform/reminders';
import {rescheduleEvening} from './evening-reminder';

/** To be called whenever the day may have got or lost an output, a purchase or a receipt; never fails. */
export function syncEveningReminder(): Promise<void> {
  return rescheduleEvening(appDb, reminders);
}
