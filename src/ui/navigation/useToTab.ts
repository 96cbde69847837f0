import type {Href} from 'expo-router';
import {router, useNavigation} from 'expo-router';

/**
 * Gives the way to put a tab in the screen's place. Right over the tabs it returns to them, or a
 * second set would pile up with every visit; whatever else lies beneath may be a form, and stays.
 */
export function useToTab(): (tab: Href) => void {
  const navigation = useNavigation();
  return tab => {
    const routes = navigation.getState()?.routes ?? [];
    if (routes.at(-2)?.name === '(tabs)') router.dismissTo(tab);
    else router.replace(tab);
  };
}
