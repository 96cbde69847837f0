/*
 * Sends an edited report as a link, then checks that the debt in the books, the customer's page,
 * the standard spreadsheet and a filled blank come to the same sums. The edits are made on a copy
 * of the session, from which both the model for the customer and the lines for the books are
 * taken. The second case uses books of its own to check when purchases of one material at
 * different prices share a row.
 */
import {expect, test} from 'vitest';
import {extraLine, overrideLinePrice} from '#/domain';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {XLSX_TYPE} from '#/reports/documents/workbook/xlsx-type';
import {addLine, leaveOut} from '#/reports/editor/line-changes';
import {startLines} from '#/reports/lines/draft-lines';
import {billedLines} from '#/reports/lines/edited-lines';
import {createReport} from '#/reports/records/records';
import type {DeskScreen} from '#/reports/session/task-runner';
import {openReportDesk} from '#/reports/session/task-runner';
import type {ReportSession} from '#/reports/session/transitions';
import {billedModel} from '#/reports/session/transitions';
import {openReportBooks} from '../../../tests/books/report-books';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {ACT_MAPPING, actBlank, cellsOf} from '../../../tests/workbooks/act';
import {sendReportLink} from './report-links';

/** Two rooms and two materials; a work and a material are left out, and a discount is given. */
function editedReport() {
  const {db, deps, site, priced, work, material, buy} = openReportBooks();
  const [cable, glue] = [material(), material({name: 'Клей', unit: 'кг'})];
  for (const id of [cable, glue]) buy(id, 100, 33_33);
  const socket = priced('Розетка', 350_55);
  const writeoffs = [cable, glue].map(material_id => ({material_id, qty: 2.5}));
  work(socket, 1.5, '2026-03-10', {note: 'Кухня', writeoffs});
  work(priced('Штроба', 900_00, 'м'), 2, '2026-03-10', {note: 'Кухня'});
  work(socket, 3, '2026-03-11', {note: 'Спальня'});
  const id = createReport(db, site, period => startLines(db, site, period), deps);

  const {session} = openReportDesk(db, {objectId: site, id}, deps, {} as DeskScreen);
  // Each leaveOut gets the lines that the one before it gave, so both edits add up, starting from
  // a copy of the session's list.
  const kept = session()
    .lines.filter(({name}) => name === 'Штроба' || name === 'Клей')
    .reduce(leaveOut, [...session().lines]);
  const lines = addLine(kept, extraLine('Скидка', 'усл', 1, -100_50));
  return {db, deps, site, id, session: {...session(), lines, includeMaterials: true}};
}

/**
 * Roubles, in the order of the bill: the socket in two rooms, the discount, the cable. Two of them
 * need rounding: 1.5 × 350.55 = 525.825 gives 525.83, and 2.5 × 33.33 = 83.325 gives 83.33.
 */
const SUMS = [525.83, 1051.65, -100.5, 83.33];
/**
 * The sum of the rounded lines. Rounding only at the end would give 1560.30, a kopeck less than
 * the rows add up to.
 */
const TOTAL = 1560.31;

test('the page, the spreadsheet and the blank bill what the customer owes', async () => {
  const {db, deps, site, id, session} = editedReport();
  const standIn = testStandIn(deps);
  const {client, files} = await testPhone(standIn, {contents: {db, deps}});
  const model = billedModel(session)!;
  const file = (uri: string) => ({uri, name: uri, type: XLSX_TYPE});
  const content = {period: model.period, lines: billedLines(session)};
  const url = await sendReportLink(
    db,
    client,
    {...content, reportId: id, model, photo: file},
    deps,
  );
  // In kopecks, and owed from the sending on: the customer hasn't accepted anything yet.
  expect(getObjectFinance(db, site).debt).toBe(1_560_31);

  const page = await (await standIn.fetch(url)).text();
  // Takes the last cell of each matching table row, which has to stand on one line of the page
  // because the dot stops at a line break. "1 051,65" becomes 1051.65, and the typographic minus
  // of the discount becomes a plain one that Number can read.
  const sumsIn = (row: string) =>
    [...page.matchAll(new RegExp(`${row}.*>(.+)\\s₽</td></tr>`, 'g'))].map(([, sum]) =>
      Number(sum!.replace(/\s/g, '').replace('\u2212', '-').replace(',', '.')),
    );
  expect([sumsIn('<td class="no">'), sumsIn('"sum total"')]).toEqual([SUMS, [TOTAL]]);
  expect(page).not.toMatch(/Штроба|Клей/);

  const sheet = await cellsOf(await client.renderStandardXlsx(model));
  const rows = Array.from({length: 40}, (_, i) => sheet(`A${i + 1}`, `B${i + 1}`, `F${i + 1}`));
  // Only the lines of the bill have a number in column A, which keeps headings and the total out
  // of the comparison.
  expect(rows.filter(([number]) => typeof number === 'number').map(row => row[2])).toEqual(SUMS);
  expect(rows).toContainEqual([undefined, 'Итого', TOTAL]);

  files.set('act.xlsx', new Uint8Array(await actBlank()));
  const act = await cellsOf(await client.renderTemplate(file('act.xlsx'), ACT_MAPPING, model));
  // The empty F12 shows that no fifth line got into the blank.
  expect(act('F8', 'F9', 'F10', 'F11', 'F12', 'F20')).toEqual([...SUMS, undefined, TOTAL]);
});

test('sockets that cost more each week are one line for the customer where he pays one price', () => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks();
  const socket = material({name: 'Розетка', unit: 'шт'});
  for (const [qty, price] of [
    [6, 180_00],
    [8, 210_00],
  ] as const) {
    buy(socket, qty, price);
    // Writes off exactly what was just bought, so 6 pieces go with 180.00 and 8 with 210.00.
    work(priced(`Монтаж ${qty}`, 0), 1, '2026-03-10', {writeoffs: [{material_id: socket, qty}]});
  }
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {session} = openReportDesk(db, {objectId: site, id}, deps, {} as DeskScreen);
  const read = (lines: ReportSession['lines']) => {
    const model = billedModel({...session(), lines, includeMaterials: true})!;
    return [model.rows, model.used_materials!].map(rows =>
      rows.flatMap(({name, qty, price}) => (name === 'Розетка' ? [[qty, price]] : [])),
    );
  };
  const apart = [
    [6, 180_00],
    [8, 210_00],
  ];
  expect(read(session().lines)).toEqual([apart, apart]);
  // With one price for the customer, 6 and 8 become a single row of 14, in the bill and in the
  // list of used materials alike.
  const agreed = session().lines.map(line =>
    line.kind === 'material' ? overrideLinePrice(line, 220_00) : line,
  );
  expect(read(agreed)).toEqual([[[14, 220_00]], [[14, 220_00]]]);
});
