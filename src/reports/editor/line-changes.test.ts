/*
 * Tries the edits of a report's lines, some against a database of books and some on lines built in
 * memory. With the books, a test opens the draft, edits the list, and saves it if a later opening
 * should see the edit. The edits return new lists and leave their input alone, so a result can be
 * compared with the list it began from. followRoomPrices compares the lists before and after a
 * change, so its calls are chained, each starting from the result of the last.
 */
import {expect, it} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, factLines, markAdjusted, overrideLinePrice} from '#/domain';
import {createUse} from '#/ledger/stock/reusable';
import {addPeriodWork, removePeriodWork} from '#/reports/lines/additions';
import {reportDraft} from '#/reports/lines/draft-lines';
import type {EditedLine} from '#/reports/lines/edited-lines';
import {renewLines, withUid} from '#/reports/lines/edited-lines';
import {getReportModel} from '#/reports/lines/period-model';
import {reportForPeriod, saveDraft} from '#/reports/records/records';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {
  addLine,
  addWork,
  followRoomPrices,
  leaveOut,
  leaveOutWorks,
  replaceLine,
  takeOutWork,
  withoutLine,
} from './line-changes';

/**
 * Name, quantity in the books, quantity billed: «Розетка 2 5» is 2 recorded and 5 billed.
 */
const shown = (lines: readonly ReportLine[]) =>
  lines.map(({name, qty_fact, qty_billed}) => `${name} ${qty_fact} ${qty_billed}`);

/** A report of two sockets, opened anew by each `open`. */
function openReport() {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  const socket = priced('Розетка', 100_00);
  work(socket, 2);
  const id = reportForPeriod(db, site, MARCH, deps);
  // Reads the books and the saved draft each time, so edits that weren't saved don't appear in it.
  const open = () => {
    const {rows} = getReportModel(db, site, MARCH, deps.now());
    return reportDraft(db, site, MARCH, rows, id).lines.map(withUid);
  };
  const save = (lines: EditedLine[]) => saveDraft(db, id, {period: MARCH, lines}, deps);
  // Records the work in the books at once and returns its line; a list has it only after addLine
  // or addWork.
  const newWork = (objectWorkId: string, qty: number, note = '') =>
    addPeriodWork(
      db,
      {objectId: site, period: MARCH, objectWorkId, qty, markupPct: 0, note, zones: true},
      deps,
    );
  return {...books, socket, open, save, newWork};
}

it('work added here and taken back leaves the lines as they were', () => {
  const {db, deps, socket, priced, open, newWork} = openReport();
  const [line] = open();
  let lines = replaceLine([line!], {...line!, qty_billed: 5});
  lines = addLine(lines, newWork(socket, 3));
  lines = addLine(lines, newWork(priced('Щит', 900_00), 1));
  // The new sockets merge into the edited line, 2 + 3 in fact and 5 + 3 billed, while the other
  // work gets a line of its own.
  expect(shown(lines)).toEqual(['Розетка 5 8', 'Щит 1 1']);

  // The loop keeps walking the merged list although `lines` is reassigned inside it. The socket
  // line goes back to 2 and 5; the other has a fact of 1 - 1 = 0 and is dropped.
  for (const added of lines) {
    lines = takeOutWork(lines, added, removePeriodWork(db, added, deps));
  }
  expect(shown(lines)).toEqual(['Розетка 2 5']);
  expect(lines[0]).toMatchObject({uid: line!.uid, is_adjusted: true});
  // With output_ids left on it, the card would still offer to remove the line instead of switching
  // it out of the report.
  expect(lines[0]).not.toHaveProperty('output_ids');
  expect(shown(open())).toEqual(['Розетка 2 2']);
});

it('work added to a report split by zones keeps its zone and its price', () => {
  const {work, socket, open, save, newWork} = openReport();
  for (const note of ['Кухня', 'Зал']) work(socket, 1, '2026-03-10', {note});
  const zones = (lines: readonly ReportLine[]) =>
    lines.map(({zone, qty_billed, price_billed}) => [zone, qty_billed, price_billed]);

  // roomKey matches « кухня.» to «Кухня», so the 3 join the 1 already there under the existing
  // title.
  let lines = addWork(open(), newWork(socket, 3, ' кухня.'));
  // Work without a note joins the 2 sockets that openReport recorded, which makes 6 in «Без зоны».
  lines = addWork(lines, newWork(socket, 4));
  lines = addWork(lines, newWork(socket, 5, 'Двор'));
  lines = lines.map(line => (line.zone === 'Двор' ? overrideLinePrice(line, 150_00) : line));
  const billed = [
    ['Кухня', 4, 100_00],
    ['Зал', 1, 100_00],
    ['Без зоны', 6, 100_00],
    ['Двор', 5, 150_00],
  ];
  expect(zones(lines)).toEqual(billed);
  save(lines);
  // The order of lines after reopening isn't part of the check.
  expect(zones(open())).toEqual(expect.arrayContaining(billed));
});

it('a line never bills less than nothing', () => {
  const {socket, open, newWork} = openReport();
  const [line] = addLine(open(), newWork(socket, 3));
  const hardlyBilled = {...line!, qty_billed: 1};
  // The fact is 5 - 3 = 2, so the line stays; 1 - 3 would bill -2 and is held at 0.
  expect(shown(takeOutWork([hardlyBilled], hardlyBilled, 3))).toEqual(['Розетка 2 0']);
});

