import type {Href} from 'expo-router';
import {router, useNavigation} from 'expo-router';

const DICTATED_WORK = 'confirm/voice/[id]';

/**
 * Gives the way to put a tab in the screen's place. Right over the tabs it returns to them, or a
 * second set would pile up with every visit. Dictated work that waits beneath is yet to be booked,
 * and comes back instead; whatever else lies there may be a form, and stays.
 */
export function useToTab(): (tab: Href) => void {
  const navigation = useNavigation();
  return tab => {
    const routes = navigation.getState()?.routes ?? [];
    const beneath = routes.at(-2)?.name;
    if (beneath === '(tabs)') router.dismissTo(tab);
    else if (beneath === DICTATED_WORK) router.back();
    else router.replace(tab);
  };
}
