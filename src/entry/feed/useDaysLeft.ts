import {useMemo} from 'react';
import type {FeedDay} from '#/ledger/feeds/events';
import {usePendingDelete} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {keyNow, withoutEvent} from './feed-days';

/** The days without the record that is about to be deleted. */
export function useDaysLeft(days: readonly FeedDay[]): readonly FeedDay[] {
  const db = useWorkspaceDb();
  const deleting = usePendingDelete()?.key;
  return useMemo(
    () => (deleting ? withoutEvent(days, keyNow(db, deleting)) : days),
    [db, days, deleting],
  );
}
