import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {dayInWords, formatDate, formatRub, localDay} from '#/domain';
import {useBookingInPlaceOf} from '#/entry/jobs/unread-job';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {getJob} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useSave} from '#/ui/hooks/useSave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {BookedBefore} from './booked-receipt';
import {bookedBefore} from './booked-receipt';
import {changesByPaper, takeForBooked, takePaper} from './taken-receipt';

type BookOnce = (input: PurchaseInput, book: () => void) => void;

/**
 * For the button that books a new purchase: where it stands in the books already, the user is asked first.
 * `jobId` names what it is entered from, if anything.
 */
export function useBookOnce(jobId?: string): BookOnce {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const settle = useBookingInPlaceOf(jobId);
  // Whoever leaves for the purchase has nothing left to do with what it was entered from.
  const leaveFor = useSave(
    (take: (tx: Database) => string) => {
      let purchase = '';
      settle(tx => (purchase = take(tx)));
      return purchaseRoute(purchase);
    },
    route => router.replace(route),
  );
  // What may be another purchase waits behind the one that is looked at.
  const open = (purchase: string, isSame: boolean) =>
    jobId && isSame
      ? leaveFor(tx => takeForBooked(tx, jobId, purchase, seedDeps))
      : router.push(purchaseRoute(purchase));
  return (input, book) =>
    void attempt(() => {
      const job = jobId ? getJob(db, jobId) : null;
      // The second of two quick presses would find what the first has booked.
      const isOver = closing.isBegun() || job?.deleted_at;
      const before = isOver ? null : bookedBefore(db, input, job);
      if (!before) return book();
      const bookAgain = () => {
        book();
        const {doc_date: date, object_id = null, items} = input;
        const amount = totalToStore(items);
        attempt(() => acceptRepeated(db, {date, object_id, amount}, seedDeps));
      };
      const {what, purchases, isSure} = before;
      const ids = purchases.map(({id}) => id);
      const isOne = ids.length === 1;
      const isSame = what === 'receipt' || isSure === true;
      const correct = {
        text: `Исправить ${isOne ? 'её' : 'их'} по чеку`,
        onPress: () => leaveFor(tx => takePaper(tx, ids, input, jobId, seedDeps)),
      };
      const opening = isOne
        ? [{text: 'Открыть закупку', onPress: () => open(ids[0]!, isSame)}]
        : [];
      const title = isOne ? TITLES[what] : 'Похожие закупки уже проведены';
      const again = {text: 'Провести ещё раз', style: 'destructive', onPress: bookAgain} as const;
      const answers: DialogButton[] =
        what === 'told' && !isSure
          ? // What may be another purchase isn't to go by a hasty press.
            [
              {text: 'Провести отдельно', onPress: bookAgain},
              ...opening,
              {...correct, style: 'destructive'},
            ]
          : [...(what === 'told' ? [correct] : []), ...opening, again];
      appAlert(
        `${title} ${dayInWords(localDay(purchases[0].created_at))}`,
        whatStands(db, before, input),
        [...answers, {text: 'Отмена', style: 'cancel'}],
      );
    });
}

const TITLES = {
  receipt: 'Этот чек уже проведён',
  told: 'Похожая закупка уже проведена',
  similar: 'Похожая закупка уже проведена',
};

const purchaseRoute = (editId: string) => ({pathname: '/purchase/new', params: {editId}}) as const;

/** What is booked, and what its paper would make of it. */
function whatStands(db: Database, {what, purchases}: BookedBefore, input: PurchaseInput): string {
  const names = objectNames(db);
  const booked = purchases.map(one => {
    return headOf(one, one.object_id && placeName(names, one.object_id));
  });
  if (what !== 'told') return booked.join('\n');
  const ids = purchases.map(({id}) => id);
  const paper = headOf({...input, total: totalToStore(input.items)});
  return [...booked, `\nПо чеку: ${paper}`, ...changesByPaper(db, ids, input)].join('\n');
}

type Head = Pick<PurchaseInput, 'supplier' | 'doc_date'> & {total: Money};

const headOf = ({supplier, doc_date, total}: Head, place?: string | null): string =>
  [supplier, `от ${formatDate(doc_date)}`, total > 0 && formatRub(total), place]
    .filter(Boolean)
    .join(' · ');
