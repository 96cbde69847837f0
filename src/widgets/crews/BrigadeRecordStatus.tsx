import {brigadeChip} from '#/ledger/crews/chips';
import type {CrewEntity} from '#/ledger/crews/links';
import type {RecordChipState} from '#/ledger/crews/record-status';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {recordReport} from '#/ledger/crews/revisions';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {SoftChip} from './SoftChip';

/** What the state of a member's record is read from. */
export const RECORD_STATUS_TABLES = ['_team_drafts', 'brigade_reports'];

/** Null for a record that is for no owner. */
export function useBrigadeRecordChip(entity: CrewEntity, id: string | null | undefined) {
  const db = useWorkspaceDb();
  const version = useTableVersion(RECORD_STATUS_TABLES);
  const [status] = useDbQuery(() => {
    const state = id ? brigadeRecordChipState(db, entity, id) : null;
    if (!id || !state) return null;
    const report = recordReport(db, entity, id)?.status ?? null;
    return {state, chip: brigadeChip(state, 'member'), report};
  }, [db, entity, id, version]);
  return status;
}

/** How far a crew member's record has come with the object's owner. */
export function BrigadeRecordStatus({entity, id}: {entity: CrewEntity; id?: string | null}) {
  const status = useBrigadeRecordChip(entity, id);
  return status && <RecordStatus state={status.state} />;
}

/** The same for a list, which reads the states of all its lines at once. */
export function RecordStatus({state}: {state: RecordChipState}) {
  return (
    <>
      <SoftChip chip={brigadeChip(state, 'member')} prefix="Заказчику: " />
      {state.error ? <Muted>{`не отправлено: ${state.error}`}</Muted> : null}
    </>
  );
}
