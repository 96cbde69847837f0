import {useFocusEffect} from 'expo-router';
import {useCallback, useSyncExternalStore} from 'react';
import type {PendingDelete} from './pending-delete';
import {flushPendingDelete, pendingDelete, subscribePendingDelete} from './pending-delete';

export function usePendingDelete(): PendingDelete | null {
  return useSyncExternalStore(subscribePendingDelete, pendingDelete);
}

/** Leaving the list carries the waiting deletion out at once. */
export function useFlushOnBlur(): void {
  useFocusEffect(useCallback(() => flushPendingDelete, []));
}
