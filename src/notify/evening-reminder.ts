import {insightsConfig} from '#/content/insights-config';
import type {Database} from '#/db/database';
import {getSetting} from '#/db/settings';
import {SerialChain} from '#/domain/waiting/serial-chain';
import type {ReminderNotifications} from '#/ledger/buying/buy-reminder';
import {hadOutputWithoutReceipts} from './insights';

/** Identifies the evening's reminder of receipts not entered yet. */
export const EVENING_ID = 'evening-receipts';

export function eveningReminderOn(db: Database): boolean {
  return getSetting(db, 'evening_reminder') !== '0';
}

/** When the reminder is due today; null when there is none to give. */
export function eveningTrigger(db: Database, now = new Date()): Date | null {
  if (!eveningReminderOn(db)) return null;
  const hour = insightsConfig(db).evening_hour;
  const at = new Date(now.getFullYear(), now.getMonth(), now.getDate(), hour);
  return now < at && hadOutputWithoutReceipts(db, now) ? at : null;
}

const syncs = new SerialChain();

/** Calls run one after another: one that waits for the permission must not undo a later one. */
export function rescheduleEvening(
  db: Database,
  notifications: ReminderNotifications,
): Promise<void> {
  return syncs
    .run(async () => {
      await notifications.cancel(EVENING_ID);
      const at = eveningTrigger(db);
      if (!at || !(await notifications.isPermitted())) return;
      await notifications.ensureChannel();
      await notifications.schedule({
        identifier: EVENING_ID,
        at,
        title: 'Сегодня что-то докупал?',
        body: 'Сфотографируй чек - разберу потом, в отчёт попадёт.',
      });
    })
    .catch((error: unknown) => console.warn('напоминание о чеках:', error));
}
