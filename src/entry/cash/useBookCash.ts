import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {dayInWords, formatDate, formatRub, localDay} from '#/domain';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {cashCategoryLabel} from '#/ledger/labels';
import type {CashInput, CashOp} from '#/ledger/money/cash';
import {createCashOp} from '#/ledger/money/cash';
import {opLike} from '#/ledger/money/repeated';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {useSave} from '#/ui/hooks/useSave';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** For the button that books a new operation: where its like stands in the books already, the user is asked first. */
export function useBookCash(): (input: CashInput) => void {
  const db = useWorkspaceDb();
  const closing = useClosing();
  const book = useSave((input: CashInput, isAgain: boolean) =>
    db.transaction(tx => {
      createCashOp(tx, input, seedDeps);
      const {op_date: date, object_id = null, amount} = input;
      if (isAgain) acceptRepeated(tx, {date, object_id, amount}, seedDeps);
    }),
  );
  return input =>
    void attempt(() => {
      // The second of two quick presses would find what the first has booked.
      const like = closing.isBegun() ? null : opLike(db, input);
      if (like) ask(like, () => book(input, true));
      else book(input, false);
    });
}

function ask({id, category, amount, op_date, created_at}: CashOp, book: () => void): void {
  appAlert(
    `Такая операция уже записана ${dayInWords(localDay(created_at))}`,
    [cashCategoryLabel(category), `от ${formatDate(op_date)}`, formatRub(amount)].join(' · '),
    [
      {
        text: 'Открыть операцию',
        onPress: () => router.push({pathname: '/cash/new', params: {editId: id}}),
      },
      {text: 'Записать ещё раз', style: 'destructive', onPress: book},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
