import type {Href} from 'expo-router';
import {router, useNavigation} from 'expo-router';

/**
 * Gives the way to put a tab in the screen's place. Right over the tabs it returns to them, or a
 * second set would pile up with every visit. The route `unfinished` comes back instead where it waits
 * beneath; whatever else lies there may be a form, and stays.
 */
export function useToTab(unfinished: string): (tab: Href) => void {
  const navigation = useNavigation();
  return tab => {
    const routes = navigation.getState()?.routes ?? [];
    const beneath = routes.at(-2)?.name;
    if (beneath === '(tabs)') router.dismissTo(tab);
    else if (beneath === unfinished) router.back();
    else router.replace(tab);
  };
}
