import type {Database} from '#/db/database';
import type {CrewRecord} from '#/ledger/crews/guards';
import {crewRefusal} from '#/ledger/crews/guards';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';

/**
 * On a crew member's phone: why the record can't be changed, or nothing be entered on the object.
 * A form tells it from the first, since the save would refuse all that was typed.
 */
export function useCrewRefusal(
  record: CrewRecord | null,
  objectId: string | null | undefined,
): string | null {
  const db: Database = useWorkspaceDb();
  const [refusal] = useDbQuery(
    () => crewRefusal(db, record, objectId),
    [db, record?.entity, record?.id, objectId],
  );
  return refusal;
}
