/*
 * Gathers two notes on an object, one on its agreed sum and one on closed prices, and draws a
 * warning for each that has text. Without an object or a day the list is empty.
 */
import {agreedSumNote} from '#/ledger/bills/sent-report-warning';
import {closedPricesNote} from '#/ledger/prices/object-price-list';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Warning} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

type NewWorkNotesProps = {objectId: string | null; day: string | null; note: string};

/** What to know of the object before new work goes there. */
export function NewWorkNotes({objectId, day, note}: NewWorkNotesProps) {
  const db = useWorkspaceDb();
  const [notes] = useDbQuery(
    () =>
      objectId && day
        ? [agreedSumNote(db, objectId, day, note), closedPricesNote(db, objectId)]
        : [],
    [db, objectId, day, note],
  );
  // Here `note` is a warning's text, not the prop.
  return notes.map(note => note && <Warning key={note} text={note} />);
}
