import {Listeners} from '#/domain/waiting/listeners';
import type {TappedNotification} from './notification-taps';

const taps = new Listeners<[tap: TappedNotification]>();

export const onNotificationTap = taps.add;

export function startingTap(): null {
  return null;
}

export function forgetStartingTap(): void {}

/** A browser shows no notifications: only the walks through the app tap on one. */
export const tapNotification = taps.tell;
