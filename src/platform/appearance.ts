import {useSyncExternalStore} from 'react';
import {AccessibilityInfo, useColorScheme} from 'react-native';

/** The phone's own colour scheme, followed live; null when the phone reports none. */
export function useSystemScheme(): 'light' | 'dark' | null {
  const scheme = useColorScheme();
  return scheme === 'light' || scheme === 'dark' ? scheme : null;
}

let reducesMotion = true;
let motionListeners: Set<() => void> | undefined;

/** One subscription for all: the browser's `AccessibilityInfo` can't tell two listeners apart. */
function onMotionChange(listener: () => void): () => void {
  if (!motionListeners) {
    const take = (reduces: boolean) => {
      reducesMotion = reduces;
      motionListeners?.forEach(notify => notify());
    };
    AccessibilityInfo.isReduceMotionEnabled().then(take, () => take(false));
    AccessibilityInfo.addEventListener('reduceMotionChanged', take);
  }
  const listeners = (motionListeners ??= new Set()).add(listener);
  return () => listeners.delete(listener);
}

/** True until the phone has answered, so that nothing moves for a user who asked for that. */
export function useReducedMotion(): boolean {
  return useSyncExternalStore(onMotionChange, () => reducesMotion);
}
