import {readOr} from '#/db/read-or';
import {isObjectShared} from '#/ledger/crews/sharing';
import {teamStatusView} from '#/sync/sync-status';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {statusOnObject} from './synced-record';
import {TeamSyncStatus} from './TeamSyncStatus';

/** Read apart from the card: a record leaves in seconds, and the outbox changes with each. */
export function LiveSyncStatus({objectId}: {objectId: string}) {
  const db = useWorkspaceDb();
  const [status] = useDbQuery(() => {
    if (!isObjectShared(db, objectId)) return null;
    return readOr(null, () => statusOnObject(db, teamStatusView(db), objectId));
  }, [db, objectId]);
  return status && <TeamSyncStatus {...status} />;
}
