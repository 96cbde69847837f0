import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useRef, useSyncExternalStore} from 'react';
import type {PendingDelete} from './pending-delete';
import {flushPendingDelete, pendingDelete, subscribePendingDelete} from './pending-delete';

export function usePendingDelete(): PendingDelete | null {
  return useSyncExternalStore(subscribePendingDelete, pendingDelete);
}

/** The deletion that waits, for a list to hide its record; reloads the list once it is over. */
export function useReloadOnDeleteDone(reload: () => void): PendingDelete | null {
  const pending = usePendingDelete();
  const key = pending?.key ?? null;
  const seen = useRef(key);
  useEffect(() => {
    if (key === seen.current) return;
    const ended = seen.current !== null;
    seen.current = key;
    if (ended) reload();
  }, [key, reload]);
  return pending;
}

/** Leaving the list carries the waiting deletion out at once. */
export function useFlushOnBlur(): void {
  useFocusEffect(useCallback(() => flushPendingDelete, []));
}
