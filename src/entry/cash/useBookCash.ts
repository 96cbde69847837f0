/*
 * Books a new cash operation after a chain of checks, of which the first that applies ends the
 * pass, mostly with a dialog. Some answers send changed input through enter again, others write
 * through book, which keeps the writing and the closing of what was put off in one transaction.
 * Where no check applies, askAboutPayment and then askAboutSum have the last word on price and
 * sum. They get the writing and the saving as functions, so that saving can wait for an answer.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {rehearse} from '#/db/immediately';
import {dayInWords, formatDate, formatRub, kopecksToInput, localDay, refundId} from '#/domain';
import {FIND_PURCHASE} from '#/entry/purchase/ReturnedGoods';
import {billOfRest} from '#/ledger/bills/billing';
import {crewPaidBy} from '#/ledger/crews/crew-named';
import {acceptRepeated, hideFinding} from '#/ledger/dismissed-findings';
import {isBrigadeObject} from '#/ledger/crews/links';
import {cashCategoryLabel} from '#/ledger/labels';
import type {CashInput, CashOp} from '#/ledger/money/cash';
import {createCashOp} from '#/ledger/money/cash';
import {isDailyExpense} from '#/ledger/money/daily-expense';
import {namedExpense} from '#/ledger/money/named-expense';
import {
  isToldAsAdvance,
  isToldAsRefund,
  owedInstead,
  REFUND_NOTE,
  refundsAmong,
  returnedBefore,
  returnToCustomer,
  wentOut,
} from '#/ledger/money/refunds';
import {opLike, paidBefore} from '#/ledger/money/paid-before';
import {isPerhapsOfShop, loweredBy, namesReturn} from '#/ledger/money/returned-goods';
import {unlikelySum} from '#/ledger/money/unlikely-sum';
import {perhapsPaid} from '#/ledger/money/unsettled';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {closePutOff} from '#/recognition/voice/close-done';
import {changePaid, lowerPaidPrice, paidBeyondAfter} from '#/reports/sending/price-for-all';
import {crewReturning, takePayBack} from '#/team/owner/payouts/returned-pay';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useSave} from '#/ui/hooks/useSave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {purchaseRoute} from '#/widgets/forms/ask-about-bought';

/**
 * For the button that books a new operation. Where its like stands in the books already, or it looks like a
 * customer's money, received or given back, or like a crew's, the user is asked first.
 */
