import {useMemo} from 'react';
import {BrigadeRecordStatus} from '#/crews/records/BrigadeRecordStatus';
import type {CrewRecord} from '#/ledger/crews/guards';
import {Body, Muted} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {StoredRecord} from './deletion';
import {FromCrew} from './FromCrew';
import {recordWarning} from './record-warning';

type RecordHeadProps = {
  /** Null for a new one. */
  record: (StoredRecord & CrewRecord) | null;
  /** Of the object's owner. */
  refusal: string | null;
  /** What he is to be asked for once he has accepted it. */
  toChange?: string;
};

/** What to know before a stored record is changed, or that nothing can be entered here. */
export function RecordHead({record, refusal, toChange}: RecordHeadProps) {
  const db = useWorkspaceDb();
  const {kind, id, objectId, date} = record ?? {};
  const warning = useMemo(
    () =>
      kind && id
        ? recordWarning(db, {kind, id, objectId: objectId ?? null, date: date ?? ''})
        : null,
    [db, kind, id, objectId, date],
  );
  return (
    <>
      {record && <BrigadeRecordStatus entity={record.entity} id={record.id} toChange={toChange} />}
      {record && <FromCrew id={record.id} />}
      {refusal && (
        <WarnCard>
          <Body>{refusal}</Body>
        </WarnCard>
      )}
      {warning && <Muted>{warning}</Muted>}
    </>
  );
}
