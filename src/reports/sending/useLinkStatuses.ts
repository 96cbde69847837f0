import {useFocusEffect} from 'expo-router';
import {useCallback} from 'react';
import {onForeground} from '#/platform/app-state';
import {useWorkspaceClient} from '#/server/clients';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {refreshLinkStatuses} from './link-answers';

/** Asks after the object's links, or all open ones, whenever the screen comes into sight. Gives the way to ask again. */
export function useLinkStatuses(objectId?: string): () => Promise<void> {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const refresh = useCallback(async () => {
    await refreshLinkStatuses(db, client(), objectId).catch(() => {});
  }, [db, client, objectId]);
  useFocusEffect(
    useCallback(() => {
      void refresh();
      return onForeground(() => void refresh());
    }, [refresh]),
  );
  return refresh;
}
