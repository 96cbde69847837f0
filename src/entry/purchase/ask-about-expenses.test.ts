/*
 * Checks what becomes of delivery typed into a purchase: an expense, or a material if the user
 * says so. The tests go the way of the form, from typed lines through the question to the saved
 * purchase, and then look at the cash operations, the stock and the reading of a receipt. The
 * books are opened anew for each test, while the dialog is found through shared state, so a
 * question must be answered before the next purchase is typed.
 */
import {expect, test} from 'vitest';
import {cashOps} from '#/db/schema/ledger';
import {receiptLines} from '#/entry/receipt/receipt-lines';
import {listMaterials} from '#/ledger/stock/materials';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {livePurchases, openBooks} from '../../../tests/books/books';
import {receiptItem} from '../../../tests/server/receipts';
import {askAboutExpenses} from './ask-about-expenses';
import {purchaseInput, purchaseLines} from './purchase-form';
import {openPurchase, savePurchase} from './purchase-record';

const TODAY = '2026-03-10';

function openForm() {
  const books = openBooks();
  const {db, deps, material, object} = books;
  const place = object();
  const cards = {
    cement: material({name: 'Цемент', unit: 'шт'}),
    delivery: material({name: 'Доставка', unit: 'шт'}),
  };
  /** Types each at 500 ₽ and gives the answer, if anything is asked. */
  function buy(names: readonly (keyof typeof cards)[], answer: string, editId?: string) {
    // With `editId` the stored purchase is opened and corrected; without it a new one is begun.
    const opened = openPurchase(db, {objectId: place, editId}, TODAY)!;
    const lines = names.map((name, key) => {
      // Two at 500 ₽ make 1 000 ₽, which is the 1_000_00 kopecks that the tests expect for a line.
      return {key, material_id: cards[name], qty: '2', price: '500'};
    });
    const items = purchaseLines(lines, false)!;
    const head = {docDate: TODAY, fromCustomer: false};
    askAboutExpenses(items, {place, docDate: TODAY}, listMaterials(db), (goods, expenses) => {
      const input = purchaseInput({...opened.start, lines}, {...head, items: goods, expenses});
      savePurchase(db, opened, input, deps);
    });
    const dialog = currentDialog();
    // No dialog means that nothing was asked and `savePurchase` has already run inside the call
    // above.
    if (!dialog) return false;
    closeDialog(
      dialog.id,
      dialog.buttons.find(({text}) => text === answer),
    );
    return true;
  }
  // The last value tells whether the money is booked on the object of this form, not just that it
  // was spent.
  const spent = () =>
    db
      .select()
      .from(cashOps)
      .all()
      .map(({category, amount, object_id}) => [category, amount, object_id === place]);
  // Reads a receipt with the same name, to see whether the answer given for the typed purchase
  // holds there too.
  const onReceipt = () =>
    receiptLines([receiptItem({name: 'Доставка'})], listMaterials(db), false)[0]!.target;
  return {...books, ...cards, buy, spent, onReceipt};
}

// The first purchase gives two operations, one for cement and one for delivery. The second is
// delivery alone: it adds a third operation but no purchase, so one live purchase remains.
test('delivery in a typed purchase becomes its expense, as on a receipt', () => {
  const {db, delivery, card, buy, spent, onReceipt} = openForm();
  expect(buy(['cement', 'delivery'], 'Записать расходом')).toBe(true);
  expect(spent().sort()).toEqual([
    ['material', 1_000_00, true],
    ['other', 1_000_00, true],
  ]);
  expect([card(delivery)[0], onReceipt()]).toEqual([0, 'expense']);
  expect(buy(['delivery'], 'Записать расходом')).toBe(true);
  expect([spent().length, livePurchases(db).length]).toEqual([3, 1]);
});

// Cement alone raises no question. Delivery added in a later correction does, and is booked as an
// expense without coming into stock.
test('delivery that is forgotten in a purchase goes with it later', () => {
  const {db, delivery, card, buy, spent} = openForm();
  expect(buy(['cement'], '')).toBe(false);
  buy(['cement', 'delivery'], 'Записать расходом', livePurchases(db)[0]!.id);
  expect(card(delivery)[0]).toBe(0);
  expect(spent()).toContainEqual(['other', 1_000_00, true]);
});

// The second purchase is saved without a question and the stock holds 2 + 2 = 4. A receipt now
// points to the card itself instead of to an expense.
test('what is material all the same is asked about once', () => {
  const {delivery, card, buy, onReceipt} = openForm();
  expect(buy(['delivery'], 'Это материал')).toBe(true);
  expect(buy(['delivery'], '')).toBe(false);
  expect([card(delivery)[0], onReceipt()]).toEqual([4, delivery]);
});
