/*
 * Decides whether the user should be reminded this evening of receipts not entered, and keeps the
 * phone's notification in line with that. The hour comes from the insights config, the reason from
 * the ledger.
 */
import {insightsConfig} from '#/content/insights-config';
import type {Database} from '#/db/database';
import {getSetting} from '#/db/settings';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {hadOutputWithoutReceipts} from './missing-receipts';
import type {ReminderNotifications} from './reminder-sync';
import {syncReminder} from './reminder-sync';

/** Identifies the evening's reminder of receipts not entered yet. */
export const EVENING_ID = 'evening-receipts';

export function eveningReminderOn(db: Database): boolean {
  // On unless the setting is exactly '0'.
  return getSetting(db, 'evening_reminder') !== '0';
}

/** When the reminder is due today; null when there is none to give. */
export function eveningTrigger(db: Database, now = new Date()): Date | null {
  if (!eveningReminderOn(db)) return null;
  const hour = insightsConfig(db).evening_hour;
  const at = new Date(now.getFullYear(), now.getMonth(), now.getDate(), hour);
  // The time is compared first, so after the hour the books are not searched at all.
  return now < at && hadOutputWithoutReceipts(db, now) ? at : null;
}

export function syncEveningReminder(
  db: Database,
  notifications: ReminderNotifications,
): Promise<void> {
  // Passed as a function, so that a purchase saved while permission is asked for still counts.
  const due = () => {
    const at = eveningTrigger(db);
    const title = 'Сегодня что-то докупал?';
    const body = hasOtherDevice(db)
      ? 'Не внёс и на другом устройстве? Сфотографируй чек - разберу потом.'
      : 'Сфотографируй чек - разберу потом, в отчёт попадёт.';
    // Without a time there is no reminder, whatever the texts are.
    return at && {at, title, body};
  };
  return syncReminder({identifier: EVENING_ID, name: 'о чеках', due}, notifications);
}
