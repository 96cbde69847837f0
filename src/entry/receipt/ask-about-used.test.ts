/*
 * Asks about used material on test books and answers the dialog by the text of its button. In both
 * tests the material is written off with no purchase before it, so its stock is below zero, and
 * the receipt then brings a similar name. The cards have to be listed after the write-off, since
 * the question goes by the stock they carry.
 */
import {expect, test} from 'vitest';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {elsewhere} from '#/ledger/stock/elsewhere';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {openBooks} from '../../../tests/books/books';
import {receiptItem} from '../../../tests/server/receipts';
import {askAboutUsed} from './ask-about-used';
import {bookReceipt, receiptInput} from './post-receipt';
import type {ReceiptLine} from './receipt-lines';
import {receiptLines} from './receipt-lines';

test.each([
  ['Это он', true],
  ['Новый материал', false],
])('a new line like what was used before it came in is asked about once: %s', (answer, isIt) => {
  const {db, deps, material, object, buy} = openBooks();
  const used = material({name: 'Диф 25А', unit: 'шт'});
  buy(material({name: 'Розетка Legrand', unit: 'шт'}), 4, 300_00);
  createManualWriteoff(db, {object_id: object(), material_id: used, qty: 4}, deps);
  // Only the first name leads to a question: «Диф 25А» stands at minus 4, while «Розетка Legrand»
  // was bought and has 4 in stock, and «Пакет» resembles neither.
  const items = ['Диф АВДТ 25А', 'Розетка белая', 'Пакет'].map(name => receiptItem({name}));
  const cards = nameableMaterials(db);
  const targets: string[][] = [];
  askAboutUsed(receiptLines(items, cards, false), cards, lines => {
    targets.push(lines.map(({target}) => target));
  });
  const dialog = currentDialog()!;
  expect(dialog.message).toContain('на 4\u00a0шт больше, чем пришло');
  closeDialog(
    dialog.id,
    dialog.buttons.find(({text}) => text === answer),
  );
  // The callback ran once, with all three lines, and no second dialog followed: either answer
  // takes the line out of the search, by its new target or by the card it is unlike.
  expect([currentDialog(), targets]).toEqual([null, [[isIt ? used : 'new', 'new', 'new']]]);
});

test('what he has called a new material is no longer taken for the one that lacks its receipt', () => {
  const {db, deps, material, object} = openBooks();
  const used = material({name: 'Лист ГКЛ 12,5 мм', unit: 'м²'});
  createManualWriteoff(db, {object_id: object(), material_id: used, qty: 4}, deps);
  const items = [receiptItem({name: 'ГКЛ влагостойкий 12,5 мм', unit: 'м²'})];
  const book = (lines: readonly ReceiptLine[]) => {
    const entry = {supplier: '', docDate: '2026-03-09', place: null, fromCustomer: false, lines};
    bookReceipt(db, receiptInput(entry, 'document'), deps);
  };
  const cards = nameableMaterials(db);
  askAboutUsed(receiptLines(items, cards, false), cards, book);
  const dialog = currentDialog()!;
  closeDialog(
    dialog.id,
    dialog.buttons.find(({text}) => text === 'Новый материал'),
  );
  const lacking = listMaterials(db).find(({id}) => id === used)!;
  expect(elsewhere(db, null, lacking)).toBeNull();
});
