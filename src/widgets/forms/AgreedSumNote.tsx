/*
 * Looks up the agreed-sum note for one object and day and shows it as a warning. Until both are
 * known nothing is looked up, and the warning gets no text.
 */
import {agreedSumNote} from '#/ledger/bills/sent-report-warning';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Warning} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

type AgreedSumNoteProps = {objectId: string | null; day: string | null};

/** For forms of new work. */
export function AgreedSumNote({objectId, day}: AgreedSumNoteProps) {
  const db = useWorkspaceDb();
  const [note] = useDbQuery(
    () => (objectId && day ? agreedSumNote(db, objectId, day) : null),
    [db, objectId, day],
  );
  return <Warning text={note ?? undefined} />;
}
