/*
 * Checks the object summary from the ledger up to its page and workbook. Records are made through
 * the ordinary ledger and report functions on test books, then the rows of one table are compared
 * by its name. Prices go in as kopecks and come out as rubles, and days follow Moscow time. Later
 * cases cover an empty object, a name full of awkward characters and the name of the file.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {objects} from '#/db/schema/ledger';
import {createCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {createMove} from '#/ledger/stock/moves';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {hideWorkType} from '#/ledger/trash/deletion';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport} from '#/reports/records/records';
import {acceptReport, sendReport} from '#/reports/sending/sent-reports';
import {expectRefused} from '../../../../tests/books/books';
import {openReportBooks} from '../../../../tests/books/report-books';
import {openMemberBooks} from '../../../../tests/team/member-books';
import {listOf, openStrictly} from '../../../../tests/workbooks/strict-workbook';
import {buildObjectSummary, summaryFileBase} from './object-summary';
import {renderObjectSummaryHtml} from './summary-page';
import {buildObjectSummaryXlsx} from './summary-workbook';

/** Already the first of April in Moscow. */
const NIGHT = '2026-03-31T22:30:00.000Z';

function openObject() {
  const books = openReportBooks();
  // The summary is built anew on each call, so `rows` sees whatever was booked before it. The
  // moment of the summary stays at NIGHT even when a test moves the clock of `deps`.
  const summary = () => buildObjectSummary(books.db, books.site, NIGHT);
  const rows = (name: string) => summary().tables.find(table => table.name === name)!.rows;
  return {...books, summary, rows};
}

test('the work stands day by day, and in total by name and price', () => {
  const {db, deps, priced, work, rows} = openObject();
  const [lamp, box] = [priced('Ящик', 20_050), priced('ёмкость', 100)];
  // Half of each, so one entry for the lamp on the 10th becomes two rows of other works.
  const lampAndBox = [lamp, box].map(id => ({object_work_id: id, qty: 0.5}));
  work(lamp, 2, '2026-03-12', {note: 'Кухня'});
  work(lamp, 1, '2026-03-10', {items: lampAndBox});
  // The new price applies from here on: work already entered keeps 200.50, and only the entry of
  // the 13th takes 300.
  setObjectWorkPrice(db, lamp, 30_000, deps);
  work(lamp, 1, '2026-03-13');
  deleteOutput(db, work(lamp, 7, '2026-03-13'), deps);
  // Hiding all work types must not remove recorded work or its names.
  for (const {id} of listWorkTypes(db)) hideWorkType(db, id, deps);

  // The 10th comes first although it was entered after the 12th. The deleted entry of 7 is absent.
  expect(rows('Выработка')).toEqual([
    ['10.03.2026', 'Ящик', 'шт', 0.5, 200.5, 100.25, null],
    ['10.03.2026', 'ёмкость', 'шт', 0.5, 1, 0.5, null],
    ['12.03.2026', 'Ящик', 'шт', 2, 200.5, 401, 'Кухня'],
    ['13.03.2026', 'Ящик', 'шт', 1, 300, 300, null],
  ]);
  // The quantities 2 and 0.5 at the old price join into 2.5 × 200.50 = 501.25, and the new price
  // keeps a row of its own. «ёмкость» precedes «Ящик», which plain order by character code would
  // turn round.
  expect(rows('Работы итог')).toEqual([
    ['ёмкость', 'шт', 0.5, 1, 0.5],
    ['Ящик', 'шт', 2.5, 200.5, 501.25],
    ['Ящик', 'шт', 1, 300, 300],
  ]);
});

