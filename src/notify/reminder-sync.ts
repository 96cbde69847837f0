import {SerialChain} from '#/domain/waiting/serial-chain';
import type {Reminder} from '#/platform/reminders';

export type DueReminder = Omit<Reminder, 'identifier'>;

/** The phone's own notifications, on the channel of the reminders. */
export interface ReminderNotifications {
  cancel(identifier: string): Promise<void>;
  /** Whether they may be shown; asks the user while that can still be asked. */
  isPermitted(): Promise<boolean>;
  ensureChannel(): Promise<void>;
  schedule(reminder: Reminder): Promise<void>;
}

const syncs = new SerialChain();

/**
 * Brings a scheduled reminder in step with the books; never fails. Calls run one after another, so that
 * the last one decides what stays scheduled, however long an earlier one waits for the user's permission.
 */
export function syncReminder(
  {identifier, name, due}: {identifier: string; name: string; due: () => DueReminder | null},
  notifications: ReminderNotifications,
): Promise<void> {
  return syncs
    .run(async () => {
      await notifications.cancel(identifier);
      const reminder = due();
      if (!reminder || !(await notifications.isPermitted())) return;
      await notifications.ensureChannel();
      await notifications.schedule({identifier, ...reminder});
    })
    .catch((error: unknown) => console.warn(`напоминание ${name}:`, error));
}