export function useBookCash(): (input: CashInput) => void {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const book = useSave((write: (tx: Database) => void) =>
    db.transaction(tx => {
      // One transaction for both: if the write throws, what was put off isn't closed either.
      write(tx);
      closePutOff(tx, seedDeps);
    }),
  );
  // `isOtherMoney` is set once the user has said what the money is. The pass then skips the
  // questions about a shop's or a crew's return, which would otherwise come up again; the search
  // for a like operation still runs.
  const enter = (input: CashInput, isOtherMoney = false): void =>
    void attempt(() => {
      const {kind, category, object_id = null, amount, note, op_date: date} = input;
      const entry = {date, object_id, amount};
      const create = (tx: Database) => {
        // A bill that was chosen wins. Otherwise it is looked up through `tx`, in the books as
        // they stand when the operation is written; without an object there is none.
        const report_id = input.report_id ?? (object_id && billOfRest(tx, object_id, amount));
        createCashOp(tx, {...input, report_id}, seedDeps);
      };
      // `despite` books the operation as it was entered and ends the chain: the checks further
      // down don't run after it. `settle` shares the transaction with the new operation, so
      // neither stands without the other.
      const ask = (
        title: string,
        text: string,
        instead: DialogButton | DialogButton[],
        despite: DialogButton,
        settle?: (tx: Database) => void,
      ) => {
        const onPress = () =>
          book(tx => {
            create(tx);
            settle?.(tx);
          });
        const ways = [instead, {...despite, onPress}].flat();
        appAlert(title, text, [...ways, {text: 'Отмена', style: 'cancel'}]);
      };
      // The second of two quick presses would find what the first has booked.
      if (closing.isBegun()) return book(create);

      // The order decides which operation the dialog shows: a later search runs only if the
      // earlier ones found nothing.
      const like = opLike(db, input) ?? paidBefore(db, input) ?? returnedBefore(db, input);
      if (like) {
        // The repeat is accepted under the date, object and amount of this very entry, together
        // with its creation.
        const enterAgain = (tx: Database) => {
          create(tx);
          acceptRepeated(tx, entry, seedDeps);
        };
        // A daily expense may well repeat, so it is booked without a question, yet accepted in the
        // same way.
        if (isDailyExpense(db, input)) return book(enterAgain);
        return askAboutPaid(db, like, {
          text: 'Записать ещё раз',
          // Skips the checks below, but not those for the price and for a digit too many.
          onPress: () => askAboutPayment(db, input, null, enterAgain, book),
        });
      }

      // A new income stands as his payment until another category is chosen.
      if (!isOtherMoney && isPerhapsOfShop(db, input) && !wentOut(db, input)) {
        // Starts again from the top, so the condition above has to be false for this category, or
        // the calls would never end.
        return enter({...input, category: 'other', report_id: null});
      }

      const otherMoney = {text: 'Нет, другие деньги', onPress: () => enter(input, true)};
      const lowered = isOtherMoney ? undefined : loweredBy(db, input);
      if (lowered) {
        const {supplier, doc_date} = lowered;
        // Without a supplier the empty part drops out, and the text runs «Закупка от …».
        const purchase = ['Закупка', supplier, `от ${formatDate(doc_date)}`].filter(Boolean);
        // "Yes" passes an empty write: the purchase has been lowered already, but the save still
        // has to close what was put off.
        return appAlert(
          'Это деньги за возврат в магазин?',
          `${purchase.join(' ')} уже уменьшена на эту сумму: с приходом деньги посчитаются дважды.`,
          [
            {text: 'Да, не записывать', onPress: () => book(() => {})},
            otherMoney,
            {text: 'Отмена', style: 'cancel'},
          ],
        );
      }

      const returning = isOtherMoney ? null : crewReturning(db, input);
      if (returning)
        return appAlert(
          `Это бригада «${returning.name}» вернула выплату?`,
          `Если вернула ${formatRub(amount)}, уменьшу выплату: с приходом они остались бы авансом бригаде, и за следующий отчёт она получила бы меньше.`,
          [
            {
              text: 'Да, уменьшить выплату',
              // `create` isn't called: the payout is lowered in place of a new income.
              onPress: () => book(tx => takePayBack(tx, returning.id, input, seedDeps)),
            },
            otherMoney,
            {text: 'Отмена', style: 'cancel'},
          ],
        );

      const isOther = category === 'other';
      // The id of the object whose customer may have paid, used twice: in the answer `paid`, and
      // for the question near the end.
      const owing = perhapsPaid(db, input);
      const payment = {kind: 'in', category: 'customer_payment'} as const;
      // It may stand there as such already.
      const paid = {
        text: 'Да, оплата заказчика',
        // The object that owes takes precedence over the chosen one. The category is no longer
        // 'other', so the question about the customer's money can't return.
        onPress: () => enter({...input, ...payment, object_id: owing ?? object_id}, true),
      };
      // Leaves out a crew's object, whose owner pays by his own records. Where the note speaks of
      // a return, the purchase is offered before the payment.
      const isAsked = kind === 'in' && isOther && object_id && !isBrigadeObject(db, object_id);
      if (isAsked && !wentOut(db, input))
        return ask(
          'Это деньги заказчика?',
          'За работу, вперёд или на материал - это его оплата: «Прочее» его долг не уменьшит. Вернули товар в магазин - уменьшите закупку, деньги встанут сами.',
          namesReturn(input) ? [FIND_PURCHASE, paid] : [paid, FIND_PURCHASE],
          {text: 'Нет, прочее'},
        );

      // Holds the category that the note names, not just a yes or no, so the answer below can use
      // it for the expense.
      const spentOn = category === 'customer_payment' && namedExpense(note);
      if (spentOn)
        return ask(
          'Это расход?',
          `В комментарии «${note}», а выбрана оплата заказчика: его долг уменьшится.`,
          {
            text: 'Да, расход',
            // Goes through the whole chain again, now as an expense, so the checks for payouts and
            // refunds still get their turn.
            onPress: () => enter({...input, kind: 'out', category: spentOn, report_id: null}),
          },
          {text: 'Нет, оплата заказчика'},
        );

      const crew = crewPaidBy(db, input);
      // Books nothing: the form gives way to the reports, which get crew, sum and day as route
      // parameters. The sum travels as the text of an amount field, in roubles, and the note stays
      // behind.
      const pay = (id: string) => {
        closing.begin();
        const params = {crew: id, amount: kopecksToInput(amount), date};
        router.replace({pathname: '/team/reports', params});
      };
      if (crew)
        return ask(
          `Это выплата бригаде «${crew.name}»?`,
          'Расход долг ей не уменьшит.',
          {text: 'Да, внести выплатой', onPress: () => pay(crew.id)},
          {text: 'Нет, это расход'},
        );

      if (refundsAmong(db, [input]).length > 0) {
        const lowerPayment = () =>
          book(books =>
            changePaid(books, input, tx => returnToCustomer(tx, input, seedDeps), seedDeps),
          );
        // This note already says what the money is, so the question is left out.
        if (note === REFUND_NOTE) return lowerPayment();
        // If it is an expense after all, the finding is hidden in the transaction that creates it,
        // under an id made from the same date, object and amount.
        return ask(
          'Это возврат заказчику?',
          `Если вернули ему ${formatRub(amount)}, уменьшу его платёж: с расходом они остались бы его авансом, и за следующий отчёт он заплатил бы меньше.`,
          {text: 'Да, уменьшить платёж', onPress: lowerPayment},
          {text: 'Нет, это расход'},
          tx => hideFinding(tx, refundId(entry), seedDeps),
        );
      }

      const lower = (tx: Database) => lowerPaidPrice(tx, input, seedDeps);
      // Asked only if a rehearsal of `lower` yields something; the button then runs the same
      // function on the books.
      if (isToldAsRefund(db, input) && rehearse(db, lower))
        return ask(
          'Это возврат заказчику?',
          `Если вернули ему ${formatRub(amount)}, уменьшу его платёж и цену за всё: с расходом маржа осталась бы прежней.`,
          {text: 'Да, уменьшить платёж', onPress: () => book(tx => void lower(tx))},
          {text: 'Нет, это расход'},
        );

      // `paid` also turns the direction: what was entered as an expense becomes an income on the
      // object that owes.
      if (owing)
        return ask(
          'Это оплата заказчика?',
          `«${placeName(objectNames(db), owing)}»: расход долг заказчика не уменьшит.`,
          paid,
          {text: 'Нет, это расход'},
        );

      askAboutPayment(db, input, null, create, book);
    });
  return enter;
}

