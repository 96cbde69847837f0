import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import type {NotificationPermission} from '#/platform/notifications';

/** The phone's own permission; null where there is none. */
interface PhonePermission {
  readPermission(): Promise<NotificationPermission | null>;
  askPermission(): Promise<NotificationPermission | null>;
}

/** The question that the user is looking at. */
let open: Promise<NotificationPermission | null> | undefined;

/** Asks the user, who has pressed for it, or is asked for the first time. */
export function askToNotify(
  db: Database,
  phone: PhonePermission,
  deps: ServiceDeps,
): Promise<NotificationPermission | null> {
  setSetting(db, 'notifications_asked', '1', deps);
  return (open ??= phone.askPermission().finally(() => (open = undefined)));
}

/**
 * Whether reminders may be shown. The app asks by itself only once: to Android a second refusal is
 * final, and a question that is closed brings the app to the front, where the next would follow.
 */
export async function isPermitted(
  db: Database,
  phone: PhonePermission,
  deps: ServiceDeps,
): Promise<boolean> {
  let permission = await phone.readPermission();
  const maySettle = permission && !permission.granted && permission.canAskAgain;
  if (maySettle && (open || !getSetting(db, 'notifications_asked'))) {
    permission = await askToNotify(db, phone, deps);
  }
  return permission?.granted ?? false;
}
