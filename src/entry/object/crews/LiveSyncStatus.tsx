import {readOr} from '#/db/read-or';
import {isObjectShared} from '#/ledger/crews/sharing';
import {teamStatusView} from '#/sync/sync-status';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {statusOnObject} from './synced-record';
import {TeamSyncStatus} from './TeamSyncStatus';

const OUTBOX = ['_team_state', '_team_dirty', '_team_quarantine'];

/** Follows the outbox by itself: a record leaves in seconds, long before the card's next reload. */
export function LiveSyncStatus({objectId, onRetry}: {objectId: string; onRetry: () => void}) {
  const db = useWorkspaceDb();
  const version = useTableVersion(OUTBOX);
  const [status] = useDbQuery(() => {
    if (!isObjectShared(db, objectId)) return null;
    return readOr(null, () => statusOnObject(db, teamStatusView(db), objectId));
  }, [db, objectId, version]);
  return status && <TeamSyncStatus {...status} onRetry={onRetry} />;
}
