/*
 * Draws nothing; it waits until the user has stayed four seconds on one path, then lets
 * `askingOnce` decide whether to open the source question.
 */
import {router, usePathname} from 'expo-router';
import {useEffect, useRef, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {onForeground} from '#/platform/app-state';
import {keloClient} from '#/server/clients';
import {TAB_SCREENS} from '#/ui/tabs/tab-screens';
import {askingOnce, shouldAskSource} from './source-survey';

const DELAY_MS = 4000;

/** Asks where the user heard of the app once he has rested on a tab for a moment. */
export function SourceAskWatcher() {
  const path = usePathname();
  // `ask` is made on the first render and would otherwise see that render's path for good.
  const currentPath = useRef(path);
  // Kept in state so that its "already shown" flag outlives renders.
  const [ask] = useState(() =>
    askingOnce({
      onTabRoot: () => TAB_SCREENS.includes(currentPath.current),
      shouldAsk: () => shouldAskSource(appDb, keloClient(), seedDeps),
      open: () => router.push('/source'),
    }),
  );

  useEffect(() => {
    currentPath.current = path;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // A new path or a return to the foreground starts the four seconds afresh.
    const rest = () => {
      clearTimeout(timer);
      timer = setTimeout(() => void ask(), DELAY_MS);
    };
    rest();
    const stopWatching = onForeground(rest);
    return () => {
      stopWatching();
      clearTimeout(timer);
    };
  }, [path, ask]);

  return null;
}