describe('the material', () => {
  it('comes with its price, the customer’s without', () => {
    const {site, material, buy, rows} = openObject();
    const cable = material();
    buy(cable, 1.5, 3_333, site, {supplier: 'ЭТМ', doc_date: '2026-03-09'});
    buy(cable, 10, 0, site, {is_customer_supplied: true});
    // Bought for no object, so these 99 appear neither in its purchases nor in its stock.
    buy(cable, 99, 100);
    // 1.5 × 33.33 is 49.995, rounded to 50. The second row has no price or sum, only its owner.
    expect(rows('Приход материалов')).toEqual([
      ['09.03.2026', 'ЭТМ', 'Кабель', 'м', 1.5, 33.33, 50, 'Свой'],
      ['10.03.2026', null, 'Кабель', 'м', 10, null, null, 'Заказчика'],
    ]);
    expect(rows('Остатки')).toEqual([['Кабель', 'м', 1.5, 10]]);
  });

  it('is written off on the day of the work, else on its own, else on the local day of the entry', () => {
    const {db, deps, site, material, buy, priced, work, rows} = openObject();
    const cable = material();
    buy(cable, 100, 1_000, site);
    const socket = priced('Розетка', 100);
    const used = {writeoffs: [{material_id: cable, qty: 2}]};
    work(socket, 1, '2026-03-05', used);
    // Deleting the work takes its write-off out of the table too, so only one row of 2 remains.
    deleteOutput(db, work(socket, 1, '2026-03-06', used), deps);
    const writeOff = (qty: number, for_date?: string) =>
      createManualWriteoff(db, {material_id: cable, object_id: site, qty, for_date}, deps);
    writeOff(3, '2026-03-04');
    // With no day given, the write-off falls on the local day of its entry, which is already 1
    // April at this moment.
    deps.at(NIGHT);
    writeOff(4);
    expect(rows('Списание')).toEqual([
      ['01.04.2026', 'Кабель', 'м', 4, 0, 40],
      ['05.03.2026', 'Кабель', 'м', 2, 0, 20],
      ['04.03.2026', 'Кабель', 'м', 3, 0, 30],
    ]);
  });

  it('moves between named places, also those that were deleted', () => {
    const {db, deps, site, object, material, buy, rows} = openObject();
    const other = object('Баня');
    const cable = material();
    buy(cable, 10, 100);
    const move = {material_id: cable, qty: 2, move_date: '2026-03-11'};
    createMove(db, {...move, to_object_id: site}, deps);
    createMove(db, {...move, from_object_id: site, to_object_id: other}, deps);
    // Goes from the warehouse to the other place without touching this object, so it must not be
    // listed.
    createMove(db, {...move, to_object_id: other}, deps);
    // Marked as deleted directly in the table; the row above it in the ledger must still show
    // «Баня» by name.
    db.update(objects).set({deleted_at: deps.now()}).where(eq(objects.id, other)).run();
    expect(rows('Перемещения')).toEqual([
      ['11.03.2026', 'Кабель', 'м', 2, 'Склад', 'Дом'],
      ['11.03.2026', 'Кабель', 'м', 2, 'Дом', 'Баня'],
    ]);
  });

  it('that serves many objects costs its share', () => {
    const {db, deps, site, material, buy, rows} = openObject();
    // The drill costs 400 ₽ and serves four objects, so one use is charged 100 ₽.
    const drill = material({name: 'Бур', unit: 'шт', is_reusable: true, resource_objects: 4});
    buy(drill, 1, 40_000);
    createUse(db, {material_id: drill, object_id: site, use_date: '2026-03-11'}, deps);
    expect(rows('Многоразовое')).toEqual([['11.03.2026', 'Бур', 100]]);
  });
});

test('money and reports agree with the figures of the object', () => {
  const {db, deps, site, priced, work, rows} = openObject();
  const socket = priced('Розетка', 35_000);
  deps.at('2026-03-10T15:00:00.000Z');
  work(socket, 4, '2026-03-10');
  const makeReport = () => createReport(db, site, period => startLines(db, site, period), deps);
  deps.at(NIGHT);
  const sent = makeReport();
  // The sent report ends on 31 March although it is already 1 April locally, so the next draft
  // starts on 1 April.
  const period = {from: '2026-03-10', to: '2026-03-31'};
  const lines = startLines(db, site, period);
  sendReport(db, sent, {period, lines, format: 'pdf'}, deps);
  acceptReport(db, sent, deps);
  deps.at('2026-04-02T09:00:00.000Z');
  // This work stands only in a draft, so its 350 ₽ count as done but not reported.
  work(socket, 1, '2026-04-02');
  makeReport();
  const pay = (kind: 'in' | 'out', category: 'customer_payment' | 'other', amount: number) =>
    createCashOp(db, {kind, category, amount, object_id: site, op_date: '2026-04-02'}, deps);
  pay('in', 'customer_payment', 100_000);
  pay('in', 'other', 500);
  pay('out', 'other', 25_050);

  // The newest report stands first. A draft has an empty sum and no dates, while the accepted one
  // shows 1400 reported and 1000 paid.
  expect(rows('Отчёты')).toEqual([
    ['01.04.2026', '02.04.2026', 'Черновик', null, 0, '', ''],
    ['10.03.2026', '31.03.2026', 'Принят', 1400, 1000, '01.04.2026', '01.04.2026'],
  ]);
  expect(rows('Деньги')).toEqual([
    ['02.04.2026', 'Приход', 'Оплата заказчика', 1000, null],
    ['02.04.2026', 'Приход', 'Прочее', 5, null],
    ['02.04.2026', 'Расход', 'Прочее', 250.5, null],
  ]);
  // Rows without a sum are left out, and the rest are compared by title, whatever their order.
  const sums = rows('Сводка').filter(([, , sum]) => sum !== null);
  // Revenue is 1400 reported plus 350 unreported. The debt is 1400 − 1000 = 400: the other income
  // of 5 ₽ enters all receipts, 1005, but not the customer's payments.
  expect(Object.fromEntries(sums.map(([title, , sum]) => [title, sum]))).toEqual({
    'Выполнено работ по факту': 1750,
    'Выручка (отчёты и невыставленный факт)': 1750,
    'Отправлено заказчику': 1400,
    'Сделано без отчёта': 350,
    'Себестоимость списаний и использования': 0,
    'Бригадам (труд, по принятым записям)': 0,
    'Маржа по правилам приложения': 1750,
    'Получено от заказчика': 1000,
    'Долг заказчика (минус - аванс)': 400,
    'Все поступления ДДС': 1005,
    'Все расходы ДДС': 250.5,
  });
});

