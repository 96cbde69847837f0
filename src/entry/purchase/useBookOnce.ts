import {router} from 'expo-router';
import {useRef} from 'react';
import {askAboutPrices} from '#/assistant/audit/ask-about-prices';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {askAboutPaid} from '#/entry/cash/useBookCash';
import {useBookingInPlaceOf} from '#/entry/jobs/unread-job';
import type {BookedBefore} from '#/ledger/buying/booked-before';
import {bookedBefore} from '#/ledger/buying/booked-before';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {getJob} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {bookedInstead, spentBefore} from '#/ledger/money/paid-before';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useSave} from '#/ui/hooks/useSave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {askAboutCount} from '#/widgets/forms/ask-about-count';
import {askAboutBought, purchaseHead, purchaseRoute} from '#/widgets/forms/ask-about-bought';
import {changesByPaper, countDoubts, takeForBooked, takePaper} from './taken-receipt';

type Book = (input: PurchaseInput) => void;
type Booking = (input: PurchaseInput, book: Book) => void;

interface Answer {
  write: Booking;
  /** What was told of the paper may have counted its sacks. */
  told?: readonly string[];
}

/**
 * For the button that books a new purchase: where a price is missing, or it stands in the books already, the user is
 * asked first. `jobId` names what it is entered from, if anything, and `spentId` the expense that it was taken for.
 */
export function useBookOnce(jobId?: string, spentId?: string): Booking {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const settle = useBookingInPlaceOf(jobId);
  // Whoever goes back to count the kilos has said already what the purchase is.
  const answered = useRef<Answer>(null);
  // Whoever leaves for the purchase has nothing left to do with what it was entered from.
  const leaveFor = useSave(
    (take: (tx: Database) => string) => {
      let purchase = '';
      settle(tx => (purchase = take(tx)));
      return purchaseRoute(purchase);
    },
    route => router.replace(route),
  );
  const goOn: Booking = (input, book) => {
    const {write, told}: Answer = answered.current ?? {write: (booked, bookIt) => bookIt(booked)};
    const job = jobId ? getJob(db, jobId) : null;
    const source = job?.kind === 'receipt' ? 'в чеке' : 'вы сказали';
    const onPress = () => {
      answered.current = null;
      write(input, book);
    };
    const proceed = {text: 'Провести всё равно', onPress};
    askAboutCount(countDoubts(db, input, source, told), proceed);
  };
  const ask = (before: BookedBefore, input: PurchaseInput, book: Book) => {
    const {what, purchases} = before;
    const ids = purchases.map(({id}) => id);
    const answer = (write: Booking, told?: readonly string[]) => () => {
      answered.current = {write, told};
      goOn(input, book);
    };
    const bookAgain = answer((booked, bookIt) => {
      const {doc_date: date, object_id = null, items} = booked;
      bookIt(booked);
      const amount = totalToStore(items);
      attempt(() => acceptRepeated(db, {date, object_id, amount}, seedDeps));
    });
    // What is entered waits behind the purchase that is looked at.
    const open = () => router.push(purchaseRoute(ids[0]!));
    const opening = ids.length === 1 ? [{text: 'Открыть закупку', onPress: open}] : [];
    const again = {text: 'Провести ещё раз', style: 'destructive', onPress: bookAgain} as const;
    const {is_customer_supplied: isHis} = purchases[0];
    const isOtherPayer = isHis !== (input.is_customer_supplied === true);
    const job = jobId ? getJob(db, jobId) : null;
    const isRepeat = what === 'receipt' || what === 'similar';
    // Where they only look alike he alone knows whether they are one.
    if (isRepeat && job && !isOtherPayer) {
      const hint = '\nТот же чек - «Убрать повтор». Другой такой же - «Провести ещё раз».';
      const drop = () => leaveFor(tx => takeForBooked(tx, job.id, ids[0]!, seedDeps));
      const answers = [...opening, {text: 'Убрать повтор', onPress: drop}, again];
      return askAboutBought(db, before, [hint], answers);
    }
    const payer = `\nТам это ${isHis ? 'материал заказчика' : 'ваша закупка'}. Если чек один, исправьте её, а не проводите ещё раз.`;
    if (isRepeat) {
      return askAboutBought(db, before, isOtherPayer ? [payer] : [], [...opening, again]);
    }
    const {texts, isSure} = changesByPaper(db, ids, input);
    const total = totalToStore(input.items);
    const paper = purchaseHead({...input, supplier: input.supplier ?? null, total});
    const which = ids.length === 1 ? 'её' : 'их';
    const correct = {
      text: what === 'part' ? 'Убрать повтор' : `Исправить ${which} по чеку`,
      onPress: answer(counted => leaveFor(tx => takePaper(tx, ids, counted, jobId, seedDeps)), ids),
    };
    const details = [`\n${what === 'part' ? 'Теперь' : 'По чеку'}: ${paper}`, ...texts];
    if (isSure) return askAboutBought(db, before, details, [correct, ...opening, again]);
    // What may be another purchase isn't to go by a hasty press.
    const apart = {text: 'Провести отдельно', onPress: bookAgain};
    const hint = `\nТа же покупка - «${correct.text}». Другая - «${apart.text}».`;
    const answers = [apart, ...opening, {...correct, style: 'destructive'} as const];
    askAboutBought(db, before, [...details, hint], answers);
  };
  const bookOrAsk: Booking = (input, book) =>
    void attempt(() => {
      const job = jobId ? getJob(db, jobId) : null;
      // The second of two quick presses would find what the first has booked.
      const isOver = closing.isBegun() || job?.deleted_at;
      if (isOver) return book(input);
      if (answered.current) return goOn(input, book);
      const before = input.items.length > 0 ? bookedBefore(db, input, job) : null;
      if (before) return ask(before, input, book);
      const spent = spentBefore(db, input, spentId);
      if (!spent) return goOn(input, book);
      const answer = (text: string, write: Booking) => {
        const onPress = () => {
          answered.current = {write};
          goOn(input, book);
        };
        return {text, onPress};
      };
      const {id, op_date: date, object_id, amount} = spent;
      const again = answer('Провести ещё раз', (booked, bookIt) => {
        bookIt(booked);
        // Only once the purchase stands.
        if (closing.isBegun()) {
          attempt(() => acceptRepeated(db, {date, object_id, amount}, seedDeps));
        }
      });
      const instead = answer('Провести вместо неё', (booked, bookIt) =>
        bookIt(bookedInstead(booked, spent)),
      );
      // What may be another customer's isn't to go by a hasty press.
      const isSure = id === spentId || !object_id || object_id === input.object_id;
      const [first, last] = isSure ? [instead, again] : [again, instead];
      askAboutPaid(db, spent, last, first);
    });
  return (input, book) => askAboutPrices(db, input, null, () => bookOrAsk(input, book));
}
