import {router} from 'expo-router';
import {dayInWords, formatDate, formatRub, localDay} from '#/domain';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import {getJob} from '#/ledger/jobs/jobs';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {bookedReceipt} from './booked-receipt';

type BookOnce = (input: PurchaseInput, book: () => void) => void;

/**
 * For the button that books a new purchase: where its receipt stands in the books already, the user is asked
 * first. `jobId` names what the receipt is entered from, if anything.
 */
export function useBookOnce(jobId?: string): BookOnce {
  const db = useWorkspaceDb();
  const closing = useClosing();
  return (input, book) =>
    void attempt(() => {
      const job = jobId ? getJob(db, jobId) : null;
      // The second of two quick presses would find what the first has booked.
      const isOver = closing.isBegun() || job?.deleted_at;
      const booked = isOver ? null : bookedReceipt(db, input, job);
      if (booked) ask(booked, book);
      else book();
    });
}

function ask({id, supplier, doc_date, total, created_at}: Purchase, book: () => void): void {
  const parts = [supplier, `от ${formatDate(doc_date)}`, total > 0 && formatRub(total)];
  const open = () => router.push({pathname: '/purchase/new', params: {editId: id}});
  appAlert(
    `Этот чек уже проведён ${dayInWords(localDay(created_at))}`,
    parts.filter(Boolean).join(' · '),
    [
      {text: 'Открыть закупку', onPress: open},
      {text: 'Провести ещё раз', style: 'destructive', onPress: book},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