test("on an owner's object only what he has accepted counts as reported", () => {
  const {db, site, work} = openMemberBooks();
  work(10);
  // The figures are the first table. Nothing has been accepted yet, so the whole 540 stands as
  // awaiting the customer.
  const [figures] = buildObjectSummary(db, site, NIGHT).tables;
  expect(figures!.rows).toContainEqual(['Принято заказчиком по отчётам', null, 0]);
  expect(figures!.rows).toContainEqual(['Заказчик ещё не принял', null, 540]);
});

test('an object without records still has all its tables', () => {
  const {db, summary} = openObject();
  const empty = summary();
  // Only the table of figures has rows without any records; the other nine are empty but still
  // present.
  expect(empty.tables.map(({rows}) => rows.length)).toEqual([18, 0, 0, 0, 0, 0, 0, 0, 0, 0]);
  // Ten pieces mean the notice stands nine times, once for each empty table.
  expect(renderObjectSummaryHtml(empty).split('Нет записей')).toHaveLength(10);
  const parts = openStrictly(buildObjectSummaryXlsx(empty));
  const rows = listOf(parts.get('xl/worksheets/sheet10.xml')!, 'sheetData');
  // Row numbers in a sheet may have gaps; here the third row is left blank and not written at all.
  expect(rows.map(row => row.attributes.r)).toEqual(['1', '2', '4']);
  expectRefused(db, () => buildObjectSummary(db, 'gone', NIGHT), 'Объект не найден');
});

/**
 * Holds markup, a ready entity, two characters that XML 1.0 does not allow, and more letters than
 * the 32,767 an Excel cell can take.
 */
const HOSTILE = `</t><b>"&amp;' \ufffe\0 ${'ж'.repeat(40_000)}`;

test('no name breaks the page or the workbook', () => {
  const {db, deps, object, priced, work} = openReportBooks();
  const site = object(HOSTILE, {customer_name: HOSTILE});
  work(priced(HOSTILE, 12_345, 'шт', site), 0.125, '2026-03-10', {object_id: site});
  const summary = buildObjectSummary(db, site, deps.now());
  const page = renderObjectSummaryHtml(summary);
  expect(page).toContain('&lt;/t&gt;&lt;b&gt;&quot;&amp;amp;');
  expect(page).not.toMatch(/<b>|\0|\ufffe/);
  expect(page).toContain('<td class="number">123,45\u00a0₽</td>');

  const parts = openStrictly(buildObjectSummaryXlsx(summary));
  // Gives the style numbers of the cells in one row. `row` is an index among the rows that were
  // written, counted from 0, and not the sheet's own row number.
  const looksOf = (sheet: number, row: number) =>
    listOf(parts.get(`xl/worksheets/sheet${sheet}.xml`)!, 'sheetData')[row]!.children.map(
      cell => cell.attributes.s,
    );
  expect(looksOf(1, 9)).toEqual(['0', '0', '4']);
  expect(looksOf(2, 3)).toEqual(['0', '0', '3', '2', '2']);
});

test('the file is named after the object and the moment', () => {
  const name = 'Кв. 12 / корпус 3';
  const at = '2026-03-07T08:09:10.123Z';
  // A run of points, spaces and slashes becomes one underscore, and the moment keeps only its
  // digits, down to the milliseconds.
  expect(summaryFileBase({name, at, tables: []})).toBe('Сводка_Кв_12_корпус_3_20260307080910123');
});
