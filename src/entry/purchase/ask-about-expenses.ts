/*
 * Sorts the lines of a typed purchase into goods and expenses and asks which they are to be.
 * `save` is called at most once for an answer: with goods and expenses apart, or with all the
 * lines as they came. «Вернуться» calls nothing, so the form stays unsaved.
 */
import {lineAmount} from '#/domain';
import {expenseOf} from '#/entry/receipt/post-receipt';
import {isExpense} from '#/entry/receipt/receipt-lines';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import type {CashInput} from '#/ledger/money/cash';
import type {Material} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';

/** For a typed purchase: delivery has a card like all that is typed, and would lie on the warehouse for good. */
export function askAboutExpenses(
  lines: PurchaseLine[],
  bought: {place: string | null; docDate: string},
  materials: readonly Pick<Material, 'id' | 'name' | 'avg_price'>[],
  save: (items: PurchaseLine[], expenses: CashInput[]) => void,
): void {
  const cards = materials.filter(isExpense);
  const cardOf = (line: PurchaseLine) => cards.find(({id}) => id === line.material_id);
  // Goes by line, not by card: two lines of one card are two amounts.
  const beside = lines.flatMap(line => {
    const card = cardOf(line);
    return card ? {name: card.name, amount: lineAmount(line.qty, line.price)} : [];
  });
  // Nothing looks like an expense, so it saves at once, without a dialog.
  if (beside.length === 0) return save(lines, []);
  // May be empty when delivery was all that was typed; `save` has to cope with a purchase without
  // items.
  const goods = lines.filter(line => !cardOf(line));
  const expenses = beside.flatMap(({name, amount}) => expenseOf(name, amount, bought));
  const names = beside.map(({name}) => `«${name}»`).join(', ');
  appAlert('Это расход, а не материал?', `${names}: материалом это так и останется в остатках.`, [
    {text: 'Вернуться', style: 'cancel'},
    {text: 'Записать расходом', onPress: () => save(goods, expenses)},
    {text: 'Это материал', onPress: () => save(lines, [])},
  ]);
}
