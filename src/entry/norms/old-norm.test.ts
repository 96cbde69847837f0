/*
 * Checks the dialog that follows a corrected norm, and what each answer does to work already
 * booked. openSlip builds the books: work done by a norm of 1, optionally billed, paid for and
 * followed by more work. Its correct function then saves a new quantity and raises the dialog.
 * Tests press a button through closeDialog, then compare the quantities written off, the routes
 * opened and the reports that count as changed.
 */
import {afterEach, expect, it, vi} from 'vitest';
import {createCashOp} from '#/ledger/money/cash';
import {listOutputs, getOutputDetails} from '#/ledger/output/outputs';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {startLines} from '#/reports/lines/draft-lines';
import {changedReports} from '#/reports/lines/report-changes';
import {createReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {openWorkBooks} from '../../../tests/books/work-books';
import {askAboutTaken} from './old-norm';

// The dialog outlives a single test, so each test has to close its own, or the next one would
// start with it on screen.
afterEach(() => {
  expect(currentDialog()).toBeNull();
});

/** Five boxes took 1 kg of gypsum each, for 0.1, and were billed; eight more were not. */
function openSlip({isBilled = true, isPaid = false, isMore = true} = {}) {
  const {db, deps, object, material, buy, workType, priced, work} = openWorkBooks();
  const [shop, gypsum, box] = [
    object('Магазин'),
    material({name: 'Алебастр', unit: 'кг'}),
    workType(),
  ];
  // Of these 20 kg the two outputs take 5 and 8, so 7 kg are left. That is ample for a smaller
  // norm and far too little for a norm of 10.
  buy(gypsum, 20, 24_20);
  const norm = {work_type_id: box, material_id: gypsum, qty_per_unit: 1};
  upsertNorm(db, norm, deps);
  const line = priced(shop, 250_00, box);
  const fit = (qty: number, work_date: string) =>
    work(shop, line, {
      work_date,
      items: [{object_work_id: line, qty}],
      writeoffs: [{material_id: gypsum, qty}],
    });
  fit(5, '2026-03-10');
  if (isBilled) {
    const period = {from: '2026-03-10', to: '2026-03-10'};
    const id = createReport(db, shop, days => startLines(db, shop, days), deps);
    sendReport(db, id, {period, lines: startLines(db, shop, period), format: 'pdf'}, deps);
  }
  if (isPaid) {
    const paid = {kind: 'in', category: 'customer_payment', op_date: '2026-03-11'} as const;
    // The payment equals the whole bill: 5 × 250_00 for the boxes and 5 × 24_20 for the gypsum
    // make 1371_00.
    createCashOp(db, {...paid, amount: 1371_00, object_id: shop}, deps);
  }
  if (isMore) fit(8, '2026-03-11');
  deps.at('2026-03-12T09:00:00.000Z');
  // Read before correct overwrites the norm, so it still carries the old quantity of 1 by which
  // the bookings are found.
  const [stored] = listNorms(db);
  const open = vi.fn();
  const correct = (qty_per_unit: number) => {
    const mended = {...norm, qty_per_unit};
    upsertNorm(db, mended, deps);
    // This attempt runs the write and reports success, so answers that go on to open a route do so
    // here.
    askAboutTaken(db, stored!, mended, {deps, attempt: write => (write(), true), open});
    return currentDialog()!;
  };
  // The later output comes first: the eight boxes stand before the five in the expected lists.
  const used = () => listOutputs(db).map(({id}) => getOutputDetails(db, id).writeoffs[0]!.qty);
  return {db, shop, open, correct, used};
}

const BILLED =
  '• отправленный отчёт за 10.03.2026 - 10.03.2026: 5 кг, станет 0,5 кг только с новой версией';

it.each([
  [
    {isBilled: false},
    ['• записанная работа: 13 кг, станет 1,3 кг'],
    'Исправить и списанное',
    [0.8, 0.5],
    0,
  ],
  [{}, ['• записанная работа: 8 кг, станет 0,8 кг', BILLED], 'Исправить и списанное', [0.8, 5], 0],
  [
    {},
    ['• записанная работа: 8 кг, станет 0,8 кг', BILLED],
    'Исправить и отправленный отчёт',
    [0.8, 0.5],
    1,
  ],
  [{isMore: false}, [BILLED], 'Исправить отправленный отчёт', [0.5], 1],
  [{isMore: false}, [BILLED], 'Оставить', [5], 0],
])(
  'a slip in a norm (%j) is found in %j and mended by «%s»',
  (books, places, text, used, opened) => {
    const slip = openSlip(books);
    const {id, message, buttons} = slip.correct(0.1);
    expect(message.replaceAll('\u00a0', ' ').split('\n')).toEqual(['«Алебастр»:', ...places]);
    closeDialog(
      id,
      buttons.find(button => button.text === text),
    );
    expect(slip.used()).toEqual(used);
    expect(slip.open).toHaveBeenCalledTimes(opened);
    // Opening the reports and changing one go together, so a single expected number serves both
    // checks.
    expect(changedReports(slip.db, slip.shop)).toHaveLength(opened);
  },
);

it('leaves alone what a customer has paid for', () => {
  expect(openSlip({isPaid: true}).correct(0.1).message).not.toContain('отчёт');
  closeDialog(currentDialog()!.id);
  // With the only work paid for, nothing is left to ask about and no dialog appears.
  expect(openSlip({isPaid: true, isMore: false}).correct(0.1)).toBeNull();
});

it('a slip in the new norm leads back to it', () => {
  const {correct, used, open} = openSlip({isBilled: false});
  const {id, title, buttons} = correct(10);
  expect(title).toBe('Проверьте норму');
  closeDialog(id, buttons[0]);
  // The first button only leads back to the norm, so both write-offs keep their old quantities.
  expect(used()).toEqual([8, 5]);
  expect(open).toHaveBeenCalledWith(expect.objectContaining({pathname: '/settings/norm'}));
});
