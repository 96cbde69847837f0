import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {dayInWords, formatDate, formatRub, kopecksToInput, localDay, refundId} from '#/domain';
import {crewNamed} from '#/ledger/crews/crew-named';
import {acceptRepeated, hideFinding} from '#/ledger/dismissed-findings';
import {isBrigadeObject} from '#/ledger/crews/links';
import {cashCategoryLabel} from '#/ledger/labels';
import type {CashInput, CashOp} from '#/ledger/money/cash';
import {createCashOp} from '#/ledger/money/cash';
import {refundsAmong, returnToCustomer} from '#/ledger/money/refunds';
import {opLike, paidBefore} from '#/ledger/money/repeated';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useSave} from '#/ui/hooks/useSave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {purchaseRoute} from '#/widgets/forms/ask-about-bought';

/**
 * For the button that books a new operation. Where its like stands in the books already, or it looks like a
 * customer's money, received or given back, the user is asked first.
 */
export function useBookCash(): (input: CashInput) => void {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const book = useSave((write: (tx: Database) => void) => db.transaction(write));
  return input =>
    void attempt(() => {
      const create = (tx: Database) => void createCashOp(tx, input, seedDeps);
      // The second of two quick presses would find what the first has booked.
      if (closing.isBegun()) return book(create);
      const {op_date: date, object_id = null, amount} = input;
      const entry = {date, object_id, amount};
      const bookKnowing = (accept: (tx: Database) => void) => () =>
        book(tx => {
          create(tx);
          accept(tx);
        });
      const like = opLike(db, input) ?? paidBefore(db, input);
      if (like)
        return askAgain(
          like,
          bookKnowing(tx => acceptRepeated(tx, entry, seedDeps)),
        );
      if (
        input.kind === 'in' &&
        input.category === 'other' &&
        object_id &&
        !isBrigadeObject(db, object_id)
      ) {
        const payment = {...input, category: 'customer_payment'} as const;
        return askWhetherPaid(
          () => book(tx => void createCashOp(tx, payment, seedDeps)),
          () => book(create),
        );
      }
      const crew = input.category === 'other' && crewNamed(db, input.note ?? '');
      if (crew && input.kind === 'out') {
        const params = {crew: crew.id, amount: kopecksToInput(amount), date};
        const pay = () => {
          closing.begin();
          router.replace({pathname: '/team/reports', params});
        };
        return askWhetherPayout(crew.name, pay, () => book(create));
      }
      if (refundsAmong(db, [input]).length === 0) return book(create);
      askWhetherReturned(
        amount,
        () => book(tx => returnToCustomer(tx, input, seedDeps)),
        bookKnowing(tx => hideFinding(tx, refundId(entry), seedDeps)),
      );
    });
}

function askAgain(op: CashOp, book: () => void): void {
  const {id, category, amount, op_date, created_at, purchase_id} = op;
  const edit = {pathname: '/cash/new', params: {editId: id}} as const;
  const byHand = category === 'brigade_payout' ? '/team/reports' : edit;
  const route = purchase_id ? purchaseRoute(purchase_id) : byHand;
  appAlert(
    `Такая операция уже записана ${dayInWords(localDay(created_at))}`,
    [cashCategoryLabel(category), `от ${formatDate(op_date)}`, formatRub(amount)].join(' · '),
    [
      {
        text: 'Открыть операцию',
        onPress: () => router.push(route),
      },
      {text: 'Записать ещё раз', style: 'destructive', onPress: book},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}

function askWhetherPaid(pay: () => void, other: () => void): void {
  appAlert(
    'Это деньги заказчика?',
    'За работу, вперёд или на материал - это его оплата: «Прочее» его долг не уменьшит.',
    [
      {text: 'Да, оплата заказчика', onPress: pay},
      {text: 'Нет, прочее', onPress: other},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}

function askWhetherPayout(crew: string, pay: () => void, spend: () => void): void {
  appAlert(`Это выплата бригаде «${crew}»?`, 'Расход «Прочее» долг ей не уменьшит.', [
    {text: 'Да, внести выплатой', onPress: pay},
    {text: 'Нет, это расход', onPress: spend},
    {text: 'Отмена', style: 'cancel'},
  ]);
}

function askWhetherReturned(amount: Money, lower: () => void, spend: () => void): void {
  appAlert(
    'Это возврат заказчику?',
    `Примерно столько он заплатил вперёд. Если вернули ему ${formatRub(amount)}, уменьшу его платёж: с расходом аванс остался бы, и следующий отчёт посчитался бы оплаченным.`,
    [
      {text: 'Да, уменьшить платёж', onPress: lower},
      {text: 'Нет, это расход', onPress: spend},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
