import {useMemo} from 'react';
import {BrigadeRecordStatus} from '#/crews/records/BrigadeRecordStatus';
import {sentReportWarning} from '#/ledger/bills/sent-report-warning';
import type {CrewRecord} from '#/ledger/crews/guards';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {CrewRefusal} from './CrewRefusal';
import {FromCrew} from './FromCrew';

type RecordHeadProps = {
  objectId: string | null;
  /** The day under which the record is stored, whatever the form says by now. */
  date: string;
  /** Set for the kinds that a crew member sends to an owner. */
  record?: CrewRecord;
  refusal?: string | null;
};

/** What to know before a stored record is changed, or that it can't be. */
export function RecordHead({objectId, date, record, refusal}: RecordHeadProps) {
  const db = useWorkspaceDb();
  const warning = useMemo(() => sentReportWarning(db, objectId, date), [db, objectId, date]);
  return (
    <>
      {record && <BrigadeRecordStatus {...record} />}
      {record && <FromCrew id={record.id} />}
      <CrewRefusal refusal={refusal} />
      {warning && <Muted>{warning}</Muted>}
    </>
  );
}
