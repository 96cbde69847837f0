/*
 * Work is entered or corrected after its bill went out, while a later bill has charged one price
 * for the room or the whole flat. openPricedLater sends both bills and returns helpers to add
 * plaster, correct an entry and read the results. The tests then check which reports ask for a new
 * version, and that billed, unbilled and revenue agree with that. The order of sending matters, so
 * the clock is moved on after each bill.
 */
import {expect, test} from 'vitest';
import type {Period, ReportLine} from '#/domain';
import {extraLine, inRoom, markAdjusted} from '#/domain';
import {getHomeMoney} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {applyObjectPrices} from '#/ledger/prices/object-price-list';
import {createReport, liveReport} from '#/reports/records/records';
import {sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {startLines} from './draft-lines';
import {changedReports, linesAnew, otherVersionsNotes} from './report-changes';

const FIRST = {from: '2026-04-01', to: '2026-04-05'};
const SECOND = {from: '2026-04-06', to: '2026-04-10'};
const APRIL = {from: '2026-04-01', to: '2026-04-30'};

/**
 * The room on this line limits what the price stands for; the one below has none and covers work
 * in any room, or in no room.
 */
const ofStudio = inRoom(extraLine('Студия под ключ', 'усл', 1, 33_000_00), 'Студия');
const ofFlat = extraLine('Квартира под ключ', 'усл', 1, 33_000_00);

/** Plaster is billed by the metre, 18 000 ₽ in two rooms, before a price is agreed and billed for the rest. */
function openPricedLater(price = ofStudio, rooms: (string | null)[] = ['Студия', 'Зал']) {
  const books = openReportBooks('2026-04-16T09:00:00.000Z');
  const {db, deps, site, priced, work} = books;
  const plastering = priced('Штукатурка', 600_00, 'м²');
  const plaster = (qty: number, note: string | null) => {
    return work(plastering, qty, FIRST.from, {note});
  };
  // 20 and 10 m² at 600 ₽ make 12 000 ₽ and 6 000 ₽, the 18 000 ₽ of the first bill.
  const [studio, hall] = [plaster(20, rooms[0]!), plaster(10, rooms[1]!)];
  const send = (period: Period, lines: readonly ReportLine[]) => {
    const id = createReport(db, site, () => [...lines], deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    return id;
  };
  const first = send(FIRST, startLines(db, site, FIRST));
  deps.at('2026-04-16T10:00:00.000Z');
  work(priced('Шпаклёвка', 300_00, 'м²'), 40, SECOND.from, {note: rooms[0]!});
  // The filler is listed with nothing billed, as the agreed price pays for it. The second bill is
  // thus 33 000 ₽, and both together 51 000 ₽.
  const covered = startLines(db, site, SECOND).map(line => markAdjusted({...line, qty_billed: 0}));
  const second = send(SECOND, [...covered, price]);
  deps.at('2026-04-16T11:00:00.000Z');
  return {
    ...{...books, plastering, plaster, studio, hall, first, second},
    // The note is the room, so a correction can move work as well as change its quantity. Each
    // item of the entry gets the same quantity.
    correct: (id: string, qty: number, note: string) => {
      const {items, output} = getOutputForEdit(db, id)!;
      const corrected = items.map(item => ({...item, qty}));
      updateOutput(db, id, {...output, items: corrected, writeoffs: [], note}, deps);
    },
    asked: () => changedReports(db, site).map(({now}) => now),
    money: () => {
      const {billed, unbilled} = getObjectFinance(db, site);
      return {billed, unbilled, revenue: getHomeMoney(db, APRIL).revenue};
    },
  };
}

type Books = ReturnType<typeof openPricedLater>;

// Taken alone, these changes would add 12 000 ₽, 13 000 ₽ at the new price, or 3 000 ₽ for 5 m²
// more. The last one moves 10 m² from hall to studio and leaves the total at 30 m².
test.each<[string, (books: Books) => void]>([
  ['comes late', ({plaster}) => void plaster(20, 'Студия')],
  [
    'comes late at another price',
    ({db, deps, plastering, plaster}) => {
      applyObjectPrices(db, [plastering], 650_00, deps);
      plaster(20, 'Студия');
    },
  ],
  ['was more', ({studio, correct}) => correct(studio, 25, 'Студия')],
  ['was done there and not in the hall', ({hall, correct}) => correct(hall, 10, 'Студия')],
])(
  'a bill by the metre stays as it is where work %s in a room that was priced since',
  (_, change) => {
    const books = openPricedLater();
    change(books);
    expect(books.asked()).toEqual([]);
    expect(books.money()).toEqual({billed: 51_000_00, unbilled: 0, revenue: 51_000_00});
  },
);

test.each([
  ['in a room', ['Студия', 'Зал']],
  ['without one', [null, null]],
])('late work %s belongs to a price for the whole flat that was billed since', (_, rooms) => {
  const {plaster, asked, money} = openPricedLater(ofFlat, rooms);
  plaster(20, rooms[0]!);
  expect(asked()).toEqual([]);
  expect(money()).toEqual({billed: 51_000_00, unbilled: 0, revenue: 51_000_00});
});

test('a new version asks for the late work of other rooms only, and later work changes nothing again', () => {
  const {db, deps, site, first, plaster, asked, money} = openPricedLater();
  plaster(20, 'Студия');
  plaster(5, 'Зал');
  // The studio's 20 m² fall under its price, but the hall's 5 m² add 3 000 ₽ to 18 000 ₽.
  expect(asked()).toEqual([21_000_00]);
  // The billed sum already includes the 3 000 ₽ still to be sent, so sending the new version
  // brings unbilled to 0 and leaves billed at 54 000 ₽.
  expect(money()).toEqual({billed: 54_000_00, unbilled: 3_000_00, revenue: 54_000_00});
  const lines = linesAnew(db, liveReport(db, first));
  sendReport(db, first, {period: FIRST, lines, format: 'pdf'}, deps);
  plaster(8, 'Студия');
  expect(asked()).toEqual([]);
  expect(money()).toEqual({billed: 54_000_00, unbilled: 0, revenue: 54_000_00});
  // The covered work must not turn up in the draft of a later period either.
  expect(startLines(db, site, {from: '2026-04-11', to: '2026-04-15'})).toEqual([]);
});

test('a measure that turns out smaller than billed still asks for a new version', () => {
  const {studio, correct, asked} = openPricedLater();
  correct(studio, 15, 'Студия');
  // The price for the room absorbs additions, not a shortfall: 15 m² and 10 m² at 600 ₽ come to 15
  // 000 ₽, less than the 18 000 ₽ charged.
  expect(asked()).toEqual([15_000_00]);
});

test('before the price goes out, its bill names only what it doesn’t stand for', () => {
  const {db, deps, site, second, plaster} = openPricedLater();
  // Withdrawn, the second bill is no longer sent, yet its studio price still keeps the 20 m² out
  // of the notes.
  withdrawReport(db, second, deps);
  plaster(20, 'Студия');
  expect(otherVersionsNotes(db, site, SECOND)).toEqual([]);
  plaster(5, 'Зал');
  expect(otherVersionsNotes(db, site, SECOND)).toEqual([expect.stringMatching(/ещё на 3\s000\s₽/)]);
});