it('what the books have stays out of the report when it is opened again', () => {
  const {db, deps, site, material, buy, open, save} = openReport();
  const drill = material({name: 'Перфоратор', unit: 'шт', is_reusable: true, bill_price: 400_00});
  buy(drill, 1, 9_000_00);
  createUse(db, {material_id: drill, object_id: site, use_date: '2026-03-20'}, deps);
  const charged = addLine(open(), extraLine('Выезд', 'усл', 1, 500_00));
  expect(shown(charged)).toEqual(['Розетка 2 2', 'Перфоратор 1 1', 'Выезд 0 1']);

  // The drill has a fact of 1, so its line must be saved with 0 billed; without it, the books
  // would bring the drill back into the draft as billed.
  save(leaveOut(charged, charged[1]!));
  const again = open();
  expect(shown(again)).toEqual(['Розетка 2 2', 'Перфоратор 1 0', 'Выезд 0 1']);
  // The charge has no fact behind it, so leaving it out deletes the line.
  save(leaveOut(again, again[2]!));
  expect(shown(open())).toEqual(['Розетка 2 2', 'Перфоратор 1 0']);
});

it('a price for a room stands for its work as long as it is there', () => {
  const work = (name: string, zone: string) =>
    withUid(factLines([{name, zone, unit: 'м²', qty: 2, price: 500_00}])[0]!);
  const works = [
    work('Штукатурка', 'Спальня'),
    work('Покраска', 'спальня'),
    work('Плитка', 'Ванная'),
  ];
  const billed = (lines: readonly ReportLine[]) =>
    lines.flatMap(({kind, name, qty_billed}) => (kind === 'work' && qty_billed > 0 ? [name] : []));
  const price = withUid({...extraLine('Под ключ', 'усл', 1, 45_000_00), zone: 'Спальня'});

  const priced = followRoomPrices(works, [...works, price]);
  // Zones are compared by roomKey, so the price for «Спальня» also covers the work in «спальня».
  expect(billed(priced)).toEqual(['Плитка']);
  // Work put back by hand stays billed: its room had a price before this change and has one after
  // it, so the line is left alone.
  const beyond = followRoomPrices(priced, replaceLine(priced, works[1]!));
  expect(billed(beyond)).toEqual(['Покраска', 'Плитка']);
  // Moving the price frees one room and covers the other. «Покраска» was put back without a
  // qtyWithoutPrice, so it bills its fact of 2.
  const inOther = followRoomPrices(beyond, replaceLine(beyond, {...price, zone: 'Ванная'}));
  expect(billed(inOther)).toEqual(['Штукатурка', 'Покраска']);
  // Equality with the first list also means that no qtyWithoutPrice is left behind.
  expect(followRoomPrices(inOther, withoutLine(inOther, price.uid))).toEqual(works);
});

it('work stays out while the recorded price of its room is put off', () => {
  const lines = [
    {name: 'Плитка', qty: 20, price: 1_500_00, zone: 'Санузел'},
    {name: 'Санузел под ключ', qty: 1, price: 90_000_00, zone: 'Санузел'},
  ].map(row => withUid(factLines([{...row, unit: 'шт'}])[0]!));
  const [tiling, price] = lines as [EditedLine, EditedLine];
  const begun = leaveOut(lines, tiling);
  // asRecorded lets a price that is put off still count for its room. Otherwise the tiling would
  // seem to have lost its price and would bill its fact of 20 again.
  const waiting = followRoomPrices(begun, leaveOut(begun, price));
  expect(waiting.map(line => line.qty_billed)).toEqual([0, 0]);
  const priced = followRoomPrices(waiting, replaceLine(waiting, price));
  expect(priced.map(line => line.qty_billed)).toEqual([0, 1]);
});

it('takes out with works of an earlier bill the material that came with them', () => {
  const earlier = (name: string, zone: string, kind: ReportLine['kind']) => {
    const [line] = factLines(
      [{name, zone, unit: 'кг', qty: 1, price: 17_00, source_id: name}],
      kind,
    );
    // A source_id together with a fact of 0 marks a line of an earlier bill here; with no fact,
    // leaving it out removes it altogether.
    return withUid({...line!, qty_fact: 0});
  };
  const [plaster, bag, other] = [
    earlier('Штукатурка', 'Ванная', 'work'),
    earlier('Смесь', 'Ванная', 'material'),
    earlier('Смесь', 'Кухня', 'material'),
  ] as const;
  // The material in «Кухня» stays despite its equal name, since only rooms of the given works
  // count.
  expect(leaveOutWorks([plaster, bag, other], [plaster])).toEqual([other]);
});

it('work bills what it did before, once a price for its room is gone', () => {
  const work = (name: string, qty_billed: number) => {
    const [line] = factLines([{name, zone: 'Спальня', unit: 'м²', qty: 20, price: 500_00}]);
    return withUid(markAdjusted({...line!, qty_billed}));
  };
  // Of 20 in fact these bill 18, 0 and 20, so a return to the fact would be wrong for the first
  // two.
  const works = [work('Штукатурка', 18), work('Уборка', 0), work('Покраска', 20)];
  const price = withUid({...extraLine('Под ключ', 'усл', 1, 45_000_00), zone: 'Спальня'});
  const priced = followRoomPrices(works, [...works, price]);
  // Imitates lines read back without qtyWithoutPrice. renewLines has to carry it over from the
  // lines on the screen, or removing the price would bill 20 for all three.
  const stored = priced.map(({qtyWithoutPrice: _, ...line}) => line);
  const readAgain = renewLines(priced, stored);
  expect(followRoomPrices(readAgain, withoutLine(readAgain, price.uid))).toEqual(works);
});