/** Saves what `write` writes, with the price for everything where that is what the customer has paid beyond the records. */
export function askAboutPayment(
  db: Database,
  op: CashInput,
  edited: CashOp | null,
  write: (tx: Database) => void,
  save: (write: (tx: Database) => void) => void,
): void {
  const {category, object_id: paidFor} = op;
  // Gets `write` itself, because what is paid beyond the records depends on this payment being
  // among them. An advance is left out: it is meant to exceed the work so far.
  const beyond =
    category === 'customer_payment' && paidFor && !isToldAsAdvance(op)
      ? paidBeyondAfter(db, paidFor, write, localDay(seedDeps.now()))
      : null;
  if (!beyond) return askAboutSum(db, op, edited, () => save(write));
  // The payment goes first, since the price is settled on books that already hold it; both share
  // one save.
  const withBill = (bill: typeof write) =>
    save(tx => {
      write(tx);
      bill(tx);
    });
  // Of a digit too many nobody has agreed on the price.
  askAboutSum(db, op, edited, () =>
    appAlert('Это цена за всё?', beyond.text, [
      ...beyond.settle.map(({label: text, book}) => {
        return {text, onPress: () => withBill(tx => book(tx, seedDeps))};
      }),
      {text: 'Просто записать', onPress: () => save(write)},
      {text: 'Отмена', style: 'cancel'},
    ]),
  );
}

/** Goes on at once, or after a question where the sum seems to have a digit too many. */
function askAboutSum(
  db: Database,
  op: CashInput,
  edited: CashOp | null,
  onPress: () => void,
): void {
  const owed = owedInstead(db, op, edited);
  const slip = owed && `Заказчик должен ${formatRub(owed)}, а вписано ${formatRub(op.amount)}.`;
  // The debt explains a wrong sum best, so unlikelySum is asked only if there is none to compare
  // with.
  const doubt = slip || unlikelySum(db, op, edited);
  // More than the debt may be an advance, less can't: with 5000 ₽ owed, 50 000 gets this advice
  // and 500 doesn't.
  const advice = owed && op.amount > owed ? 'Если это аванс, сохраните как есть.' : undefined;
  const proceed = {text: 'Сохранить всё равно', onPress};
  askDespite('Проверьте сумму', doubt ? [doubt] : [], proceed, {advice, mend: 'Исправить'});
}

/** What to do about an operation whose like stands in the books already. */
export function askAboutPaid(
  db: Database,
  like: CashOp,
  last: DialogButton,
  ...first: DialogButton[]
): void {
  const {category, object_id, op_date, amount, note, created_at, purchase_id} = like;
  const place = object_id ? [`«${placeName(objectNames(db), object_id)}»`] : [];
  const paid = [cashCategoryLabel(category), ...place, `от ${formatDate(op_date)}`];
  // A shop may get its money later.
  const advice = purchase_id
    ? '\n\nЗакупка в расходах со своего дня, когда бы вы её ни оплатили.'
    : '';
  // The title tells when the operation was written down, the text below the day that it is booked
  // for; the two may differ.
  appAlert(
    `${purchase_id ? 'Закупка' : 'Такая операция'} уже записана ${dayInWords(localDay(created_at))}`,
    [...paid, formatRub(amount), note].filter(Boolean).join(' · ') + advice,
    [
      ...first,
      {
        text: purchase_id ? 'Открыть закупку' : 'Открыть операцию',
        onPress: () => router.push(routeOf(like)),
      },
      {...last, style: 'destructive'},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}

/**
 * The purchase comes first: its payment is opened through the purchase, whatever its category. A
 * crew's payout leads to the reports, and the rest to the cash form by id.
 */
function routeOf({id, category, purchase_id}: CashOp) {
  if (purchase_id) return purchaseRoute(purchase_id);
  const edit = {pathname: '/cash/new', params: {editId: id}} as const;
  return category === 'brigade_payout' ? '/team/reports' : edit;
}
