import type {Database} from '#/db/database';
import {formatDate, formatRub, inLine} from '#/domain';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import {totalToStore} from '#/ledger/limits';
import type {CashOp} from '#/ledger/money/cash';
import {incomeFor} from '#/ledger/money/returned-goods';
import {askDespite} from '#/ui/dialogs/ask-despite';

export const incomeHead = ({amount, op_date, note}: CashOp): string =>
  inLine(`Приход ${formatRub(amount)} от ${formatDate(op_date)}`, note);

/** Goes on with the income that was the money for what went back, if the lowered purchase tells of it anew. */
export function askAboutIncome(
  db: Database,
  purchase: Purchase,
  {items}: Pick<PurchaseInput, 'items'>,
  goOn: (told?: CashOp) => void,
): void {
  const income = incomeFor(db, purchase, totalToStore(items));
  askDespite(
    'Деньги за возврат уже записаны?',
    income ? [`${incomeHead(income)}. С меньшей закупкой они посчитаются дважды.`] : [],
    {text: 'Это другие деньги', onPress: () => goOn()},
    {ways: [{text: 'Убрать приход', onPress: () => goOn(income)}]},
  );
}
