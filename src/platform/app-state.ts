import {useSyncExternalStore} from 'react';
import type {AppStateStatus} from 'react-native';
import {AppState} from 'react-native';

function onState(wanted: AppStateStatus, listener: () => void): () => void {
  const subscription = AppState.addEventListener('change', state => {
    if (state === wanted) listener();
  });
  return () => subscription.remove();
}

export function isAppActive(): boolean {
  return AppState.currentState === 'active';
}

/** Also in the first moments, before the phone has told the app's state. */
export function mayBeActive(): boolean {
  return isAppActive() || AppState.currentState === 'unknown';
}

export function onActiveChange(listener: (active: boolean) => void): () => void {
  const subscription = AppState.addEventListener('change', state => listener(state === 'active'));
  return () => subscription.remove();
}

/** Calls back each time the app returns to the foreground. */
export function onForeground(listener: () => void): () => void {
  return onState('active', listener);
}

/** Calls back each time the app goes out of sight, where its timers rest and the phone may end it. */
export function onBackground(listener: () => void): () => void {
  return onState('background', listener);
}

function onAnyState(listener: () => void): () => void {
  const subscription = AppState.addEventListener('change', listener);
  return () => subscription.remove();
}

export function useInForeground(): boolean {
  return useSyncExternalStore(onAnyState, () => AppState.currentState !== 'background');
}
