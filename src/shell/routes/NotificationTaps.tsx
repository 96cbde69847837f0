/*
 * Feeds taps on notifications to one opener, which lives outside the component so that its memory
 * of opened taps outlasts a remount.
 */
import {router} from 'expo-router';
import {useEffect} from 'react';
import type {TappedNotification} from '#/platform/notification-taps';
import {forgetStartingTap, onNotificationTap, startingTap} from '#/platform/notification-taps';
import {createTapOpener} from './notification-taps';

const opener = createTapOpener({
  navigate: target => router.push(target),
  schedule: setTimeout,
  done: forgetStartingTap,
  now: Date.now,
});

function open({identifier, date, data}: TappedNotification): void {
  // The date tells apart two notifications that share an identifier.
  opener.open({key: `${identifier}:${date}`, identifier, data});
}

/** Opens what a tapped notification speaks of, also when the tap started the app. */
export function NotificationTaps() {
  useEffect(() => onNotificationTap(open), []);
  useEffect(() => {
    const tap = startingTap();
    if (!tap) return;
    // Gives the router time to start; if it still isn't ready, the opener tries again.
    const timer = setTimeout(() => open(tap), 400);
    return () => clearTimeout(timer);
  }, []);
  return null;
}
