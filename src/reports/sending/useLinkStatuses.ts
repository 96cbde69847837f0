import {useFocusEffect} from 'expo-router';
import {useCallback} from 'react';
import {seedDeps} from '#/db/app-db';
import {useWorkspaceClient} from '#/server/clients';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {refreshLinkStatuses} from './report-links';

/** Asks after the object's links whenever its screen comes into sight. Gives the way to ask again. */
export function useLinkStatuses(objectId: string, reload: () => void): () => Promise<void> {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const refresh = useCallback(async () => {
    const refreshed = await refreshLinkStatuses(db, client(), objectId, seedDeps).catch(() => 0);
    if (refreshed > 0) reload();
  }, [db, client, objectId, reload]);
  useFocusEffect(useCallback(() => void refresh(), [refresh]));
  return refresh;
}
