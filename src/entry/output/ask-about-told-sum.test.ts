/*
 * Books a dictated day, reopens it with another quantity and looks at what `askAboutToldSum` does:
 * whether a dialog appears, and which totals reach `save`. The dialog is the real one, read
 * through `currentDialog`.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {amountOf, kopecksToInput} from '#/domain';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {openToldDays} from '../../../tests/books/told-days';
import {askAboutToldSum} from './ask-about-told-sum';

vi.mock('expo-router', () => ({router: {}}));

/**
 * In kopecks. For the twelve units told it makes 500 ₽ each, so ten units come to 5 000 ₽.
 */
const SUM = 6000_00;

// An open dialog outlives its test, and the cases that expect none would then find it.
afterEach(() => {
  const dialog = currentDialog();
  if (dialog) closeDialog(dialog.id);
});

/** Twelve sockets, which cost 300 ₽ each by the list, or twelve metres of a work that it got from the telling. */
function correct(
  told: object,
  {price, qty = 10, isNew = false}: {price?: string; qty?: number; isNew?: boolean},
) {
  const {db, deps, house, socket, dictate, book} = openToldDays();
  const works = [[isNew ? null! : socket, 12, told]] as [string, number, object][];
  const day = dictate('2026-03-10T17:00:00.000Z', works, [])();
  const [line] = day.start.items;
  const spoken = line!.spoken ?? 0;
  const added = {name: 'Короб', unit: 'м', price: spoken} as const;
  const work_match = isNew ? addObjectWork(db, house, added, deps) : socket;
  // The price is form text. By default it is the unit price from the telling; a case that passes
  // its own stands for a line that no longer keeps to the told sum.
  const items = [{...line!, work_match, price: price ?? kopecksToInput(spoken)}];
  book(day, {...day.start, items});
  const edited = getOutputForEdit(db, listOutputs(db)[0]!.id)!;
  // Gets one total per call of `save`, so an empty list means that nothing has been saved yet.
  const totals: number[] = [];
  const lines = edited.items.map(one => ({...one, qty}));
  askAboutToldSum(db, edited, lines, saved => totals.push(amountOf(saved)));
  return totals;
}

test.each([
  ['a sum', {amount: SUM}, {}],
  ['a sum that the answer has as a price', {spoken_price: SUM}, {}],
  ['a sum for new work', {amount: SUM}, {isNew: true}],
])('another volume of what was told with %s is asked about', (_, told, more) => {
  const totals = correct(told, more);
  const dialog = currentDialog()!;
  const message = dialog.message.replaceAll('\u00a0', ' ');
  expect(message).toContain('вы назвали 6 000 ₽ за всё, а теперь выходит 5 000 ₽.');
  expect(totals).toEqual([]);
  // Skips the first button and presses the other two in turn. Keeping the sum makes ten units cost
  // 600 ₽ each, 6 000 ₽ in all; saving anyway leaves 500 ₽ each, 5 000 ₽.
  for (const {onPress} of dialog.buttons.slice(1)) onPress?.();
  expect(totals).toEqual([SUM, 5000_00]);
});

// In each case the save goes through at once: 12 × 500 ₽, 10 × 500 ₽ and 10 × 300 ₽.
test.each([
  ['the same volume', {amount: SUM}, {qty: 12}, SUM],
  ['a price for one', {spoken_price: 500_00}, {}, 5000_00],
  ['a sum that gave way to the price list', {amount: SUM}, {price: '300'}, 3000_00],
])('nothing is asked about %s', (_, told, more, total) => {
  expect(correct(told, more)).toEqual([total]);
  expect(currentDialog()).toBeNull();
});
