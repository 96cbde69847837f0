import {useMemo} from 'react';
import {sentReportWarning} from '#/ledger/bills/sent-report-warning';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

type RecordHeadProps = {
  objectId: string | null;
  /** The day under which the record is stored, whatever the form says by now. */
  date: string;
};

/** What to know before a stored record is changed. */
export function RecordHead({objectId, date}: RecordHeadProps) {
  const db = useWorkspaceDb();
  const warning = useMemo(() => sentReportWarning(db, objectId, date), [db, objectId, date]);
  return warning && <Muted>{warning}</Muted>;
}
