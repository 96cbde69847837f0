/*
 * Joins the platform's reminders with a permission check bound to the app's database, the
 * notifications module and `seedDeps`.
 */
import {appDb, seedDeps} from '#/db/app-db';
import type {ReminderNotifications} from '#/ledger/buying/buy-reminder';
import * as notifications from '#/platform/notifications';
import {reminders} from '#/platform/reminders';
import {isPermitted} from './permission';

export const phoneReminders: ReminderNotifications = {
  ...reminders,
  isPermitted: () => isPermitted(appDb, notifications, seedDeps),
};
