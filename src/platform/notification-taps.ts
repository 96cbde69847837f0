import type {NotificationResponse} from 'expo-notifications';
import {
  addNotificationResponseReceivedListener,
  clearLastNotificationResponse,
  DEFAULT_ACTION_IDENTIFIER,
  getLastNotificationResponse,
} from 'expo-notifications';

export interface TappedNotification {
  identifier: string;
  /** When it was delivered. */
  date: number;
  data: unknown;
}

function tapped({actionIdentifier, notification}: NotificationResponse): TappedNotification | null {
  if (actionIdentifier !== DEFAULT_ACTION_IDENTIFIER) return null;
  const {identifier, content} = notification.request;
  return {identifier, date: notification.date, data: content.data};
}

/** Tells of each plain tap on a notification while the app runs. */
export function onNotificationTap(listener: (tap: TappedNotification) => void): () => void {
  const subscription = addNotificationResponseReceivedListener(response => {
    const tap = tapped(response);
    if (tap) listener(tap);
  });
  return () => subscription.remove();
}

/** The tap that started the app, until it is forgotten. */
export function startingTap(): TappedNotification | null {
  const response = getLastNotificationResponse();
  return response && tapped(response);
}

export function forgetStartingTap(): void {
  clearLastNotificationResponse();
}
