import type {Href} from 'expo-router';
import {router} from 'expo-router';

/** Closes the sheet and opens `route` on the screen that lay under it. */
export function fromSheet(route: Href): void {
  router.dismiss();
  setTimeout(() => router.push(route), 0);
}
