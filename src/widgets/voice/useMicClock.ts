/*
 * Gives a view its running time in seconds, from a timer that runs while the view is active, its
 * screen focused, the app in the foreground and motion not reduced.
 */
import {useIsFocused} from 'expo-router';
import {useEffect, useState} from 'react';
import {useInForeground} from '#/platform/app-state';
import {useReducedMotion} from '#/platform/appearance';

const PERIOD_MS = 33;
const CALM_PERIOD_MS = 110;

/** The seconds by which a view moves; they stand while nobody looks, or wants it `still`. */
export function useMicClock(active: boolean, calm = false): {t: number; still: boolean} {
  const [t, setT] = useState(0);
  const still = useReducedMotion();
  const focused = useIsFocused();
  const inForeground = useInForeground();
  const runs = active && focused && inForeground && !still;
  useEffect(() => {
    if (!runs) return;
    // Each run counts from zero again. Between runs `t` keeps its last value, since the cleanup
    // clears just the timer.
    const start = performance.now();
    const tick = () => setT((performance.now() - start) / 1000);
    const timer = setInterval(tick, calm ? CALM_PERIOD_MS : PERIOD_MS);
    return () => clearInterval(timer);
  }, [runs, calm]);
  return {t, still};
}
