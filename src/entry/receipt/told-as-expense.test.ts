/*
 * Checks that a sent bill stays matched when an expense typed by hand is later booked again from
 * its receipt. openBilled enters the expense, sends a report that charges it and sets a later
 * time. The receipt then goes through bookedInstead together with what spentBefore found, and
 * changedReports must come back empty. The first test varies what is printed on the paper; the
 * second follows one purchase through moves, deletion and restoring.
 */
import {expect, it} from 'vitest';
import {capitalized, extraLine} from '#/domain';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, getCashOp, listCashOps, updateCashOp} from '#/ledger/money/cash';
import {bookedInstead, spentBefore} from '#/ledger/money/paid-before';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {unbilledExpenses} from '#/reports/lines/expenses';
import {changedReports} from '#/reports/lines/report-changes';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {bookReceipt, expenseOf} from './post-receipt';

/**
 * Shared by the typed expense and every receipt here, so the two fall on the same day.
 */
const DAY = '2026-03-10';
/**
 * Starts after DAY, so neither the typed expense nor a receipt is dated within it.
 */
const APRIL = {from: '2026-04-01', to: '2026-04-05'};

/** An expense that was typed, and that the customer has been sent a bill for. */
function openBilled(note: string, rubles: number) {
  const books = openReportBooks();
  const {db, deps, site} = books;
  // Without the const assertion, kind and category would widen to plain strings.
  const op = {kind: 'out', category: 'other', op_date: DAY, object_id: site} as const;
  // Sums are given in rubles and stored in kopecks: 700 becomes 70000.
  const bill = (name: string, sum: number, period = MARCH) => {
    const lines = [extraLine(capitalized(name), 'усл', 1, sum * 100)];
    saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  };
  createCashOp(db, {...op, note, amount: rubles * 100}, deps);
  bill(note, rubles);
  // What a test does next is dated after the report was saved, as a later edit would be.
  deps.at('2026-04-06T09:00:00.000Z');
  // Holds the present sum of each report that no longer agrees with the books; an empty list means
  // that all still agree.
  return {...books, bill, changed: () => changedReports(db, site).map(({now}) => now)};
}

/**
 * One case: note and rubles describe the expense typed first, the rest describes the receipt that
 * arrives later.
 */
interface Told {
  note: string;
  rubles: number;
  /** What the paper has beside material. */
  printed: [name: string, rubles: number][];
  /**
   * Adds one material line of 100 rubles, which must not disturb the matching of the services.
   */
  goods?: boolean;
  /**
   * The receipt then has no object, while the typed expense still belongs to the site.
   */
  toWarehouse?: boolean;
  /** What then stands in the books, where that isn't just what is printed. */
  paid?: string[];
}

