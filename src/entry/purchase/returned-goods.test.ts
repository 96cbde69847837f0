/*
 * Checks which questions are put to the user when the quantity, object or lines of a booked
 * purchase change, and how money and stock stand after the save. A test books a purchase, opens it
 * for editing, changes its lines in memory and hands them to an asking function with a callback
 * that saves. Where there is nothing to ask the callback runs at once; otherwise a dialog opens
 * and the callback waits for a button. The open dialog outlives the books of a test, so it is
 * closed after each one.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {purchases} from '#/db/schema/ledger';
import {sumKopecks} from '#/domain';
import {followingRecords} from '#/ledger/buying/following-records';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {getMaterialOrThrow, listMaterials} from '#/ledger/stock/materials';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';
import {askAboutFollowing, askAboutSplit, movedText} from './ask-about-following';
import {askAboutSum} from './ask-about-sum';
import {purchaseLines} from './purchase-form';
import {openPurchase as openForm, savePurchase} from './purchase-record';

// Vitest hoists this above the imports, so what they load gets the empty router. A test that led
// to navigation would fail on a missing method.
vi.mock('expo-router', () => ({router: {}}));

afterEach(() => {
  const dialog = currentDialog();
  if (dialog) closeDialog(dialog.id);
});

/** 100 kg were bought for the site, and 80 of them written off. */
function openPurchase() {
  const books = editBooks();
  const site = books.object('Дом');
  const purchase = books.buy(100, 45_00, site);
  books.writeOff(80, site);
  // Changes the quantity of the lines in memory while the books keep the old one, so the asking
  // functions can compare the two.
  const opened = (id: string, qty: number) => {
    const edited = getPurchaseForEdit(books.db, id)!;
    return {edited, items: edited.items.map(line => ({...line, qty}))};
  };
  return {...books, site, purchase, opened};
}

test('what went back to the shop lowers nothing that was used, and names the purchase as doubtful', () => {
  const {db, site, purchase, opened} = openPurchase();
  const {edited, items} = opened(purchase, 60);
  const next = {object_id: site, items};
  expect(followingRecords(db, edited, next)).toEqual([]);
  // Of 100 bought 80 are used, so 60 can't cover them. No following record changes with the
  // purchase, yet the save must wait for an answer; the callback throws so that a silent save
  // fails the test.
  askAboutFollowing(db, edited, next, () => {
    throw new Error('Saved without a question');
  });
  expect(currentDialog()?.title).toBe('Материал уже списан');
  expect(currentDialog()?.message).toContain('Вернули товар из другой закупки?');
});

test('of lines that are used up nothing is asked before they are refused another place', () => {
  const {db, deps, purchase, material, object, edit} = openPurchase();
  const pipe = {material_id: material({name: 'Труба'}), qty: 3, price: 100_00};
  const [line] = getPurchaseForEdit(db, purchase)!.items;
  const saved = getPurchaseForEdit(db, edit(purchase, {items: [line!, pipe]}))!;
  // Any name but «Труба» picks the lines that are not the pipe, because the comparison with its
  // material must then give false.
  const part = (name: string) => {
    const isMeant = name === 'Труба';
    const parted = saved.items.filter(one => (one.material_id === pipe.material_id) === isMeant);
    const ids = parted.map(({id}) => id);
    askAboutSplit(db, saved, ids, object('Дача'), deps, write => write());
  };
  part('Кабель');
  expect(currentDialog()?.message).toContain('уже израсходован');
  closeDialog(currentDialog()!.id);
  part('Труба');
  expect(currentDialog()).toBeNull();
  expect(getPurchaseForEdit(db, saved.purchase.id)).toBeNull();
});

test.each([
  ['the work stays', 'Дача', 'Увезли только остаток?'],
  ['the purchase stays, too', 'Дом', undefined],
])(
  "what a customer has brought isn't taken from the warehouse unasked once it is used: %s",
  (_, to, asked) => {
    const {db, cable, object, priced, work, buy, later} = editBooks();
    const sites: Record<string, string> = {Дом: object('Дом'), Дача: object('Дача')};
    const id = buy(30, 0, sites.Дом, {is_customer_supplied: true});
    later();
    // Of the 30 that the customer brought 10 are used here, so a move to «Дача» could take along
    // just the other 20. With «Дом» the object stays the same, and the save runs unasked.
    work(sites.Дом!, priced(sites.Дом!), {writeoffs: [{material_id: cable, qty: 10}]});
    const edited = getPurchaseForEdit(db, id)!;
    const save = vi.fn();
    askAboutFollowing(db, edited, {object_id: sites[to], items: edited.items}, save);
    expect(save).toHaveBeenCalledTimes(asked ? 0 : 1);
    if (asked) expect(currentDialog()?.message).toContain(asked);
  },
);

