import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {dayInWords, formatDate, formatRub, localDay} from '#/domain';
import {useBookingInPlaceOf} from '#/entry/jobs/unread-job';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {getJob} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useSave} from '#/ui/hooks/useSave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {bookedReceipt, boughtAlready, takeForBooked} from './booked-receipt';

type BookOnce = (input: PurchaseInput, book: () => void) => void;

/**
 * For the button that books a new purchase: where its receipt stands in the books already, the user is asked
 * first. `jobId` names what the receipt is entered from, if anything.
 */
export function useBookOnce(jobId?: string): BookOnce {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const settle = useBookingInPlaceOf(jobId);
  // Whoever leaves for the purchase has nothing left to do with what the receipt was entered from.
  const leaveFor = useSave(
    (job: string, purchase: string, paper?: PurchaseInput) => {
      settle(tx => takeForBooked(tx, job, purchase, seedDeps, paper));
      return purchaseRoute(purchase);
    },
    route => router.replace(route),
  );
  const open = (purchase: string) =>
    jobId ? leaveFor(jobId, purchase) : router.push(purchaseRoute(purchase));
  return (input, book) =>
    void attempt(() => {
      const job = jobId ? getJob(db, jobId) : null;
      // The second of two quick presses would find what the first has booked.
      const isOver = closing.isBegun() || job?.deleted_at;
      const receipt = isOver ? null : bookedReceipt(db, input, job);
      const booked = receipt ?? (isOver ? null : boughtAlready(db, input, job));
      const bookAgain = () => {
        book();
        const {doc_date: date, object_id = null, items} = input;
        const amount = totalToStore(items);
        attempt(() => acceptRepeated(db, {date, object_id, amount}, seedDeps));
      };
      const what = receipt ? 'Этот чек уже проведён' : 'Похожая закупка уже проведена';
      if (!booked) return book();
      const isPaperOfTold = !receipt && job?.kind === 'receipt' && booked.photo_uri === null;
      const correct = isPaperOfTold && (() => leaveFor(job.id, booked.id, input));
      ask(what, booked, [
        ...(correct ? [{text: 'Исправить её по чеку', onPress: correct}] : []),
        {text: 'Открыть закупку', onPress: () => open(booked.id)},
        {text: 'Провести ещё раз', style: 'destructive', onPress: bookAgain},
        {text: 'Отмена', style: 'cancel'},
      ]);
    });
}

const purchaseRoute = (editId: string) => ({pathname: '/purchase/new', params: {editId}}) as const;

function ask(
  what: string,
  {supplier, doc_date, total, created_at}: Purchase,
  answers: DialogButton[],
): void {
  const parts = [supplier, `от ${formatDate(doc_date)}`, total > 0 && formatRub(total)];
  const title = `${what} ${dayInWords(localDay(created_at))}`;
  appAlert(title, parts.filter(Boolean).join(' · '), answers);
}
