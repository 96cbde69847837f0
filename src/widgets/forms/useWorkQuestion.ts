import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {rehearse} from '#/db/immediately';
import type {NewWork} from '#/ledger/output/recorded-work';
import {recordedWork} from '#/ledger/output/recorded-work';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {useClosing} from '#/ui/hooks/useClosing';
import {useWorkspaceDb} from '#/ui/workspace/context';

interface Booking {
  /** Null where a record is corrected. */
  work: NewWork | null;
  /** Of the write-offs. */
  warnings: readonly string[];
  /** What can be done about them. */
  advice: string;
  /** What `book` writes. */
  write: (tx: Database) => void;
  book: () => void;
}

/** For the button that books work: one question for all that speaks against it, and none without. */
export function useWorkQuestion(): (booking: Booking) => void {
  const db = useWorkspaceDb();
  const closing = useClosing();
  return ({work, warnings, advice, write, book}) => {
    // The second of two quick presses would find what the first has booked.
    const recorded = work && !closing.isBegun() ? recordedWork(db, work) : null;
    askDespite(
      recorded ? 'Эта работа уже записана' : 'Проверьте списание',
      recorded ? [recorded.text, ...warnings] : warnings,
      {text: 'Провести всё равно', onPress: book, rehearse: () => rehearse(db, write)},
      {
        advice: warnings.length > 0 ? advice : undefined,
        way: recorded && {
          text: 'Открыть запись',
          onPress: () => router.push({pathname: '/output/new', params: {editId: recorded.id}}),
        },
      },
    );
  };
}
