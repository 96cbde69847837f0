import {useNavigation} from 'expo-router';
import {usePreventRemove} from 'expo-router/react-navigation';
import {useCallback, useEffect, useRef} from 'react';
import {holdPage} from '#/platform/page-history';
import {holdScreen} from './held-screens';
import {useClosing} from './useClosing';
import {useLatest} from './useLatest';

/** The steps that a user has been asked about: several forms may hold one screen. */
const asked = new WeakSet<object>();

/**
 * Calls `onLeave` when the screen is about to go. A `held` screen stays, whichever way the user takes,
 * until the function given back lets him go on, or it closes by itself.
 */
export function useLeaveGuard(held: boolean, onLeave: () => void): () => void {
  const navigation = useNavigation();
  const closing = useClosing();
  const goOn = useRef<(() => void) | null>(null);
  const latest = useLatest(onLeave);
  const stop = useCallback(
    (way: () => void) => {
      if (closing.isBegun()) return way();
      goOn.current = way;
      latest.current();
    },
    [closing, latest],
  );

  usePreventRemove(held, ({data: {action}}) => {
    if (asked.has(action)) return;
    asked.add(action);
    stop(() => navigation.dispatch(action));
  });
  useEffect(() => {
    if (!held) return;
    // What a form on this screen has saved before is no leave for the next one.
    closing.end();
    const letPageGo = holdPage(way =>
      stop(() => {
        // The router hears of the browser's step only after it, and would ask once more.
        closing.begin();
        way();
      }),
    );
    const letScreenGo = holdScreen(stop);
    return () => {
      letPageGo();
      letScreenGo();
    };
  }, [held, stop, closing]);
  useEffect(
    () =>
      navigation.addListener('beforeRemove', event => {
        if (!event.defaultPrevented) latest.current();
      }),
    [navigation, latest],
  );
  return useCallback(() => {
    const way = goOn.current;
    goOn.current = null;
    way?.();
  }, []);
}
