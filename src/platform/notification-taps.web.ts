import type {TappedNotification} from './notification-taps';

const listeners = new Set<(tap: TappedNotification) => void>();

export function onNotificationTap(listener: (tap: TappedNotification) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function startingTap(): null {
  return null;
}

export function forgetStartingTap(): void {}

/** A browser shows no notifications: only the walks through the app tap on one. */
export function tapNotification(tap: TappedNotification): void {
  for (const listener of listeners) listener(tap);
}
