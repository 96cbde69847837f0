import {useMemo} from 'react';
import {BrigadeRecordStatus} from '#/crews/records/BrigadeRecordStatus';
import {sentReportWarning} from '#/ledger/bills/sent-report-warning';
import type {CrewEntity} from '#/ledger/crews/links';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

type RecordHeadProps = {
  objectId: string | null;
  /** The day under which the record is stored, whatever the form says by now. */
  date: string;
  /** Set for the kinds that a crew member sends to an owner. */
  record?: {entity: CrewEntity; id: string};
};

/** What to know before a stored record is changed. */
export function RecordHead({objectId, date, record}: RecordHeadProps) {
  const db = useWorkspaceDb();
  const warning = useMemo(() => sentReportWarning(db, objectId, date), [db, objectId, date]);
  return (
    <>
      {record && <BrigadeRecordStatus {...record} />}
      {warning && <Muted>{warning}</Muted>}
    </>
  );
}
