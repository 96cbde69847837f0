/*
 * Checks that prices typed into a bill outlive changes to the works and materials behind its
 * lines. openBill sets up a ledger and a draft with typed prices, and each test then renames or
 * merges something and reads the bill again. The lines are worked out anew from the ledger at
 * every reading, so the typed price has to find its line under the new name or card.
 */
import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {markAdjusted, overrideLinePrice} from '#/domain';
import {createWorkType, listWorkTypes, renameWorkType} from '#/ledger/prices/work-types';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {reportDraft, startLines} from '#/reports/lines/draft-lines';
import {getReportModel} from '#/reports/lines/period-model';
import {createReport, saveDraft} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {mergeMaterials} from './merge-materials';
import {mergeWorkTypes} from './merge-works';

/** 4 sockets at 350 ₽ and 3 m of cable at 50 ₽, which the customer is billed at 500 ₽ and 70 ₽. */
function openBill() {
  const books = openReportBooks();
  const {db, deps, site, priced, work, material, buy} = books;
  work(priced('Розетка', 350_00), 4);
  const cable = material({name: 'Кабель'});
  buy(cable, 10, 50_00);
  createManualWriteoff(
    db,
    {material_id: cable, qty: 3, object_id: site, for_date: '2026-03-10'},
    deps,
  );
  const bill = createReport(db, site, () => startLines(db, site, MARCH), deps);
  // Built afresh on each call, so lines, billed and dropped show the ledger as it is after a
  // change, not as it was when the bill was opened.
  const draft = () => {
    const {rows} = getReportModel(db, site, MARCH, deps.now());
    return reportDraft(db, site, MARCH, rows, bill);
  };
  const lines = () => draft().lines;
  // Prices are in kopecks: 500_00 is 500 ₽. Both differ from the ledger's 350 ₽ and 50 ₽, so a
  // lost typed price shows up at once.
  const typed = (line: ReportLine) =>
    overrideLinePrice(line, line.kind === 'work' ? 500_00 : 70_00);
  saveDraft(db, bill, {period: MARCH, lines: lines().map(typed)}, deps);
  const [socket] = listWorkTypes(db);
  return {
    ...{...books, bill, lines, cable, socket: socket!.id},
    dropped: () => draft().dropped,
    billed: () => lines().map(line => [line.name, line.qty_billed, line.price_billed / 100]),
  };
}

type Bill = ReturnType<typeof openBill>;

// The two names at the end of a row are what an unsent bill should show after the change; the test
// collects them into names.
test.each<[string, (bill: Bill) => void, work: string, material: string]>([
  [
    'the work is renamed',
    ({db, deps, socket}) => renameWorkType(db, socket, 'Розетка двойная', deps),
    ...(['Розетка двойная', 'Кабель'] as const),
  ],
  [
    'the work is merged into another',
    ({db, deps, socket}) => {
      const point = {name: 'Точка', unit: 'шт', default_price: 1} as const;
      // The work to keep goes first and the one to drop second. Their units must agree, or the
      // merge throws.
      mergeWorkTypes(db, createWorkType(db, point, deps), socket, deps);
    },
    ...(['Точка', 'Кабель'] as const),
  ],
  [
    'the material gets another name and unit',
    ({db, deps, cable}) => {
      const card = getMaterialOrThrow(db, cable);
      updateMaterial(db, cable, {...card, name: 'Провод', unit: 'пог. м'}, deps);
    },
    ...(['Розетка', 'Провод'] as const),
  ],
  [
    'the material is merged into another',
    ({db, deps, cable, material}) => mergeMaterials(db, material({name: 'ВВГ'}), cable, deps),
    ...(['Розетка', 'ВВГ'] as const),
  ],
])('a bill keeps its typed prices when %s, a sent one its words too', (_, change, ...names) => {
  // Each pass opens new books, because the change of the first would otherwise still be there in
  // the second.
  for (const isSent of [false, true]) {
    const bill = openBill();
    const {db, deps, lines, billed} = bill;
    // The lines are read before the change, so the version that is sent holds the old names.
    const version = {period: MARCH, lines: lines(), format: 'pdf'} as const;
    if (isSent) sendReport(db, bill.bill, version, deps);
    change(bill);
    const [work, material] = isSent ? ['Розетка', 'Кабель'] : names;
    expect(billed()).toEqual([
      [work, 4, 500],
      [material, 3, 70],
    ]);
  }
});

/**
 * Both works cost 350 ₽ in the ledger, with 4 sockets typed at 500 ₽ and 2 points. Typing 450 ₽
 * for the points gives 4 + 2 = 6 at 450. Setting the points to zero leaves the 4 sockets billed,
 * at the ledger's 350.
 */
const OF_TWO: [string, (point: ReportLine) => ReportLine, number[]][] = [
  ['keeps its typed price for both', point => overrideLinePrice(point, 450_00), [6, 450]],
  [
    'stays out of the bill, and takes no other with it',
    point => markAdjusted({...point, qty_billed: 0}),
    [4, 350],
  ],
];

test.each(OF_TWO)('of two merged works of one price, the kept one %s', (_, type, figures) => {
  const {db, deps, bill, socket, priced, work, lines, billed, dropped} = openBill();
  work(priced('Точка', 350_00), 2);
  // Only the point's line is changed here; the socket's keeps the 500 ₽ that openBill typed.
  const typed = lines().map(line => (line.name === 'Точка' ? type(line) : line));
  saveDraft(db, bill, {period: MARCH, lines: typed}, deps);
  const point = listWorkTypes(db).find(({name}) => name === 'Точка')!;
  mergeWorkTypes(db, point.id, socket, deps);
  expect(billed()[0]).toEqual(['Точка', ...figures]);
  // The dropped work's 500 ₽ gives way in both rows, and the draft has to report it rather than
  // lose it silently.
  expect(dropped()).toMatchObject([{price: 500_00}]);
});
