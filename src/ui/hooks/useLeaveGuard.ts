import {useNavigation} from 'expo-router';
import {usePreventRemove} from 'expo-router/react-navigation';
import {useCallback, useEffect, useRef} from 'react';
import {holdPage} from '#/platform/page-history';

/**
 * Calls `onLeave` when the screen is about to go. A `held` screen stays, whichever way the user takes,
 * until the function given back lets him go on.
 */
export function useLeaveGuard(held: boolean, onLeave: () => void): () => void {
  const navigation = useNavigation();
  const goOn = useRef<(() => void) | null>(null);
  const latest = useRef(onLeave);
  useEffect(() => {
    latest.current = onLeave;
  });
  const stop = useCallback((way: () => void) => {
    goOn.current = way;
    latest.current();
  }, []);

  usePreventRemove(held, ({data}) => stop(() => navigation.dispatch(data.action)));
  useEffect(() => (held ? holdPage(stop) : undefined), [held, stop]);
  useEffect(
    () =>
      navigation.addListener('beforeRemove', event => {
        if (!event.defaultPrevented) latest.current();
      }),
    [navigation],
  );
  return useCallback(() => {
    const way = goOn.current;
    goOn.current = null;
    way?.();
  }, []);
}
