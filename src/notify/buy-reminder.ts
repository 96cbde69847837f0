import {appDb} from '#/db/app-db';
import {syncBuyReminder} from '#/ledger/buying/buy-reminder';
import {reminders} from '#/platform/reminders';

/** To be called whenever the buy list may have changed; never fails. */
export function updateBuyReminder(): void {
  void syncBuyReminder(appDb, reminders);
}