// In the first four cases the printed services add up to the typed sum, as 900 + 500 = 1400. In
// the last, each of the two costs the typed 700, so the sum alone can't tell which was billed, and
// both must stand apart afterwards.
it.each<[string, Told]>([
  [
    'a service alone',
    {note: 'вывоз мусора', rubles: 1500, printed: [['Вывоз строительного мусора', 1500]]},
  ],
  [
    'a service in several lines',
    {
      ...{note: 'вывоз мусора', rubles: 2000},
      printed: [
        ['Вывоз мусора на полигон', 1500],
        ['Работа грузчиков', 500],
      ],
      paid: ['Вывоз мусора на полигон, Работа грузчиков 2000'],
    },
  ],
  [
    'goods and their delivery',
    {note: 'доставка плитки', rubles: 700, goods: true, printed: [['Доставка', 700]]},
  ],
  [
    'goods with two services that were told in one sum',
    {
      ...{note: 'доставка и подъём', rubles: 1400, goods: true},
      printed: [
        ['Доставка', 900],
        ['Подъём на этаж', 500],
      ],
      paid: ['Доставка, Подъём на этаж 1400'],
    },
  ],
  [
    'goods for the warehouse, with two services of one sum',
    {
      ...{note: 'подъём плитки', rubles: 700, goods: true, toWarehouse: true},
      printed: [
        ['Доставка', 700],
        ['Подъём на этаж', 700],
      ],
    },
  ],
])('a bill goes on with the receipt of what it charges: %s', (_, told) => {
  const {note, rubles, printed, goods, toWarehouse} = told;
  // Unless a case says otherwise, every printed service stands as its own expense, such as
  // "Доставка 700".
  const {paid = printed.map(one => one.join(' '))} = told;
  const {db, deps, site, material, changed} = openBilled(note, rubles);
  const object_id = toWarehouse ? null : site;
  const receipt = {
    ...{doc_date: DAY, object_id},
    items: goods ? [{material_id: material(), qty: 1, price: 100_00}] : [],
    expenses: printed.flatMap(([name, sum]) =>
      expenseOf(name, sum * 100, {place: object_id, docDate: DAY}),
    ),
  };
  // The earlier expense has to be looked up before booking; the assertion means that each case
  // must find one.
  bookReceipt(db, bookedInstead(receipt, spentBefore(db, receipt)!), deps);
  // Operations tied to a purchase are its own payment, so only the expenses beside it are
  // compared.
  const standing = listCashOps(db).filter(one => !one.purchase_id);
  // Both sides are sorted, as the order of the operations is not what is checked.
  expect(standing.map(one => `${one.note} ${one.amount / 100}`).sort()).toEqual(paid.sort());
  expect(changed()).toEqual([]);
  // Nothing may be offered for charging again in the next period either.
  expect(unbilledExpenses(db, site, APRIL, [])).toEqual([]);
});

// Two services of 700 and 300 rubles stand beside the goods, each charged by a report of its own,
// which is why the lists below have two entries whenever the purchase is away.
it('a bill follows what was paid beside a purchase that moves away and back, goes and is restored', () => {
  const {db, deps, site, object, material, bill, changed} = openBilled('доставка плитки', 700);
  const place = {place: site, docDate: DAY};
  const items = [{material_id: material(), qty: 1, price: 100_00}];
  const expenses = [expenseOf('Доставка', 700_00, place), expenseOf('Подъём', 300_00, place)];
  const receipt = {doc_date: DAY, object_id: site, items, expenses: expenses.flat()};
  const paper = bookedInstead(receipt, spentBefore(db, receipt)!);
  const booked = createManualPurchase(db, paper, deps);
  bill('Подъём', 300, APRIL);
  const {id} = listCashOps(db).find(({note}) => note === 'Подъём')!;
  // Rewording the note after the bill went out must not break the tie between the two.
  updateCashOp(db, id, {...getCashOp(db, id), note: 'На пятый этаж'}, deps);
  expect(changed()).toEqual([]);

  // Gives back the id to use for the next step; the later calls go on with that one and not with
  // the id before it.
  const move = (purchase: string, object_id: string) =>
    updatePurchase(db, purchase, {doc_date: DAY, items, object_id}, deps);
  deps.at('2026-04-07T09:00:00.000Z');
  const moved = move(booked, object('Гараж'));
  // Both expenses have left the site along with the purchase, so each report now stands at zero.
  expect(changed()).toEqual([0, 0]);
  deps.at('2026-04-08T09:00:00.000Z');
  const back = move(moved, site);
  // Back on the site, the same expenses satisfy the same reports again, with no new bill.
  expect(changed()).toEqual([]);

  deps.at('2026-04-09T09:00:00.000Z');
  deletePurchase(db, back, deps);
  // Deletion takes the expenses beside the purchase too, so it looks to the reports just like the
  // move away.
  expect(changed()).toEqual([0, 0]);
  const deleted = listTrash(db, deps).find(({kind}) => kind === 'purchase')!;
  deps.at('2026-04-10T09:00:00.000Z');
  restoreFromTrash(db, deleted.id, deps);
  // Restoring must bring back the expenses with their ties to the reports, not merely the goods.
  expect(changed()).toEqual([]);
});
