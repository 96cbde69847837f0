/*
 * Checks what a cabinet page loaded before a change on the phone is told when it still asks for
 * something. Each entry of CORRECTIONS gathers the old page's commands, corrects the record
 * through the ledger's own functions, and gives the commands with the refusals due. The shared
 * test then sends them one by one and compares the whole books before and after, so a refusal must
 * leave no trace. The last test covers the opposite case, a purchase that is really deleted, where
 * the answer must say so.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {cashOps, purchasePhotos, writeoffs} from '#/db/schema/ledger';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {updateCashOp} from '#/ledger/money/cash';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {updateMove} from '#/ledger/stock/moves';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {everything} from '../../../../tests/books/books';
import type {CabinetBooks} from '../../../../tests/team/cabinet-books';
import {DAY, FILE, openCabinetBooks} from '../../../../tests/team/cabinet-books';

/**
 * The payload is kept as it was built before the correction, with the old ids and values.
 */
type Stale = [kind: string, payload: object];

/** Other lines, but the sum that the page has shown. */
function correctPurchase({db, deps, ids, cable}: CabinetBooks): string {
  // With the sum unchanged, a check of the total alone would miss this correction; the lines have
  // to tell.
  const {purchase, items, photos} = getPurchaseForEdit(db, ids.purchase)!;
  const lines = [
    {...items[0]!, qty: 19},
    {material_id: cable, qty: 1, price: 10_00},
  ];
  return updatePurchase(db, purchase.id, {...purchase, photo_uris: photos, items: lines}, deps);
}

/** What the old page may still ask of the purchase, its expense and its photo. */
function ofPurchase({db, ids, seen, house, pipe}: CabinetBooks): Stale[] {
  // Both rows are read while the purchase is uncorrected, so that their ids are those an old page
  // would hold. The expense is looked up by the purchase's first id.
  const photo = db.select().from(purchasePhotos).get()!;
  const expense = db.select().from(cashOps).where(eq(cashOps.purchase_id, ids.purchase)).get()!;
  const {kind, category, amount, op_date, object_id} = expense;
  const expected = {kind, category, amount, op_date, object_id, note: ''};
  const items = [{material_id: pipe, qty: 1, price: 1_00}];
  return [
    ['purchase_edit', {...seen.purchase, object_id: house, doc_date: DAY, items}],
    ['detach_photo', {entity: 'purchases', photo_id: photo.id}],
    ['cash_op_delete', {cash_op_id: expense.id, expected}],
  ];
}

/** Corrects a record, and gives what the page from before it asks, with the answer to each. */
const CORRECTIONS: Record<string, (books: CabinetBooks) => [Stale, answer: string][]> = {
  'a purchase': books => {
    // The commands must be gathered before the correction: afterwards this would no longer
    // describe the old page.
    const stale = ofPurchase(books);
    correctPurchase(books);
    return answered(stale, ['Закупка изменилась', 'Закупка изменилась', 'Операция изменилась']);
  },
  'a purchase that was split': books => {
    const {db, deps, ids, seen, garage} = books;
    const photo = {entity: 'purchases', record_id: ids.purchase, file_id: FILE};
    // Two more commands than for a plain correction, since after the split no single record can
    // take the place of the purchase.
    const stale: Stale[] = [
      ...ofPurchase(books),
      ['purchase_delete', seen.purchase],
      ['attach_photo', photo],
    ];
    // The split needs the id that the correction gives back, not the one the page knows.
    const now = correctPurchase(books);
    // An hour after the 09:00 that the test has set, so the split comes later than the correction.
    deps.at('2026-03-11T10:00:00.000Z');
    splitPurchase(db, now, [getPurchaseForEdit(db, now)!.items[0]!.id], garage, deps);
    return answered(stale, [
      ...['Закупка изменилась', 'Закупка изменилась', 'Операция изменилась'],
      ...['Закупка изменилась', 'Закупка изменилась'],
    ]);
  },
  'an output, with its material and photos': books => {
    const {db, deps, ids, house, line, cable, outputPhoto} = books;
    // The write-off booked with the output is picked up before updateOutput replaces the material.
    const used = db.select().from(writeoffs).where(eq(writeoffs.output_id, ids.output)).get()!;
    const {output, items, photos} = getOutputForEdit(db, ids.output)!;
    // The page still expects 18 of the cable, as sent below, while the corrected output uses 9.
    const writeoff = {material_id: cable, qty: 9};
    updateOutput(
      db,
      ids.output,
      {...output, items, photo_uris: photos, writeoffs: [writeoff]},
      deps,
    );
    // This write-off has no id of its own in the correction, yet its old page must hear that it
    // changed and not that it was deleted.
    const expected = {material_id: cable, object_id: house, qty: 18, for_date: null};
    const work = {object_id: house, work_date: DAY, items: [{object_work_id: line, qty: 1}]};
    return answered(
      [
        ['output_edit', {output_id: ids.output, ...work}],
        ['detach_photo', {entity: 'outputs', photo_id: outputPhoto}],
        ['writeoff_delete', {writeoff_id: used.id, expected}],
      ],
      ['Выработка изменилась', 'Выработка изменилась', 'Списание изменилось'],
    );
  },
  'a write-off': ({db, deps, ids, seen, cable, house}) => {
    // Only the one command that carries expected values is tried here, and likewise for the move
    // and the payment below.
    updateWriteoff(db, ids.writeoff, {material_id: cable, object_id: house, qty: 3}, deps);
    return answered([['writeoff_delete', seen.writeoff]], ['Списание изменилось']);
  },
  'a move': ({db, deps, ids, seen}) => {
    updateMove(db, ids.move, {...seen.move.expected, qty: 19}, deps);
    return answered([['stock_move_delete', seen.move]], ['Перемещение изменилось']);
  },
  'a payment': ({db, deps, ids, seen}) => {
    updateCashOp(db, ids.cashOp, {...seen.cash.expected, amount: 5}, deps);
    return answered([['cash_op_delete', seen.cash]], ['Операция изменилась']);
  },
};

/**
 * Pairs by position, so both lists must have the same length and order. Being a const below its
 * users is no trouble, as they run only once the tests do.
 */
const answered = (stale: Stale[], subjects: string[]): [Stale, string][] =>
  stale.map((command, index) => [
    command,
    `${subjects[index]} на телефоне - обновите страницу кабинета и повторите`,
  ]);

// Calling a corrected record deleted would lead the user to enter it a second time.
test.each(Object.entries(CORRECTIONS))(
  'what the phone has corrected is never called deleted: %s',
  async (_, correct) => {
    const books = openCabinetBooks();
    books.deps.at('2026-03-11T09:00:00.000Z');
    for (const [[kind, payload], answer] of correct(books)) {
      // Taken anew for each command, so a change is pinned on the command that made it.
      const before = everything(books.db);
      await expect(books.command(kind, payload), kind).rejects.toThrow(answer);
      expect(everything(books.db)).toEqual(before);
    }
  },
);

// The counterpart of the cases above: no later purchase stands here, so the photo's refusal must
// name the deletion.
test('a photo goes with its deleted purchase, and the answer says so', async () => {
  const books = openCabinetBooks();
  const {db, deps, ids, command} = books;
  // The second command of the list is detach_photo; the order in ofPurchase matters here.
  const [, [kind, payload]] = ofPurchase(books) as [Stale, Stale];
  deps.at('2026-03-11T09:00:00.000Z');
  deletePurchase(db, ids.purchase, deps);
  await expect(command(kind, payload)).rejects.toThrow('Закупка уже удалена');
});
