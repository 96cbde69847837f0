import type {Href} from 'expo-router';
import {router} from 'expo-router';

/** A sheet is a page here, and the browser's history can't go back and forth in one go. */
export function fromSheet(route: Href): void {
  router.replace(route);
}
