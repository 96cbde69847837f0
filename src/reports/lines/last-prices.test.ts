/*
 * Bills are sent from a set of test books, and the next period's lines are then compared with what
 * those bills charged. openTiling prepares one job with tiles in two rooms and returns a step that
 * runs atLastPrices on the lines of 3 March. The cases vary how the first bill changed the price
 * and expect either an offer or silence. The last test sends bills for several objects under a
 * moving clock and asks usualMarkup whose markup counts.
 */
import {expect, it} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, overrideLinePrice} from '#/domain';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createReport} from '#/reports/records/records';
import {acceptVerbally, saveSentReport, sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {leftOutBefore, startLines} from './draft-lines';
import {atLastPrices, lastBilledWork, usualMarkup} from './last-prices';

const at = (price: number) => (line: ReportLine) => overrideLinePrice(line, price);
const asListed = (line: ReportLine) => line;
const KITCHEN = {note: 'Кухня'};

/** Tiles at 1 500 ₽, of which some were laid on the first day and more on the third. */
function openTiling(agree: (line: ReportLine) => ReportLine) {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  const tiles = priced('Укладка плитки', 1_500_00, 'м²');
  const bill = (day: string, change = asListed, earlier: ReportLine[] = []) => {
    const period = {from: day, to: day};
    // The change is applied to the day's own lines; those carried over from before go in as they
    // are.
    const lines = [...startLines(db, site, period).map(change), ...earlier];
    const id = createReport(db, site, () => lines, deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
  };
  // Two rooms give the first bill two lines of the same work, so their prices can agree or differ.
  work(tiles, 10, '2026-03-01', KITCHEN);
  work(tiles, 4, '2026-03-01', {note: 'Холл'});
  bill('2026-03-01', agree);
  const next = () => {
    // The bills must end before this day, as lastBilledWork reads those whose last day is earlier
    // than from.
    const days = {from: '2026-03-03', to: '2026-03-03'};
    const lines = startLines(db, site, days);
    return {lines, found: atLastPrices(lines, lastBilledWork(db, site, days))};
  };
  return {...books, tiles, bill, next};
}

it('offers the price that was agreed in an earlier bill, and asks no more once it is taken', () => {
  const {db, deps, site, priced, work, tiles, bill, next} = openTiling(at(2_000_00));
  work(priced('Розетка', 350_00), 3, '2026-03-02');
  // Some had to be done again, for nothing.
  work(tiles, 1, '2026-03-02', KITCHEN);
  // The tiles are billed at 0 ₽ here. lastBilledWork skips such lines, so the 2 000 ₽ of 1 March
  // stays the last price.
  bill('2026-03-02', at(0));
  work(tiles, 6, '2026-03-03', {note: 'Санузел'});
  const {found} = next();
  expect(found?.text.replaceAll('\u00a0', ' ')).toBe(
    'В прошлом отчёте была другая цена: «Укладка плитки» - 2 000 ₽ за м², здесь 1 500 ₽.',
  );
  expect(found?.lines).toMatchObject([{qty_billed: 6, price_billed: 2_000_00}]);
  // Once the draft holds the taken price, its line is marked as overridden and atLastPrices passes
  // it by.
  createReport(db, site, () => found!.lines, deps, {from: '2026-03-03', to: '2026-03-03'});
  expect(next()).toMatchObject({lines: found!.lines, found: null});
});

it('offers it also after a bill that only charges a room which the first had left out', () => {
  const agreed = (line: ReportLine) => (line.zone === 'Холл' ? {...line, qty_billed: 0} : line);
  const {db, site, priced, work, tiles, bill, next} = openTiling(line =>
    agreed(at(2_000_00)(line)),
  );
  work(priced('Розетка', 350_00), 3, '2026-03-02');
  const left = leftOutBefore(db, site, {from: '2026-03-02'}).map(({line}) => line);
  bill('2026-03-02', asListed, left);
  work(tiles, 6, '2026-03-03', {note: 'Санузел'});
  expect(next().found?.lines).toMatchObject([{qty_billed: 6, price_billed: 2_000_00}]);
});

// What silences each case: an equal price leaves nothing to change, a gift is no billed price, and
// 1 billed against 10 m² measured fails qty_billed === qty_fact. A raised list gives price_fact 1
// 800 ₽ against 1 500 ₽. Kitchen at 2 000 ₽ and hall at 1 500 ₽ settle no single price for a third
// room.
it.each<[string, (line: ReportLine) => ReportLine, number | null]>([
  ['of the price list', asListed, null],
  ['typed as it stands on the list', at(1_500_00), null],
  ['that made a gift of it', at(0), null],
  ['for the whole of it', line => ({...at(15_000_00)(line), qty_billed: 1}), null],
  ['before the list was raised', at(2_000_00), 1_800_00],
  ['of one room only', line => (line.zone === 'Кухня' ? at(2_000_00)(line) : line), null],
])('asks nothing after a price %s', (_, agree, raised) => {
  const {db, deps, work, tiles, next} = openTiling(agree);
  if (raised) setObjectWorkPrice(db, tiles, raised, deps);
  work(tiles, 6, '2026-03-03', {note: 'Санузел'});
  expect(next().found).toBeNull();
});

it('names the markup of the last customer on a bill that has none', () => {
  const {db, deps, object} = openReportBooks();
  const [site, next] = [object('Дом'), object('Баумана')];
  const bill = (objectId: string, kind: 'work' | 'material', from: string) => {
    const line = {...extraLine('Кабель', 'м', 10, 100_00), kind};
    const period = {from, to: from};
    saveSentReport(db, {objectId, period, lines: [line], format: 'pdf'}, deps);
  };
  bill(site, 'material', '2026-03-01');
  expect(usualMarkup(db, next)).toBeNull();
  // The percentage is read from the object, so it counts although the bill went out before it was
  // set.
  setObjectMarkup(db, site, 'material', 15, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  // A week of chasing walls.
  bill(next, 'work', '2026-03-02');
  // The newest bill has no material line, so the search goes on to the one before. For the same
  // reason this object still counts as having had no material bill.
  expect(usualMarkup(db, next)).toEqual({name: 'Дом', percent: 15});
  // A neighbour has paid for a siphon at the door.
  deps.at('2026-04-07T09:00:00.000Z');
  const siphon = {...extraLine('Сифон', 'шт', 1, 420_00), kind: 'material' as const};
  const day = {from: '2026-03-03', to: '2026-03-03'};
  acceptVerbally(db, {objectId: object('Сосед'), period: day, lines: [siphon]}, deps);
  expect(usualMarkup(db, object('Сарай'))).toEqual({name: 'Дом', percent: 15});
  // An object with material on a sent bill of its own gets no suggestion.
  expect(usualMarkup(db, site)).toBeNull();
});
