import type {Href} from 'expo-router';
import {router} from 'expo-router';

/** Leaves what led here behind: Back goes to the tabs. */
export function openOverTabs(route: Href): void {
  router.dismissTo('/');
  // Only after that step: a browser's history would take both for one, with the left screen behind it.
  setTimeout(() => router.push(route), 0);
}
