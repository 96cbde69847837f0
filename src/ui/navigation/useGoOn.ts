import type {Href} from 'expo-router';
import {router, useNavigation} from 'expo-router';

/** What waits to be checked, and the forms of new records. */
const UNSAVED = /^confirm\/|\/new$/;

/**
 * Gives the way on from what was told or photographed, once it is booked. What is unsaved beneath it had sent the user
 * there, and comes back instead. Right over the tabs a tab returns to them, or a second set would pile up with every
 * visit.
 */
export function useGoOn(): (next: Href, isTab?: boolean) => void {
  const navigation = useNavigation();
  return (next, isTab = false) => {
    const beneath = navigation.getState()?.routes.at(-2)?.name ?? '';
    if (UNSAVED.test(beneath)) router.back();
    else if (isTab && beneath === '(tabs)') router.dismissTo(next);
    else router.replace(next);
  };
}
