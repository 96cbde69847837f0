import type {Href} from 'expo-router';
import {router} from 'expo-router';

/** Goes back, or to `route` when the screen was opened by a link and has nothing behind it. */
export function leave(route: Href): void {
  if (router.canGoBack()) router.back();
  else router.replace(route);
}