test.each([
  ['what it was before costs what it did', 100, null],
  ['any other amount is asked about', 120, 'Проверьте сумму'],
])('a purchase that was lowered by mistake and is raised again: %s', (_, qty, asked) => {
  const {db, purchase, edit, opened} = openPurchase();
  const lowered = edit(purchase, {}, {qty: 60});
  const {edited, items} = opened(lowered, qty);
  const saved: (typeof items)[] = [];
  askAboutSum(db, {edited}, items, listMaterials(db), lines => saved.push(lines));
  expect(currentDialog()?.title ?? null).toBe(asked);
  // Equality with [items] also proves that the save ran exactly once and with the very lines that
  // were passed in.
  expect(saved).toEqual(asked ? [] : [items]);
});

test.each([
  ['typed', undefined, 'Часть товара вернули?'],
  ['read from the return receipt', '0', null],
])('less of a photographed purchase is asked about where that was %s', (_, returned, asked) => {
  const {db, cable, purchase} = openPurchase();
  const read = {total: 4_500_00, items: [{name: 'Кабель', qty: 100, price: 45_00}]};
  db.update(purchases)
    .set({source: 'receipt_llm', llm_raw: JSON.stringify(read)})
    .run();
  // A return receipt gives '0' where a typed change gives undefined. The two must stay apart: a
  // check for truth would treat them alike and ask about both.
  const params = {editId: purchase, materialId: cable, qty: '90', returned};
  const opened = openForm(db, params, '2026-03-12')!;
  const lines = purchaseLines(opened.start.lines, false)!;
  const save = vi.fn();
  askAboutSum(db, opened, lines, listMaterials(db), save);
  expect(currentDialog()?.title ?? null).toBe(asked);
  expect(save).toHaveBeenCalledTimes(asked ? 0 : 1);
});

test.each([
  ['as much as it had cost', '90000', 80, 0],
  ['less', '70000', 80, 200_00],
  ['a sum that he hasn’t named', '0', 80, 0],
  ['what he has named for one of them', '35000', 80, 0],
  ['less, though nothing is taken off any more', '70000', 100, 0],
])('money falls by what the shop gave for returned goods: %s', (_, returned, left, kept) => {
  const {db, deps, cable, purchase, site, payments} = openPurchase();
  const spent = () => sumKopecks(payments().map(({amount}) => amount));
  const before = spent();
  const params = {editId: purchase, materialId: cable, qty: String(left), returned};
  const opened = openForm(db, params, '2026-03-12')!;
  const items = purchaseLines(opened.start.lines, false)!;
  savePurchase(db, opened, {doc_date: opened.date, object_id: site, items}, deps);
  // With 80 left, 20 at 45_00 went back, which is 900_00. If the shop gave 700_00 for them, 200_00
  // stays spent, so payments fall by 700_00. Zero means that no sum was named, and the full 900_00
  // comes off.
  expect(before - spent()).toBe((100 - left) * 45_00 - kept);
  expect(items).toMatchObject([{qty: left, price: 45_00}]);
});

test.each([
  ['had some of its own', 31, 'Уменьшить и перемещение?'],
  ['had nothing else', 0, null],
])('a purchase goes where its goods were moved already, and the warehouse %s', (_, own, asked) => {
  const {db, object, buy, move} = editBooks();
  const house = object('Дом');
  if (own > 0) buy(own, 100);
  const edited = getPurchaseForEdit(db, buy(20, 100))!;
  // The purchase went to the warehouse, which is null here, and its 20 were moved on to the house.
  // With 31 of its own the warehouse still holds 31 after that; without them it is empty.
  move(20, null, house);
  askAboutFollowing(db, edited, {object_id: house, items: edited.items}, () => undefined);
  expect(currentDialog()?.title ?? null).toBe(asked);
  // Whoever deletes it to enter it anew is told of the move, too.
  expect(movedText(db, edited) !== null).toBe(asked !== null);
});

// Six are bought and two go back. A write-off of two leaves 6 - 2 - 2 = 2, or 4 once the answer
// removes it as the same return. Three written off, or two used for a site, can't be that return,
// so nothing is asked.
test.each<[string, string | null, number, (books: EditBooks) => void]>([
  ['that return', 'Убрать списание', 4, ({writeOff}) => void writeOff(2)],
  ['other goods', 'Списано другое', 2, ({writeOff}) => void writeOff(2)],
  ['more than went back', null, 1, ({writeOff}) => void writeOff(3)],
  ['used for a site', null, 2, ({writeOff, object}) => void writeOff(2, object())],
])('what went back may have been written off by hand: %s', (_, answer, left, happens) => {
  const books = editBooks();
  const {db, deps, cable, buy, later} = books;
  const id = buy(6, 270_00);
  happens(books);
  later();
  const opened = openForm(db, {editId: id}, '2026-03-11')!;
  const edited = opened.edited!;
  const items = edited.items.map(line => ({...line, qty: 4}));
  const input = {doc_date: opened.date, items};
  askAboutFollowing(db, edited, input, following =>
    savePurchase(db, opened, input, deps, following),
  );
  const dialog = currentDialog();
  expect(dialog?.title).toBe(answer ? 'Возврат уже списан?' : undefined);
  // Without a dialog the save has run already, and there is no button to press.
  dialog?.buttons.find(({text}) => text === answer)?.onPress?.();
  expect(getMaterialOrThrow(db, cable).stock_qty).toBe(left);
});
