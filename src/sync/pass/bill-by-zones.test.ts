/*
 * Follows a report from the device that made it to a second one and checks that its rooms,
 * quantities and agreed prices arrive unchanged. Work is entered with a note that comes back as
 * the zone of a report line, the report is created, and the first device syncs before the second,
 * since the second can only fetch what has already gone up. The expectations then read the second
 * database, partly through the recomputed lines and partly through the stored ones.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {storedLines} from '#/ledger/bills/stored-lines';
import {startLines} from '#/reports/lines/draft-lines';
import {linesAnew} from '#/reports/lines/report-changes';
import {createReport, liveReport, saveDraft, setReportSplitZones} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openSyncingBooks} from '../../../tests/sync/syncing-books';

/**
 * The last day matters: work dated 2026-04-06 in the tests falls one day after it and must not add
 * to the quantities.
 */
const PERIOD = {from: '2026-03-10', to: '2026-04-05'};

/** A lamp in each of two rooms, at prices that were agreed for the room, and a socket in one of them. */
async function openBill(isSplit: boolean) {
  const books = await openSyncingBooks();
  const {db, deps, site, priced, work} = books;
  const lamp = priced('Лампа', 100);
  for (const note of ['Кухня', 'Зал']) work(lamp, 1, '2026-03-10', {note});
  work(priced('Розетка', 300), 1, '2026-03-10', {note: 'Зал'});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  setReportSplitZones(db, id, isSplit, deps);
  // Prices go to lines by position. Split, that is the kitchen lamp 120, the hall lamp 90 and the
  // socket 300; unsplit there are only two lines, so the lamp gets 120, the socket 90, and 300
  // stays unused.
  const agreed = [120, 90, 300];
  const lines = linesAnew(db, liveReport(db, id)).map((line, i) => ({
    ...line,
    ...{price_billed: agreed[i]!, price_overridden: true, is_adjusted: true},
  }));
  saveDraft(db, id, {period: PERIOD, lines}, deps);
  const desk = await books.secondPhone();
  // A line without a zone reads as null, so that split and unsplit bills compare in the same
  // shape.
  const reads = (on: Database) =>
    linesAnew(on, liveReport(on, id)).map(({name, zone = null, qty_billed, price_billed}) => [
      ...[zone, name, qty_billed, price_billed],
    ]);
  return {...books, id, lamp, lines, desk, reads};
}

test.each([
  ['draft', false],
  ['sent bill', true],
])('a %s by rooms keeps them and their agreed prices on the other device', async (_, isSent) => {
  const {db, deps, id, lamp, lines, desk, reads, sync, work} = await openBill(true);
  // Another spelling of the same room, outside the period: the hall lamp must stay at 1, under the
  // name 'Зал'.
  work(lamp, 1, '2026-04-06', {note: 'зал'});
  if (isSent) sendReport(db, id, {period: PERIOD, lines, format: 'pdf'}, deps);
  for (const device of [{sync}, desk]) await device.sync();
  expect(reads(desk.db)).toEqual([
    ['Кухня', 'Лампа', 1, 120],
    ['Зал', 'Лампа', 1, 90],
    ['Зал', 'Розетка', 1, 300],
  ]);
  expect(reads(desk.db)).toEqual(reads(db));
  // Recomputed lines could get their rooms from the work alone, so the stored ones are checked as
  // well.
  expect(storedLines(desk.db, id).map(({zone}) => zone)).toEqual(['Кухня', 'Зал', 'Зал']);
});

test('a bill that is not split stays so there, also when work is done in a further room', async () => {
  const {lamp, desk, reads, sync, work, later} = await openBill(false);
  later(60);
  work(lamp, 1, '2026-03-11', {note: 'Ванная'});
  for (const device of [{sync}, desk]) await device.sync();
  // The lamps of all three rooms add up, 1 + 1 + 1 = 3, at the one agreed price.
  expect(reads(desk.db)).toEqual([
    [null, 'Лампа', 3, 120],
    [null, 'Розетка', 1, 90],
  ]);
});

test('a bill of one room is split once work is done in another', async () => {
  const books = await openSyncingBooks();
  const {db, deps, site, priced, work, later, sync} = books;
  const lamp = priced('Лампа', 100);
  work(lamp, 1, '2026-03-10', {note: 'Кухня'});
  // Nothing sets the split here, and just one room is known when the report is created; the second
  // room must bring it about.
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  later(60);
  work(lamp, 2, '2026-03-11', {note: 'Зал'});
  const desk = await books.secondPhone();
  for (const device of [{sync}, desk]) await device.sync();
  const rooms = linesAnew(desk.db, liveReport(desk.db, id)).map(line => line.zone);
  expect(rooms).toEqual(['Кухня', 'Зал']);
});

test('a room that is spelt otherwise later is still known on the other device', async () => {
  const books = await openSyncingBooks();
  const {db, deps, site, priced, work, sync} = books;
  const lamp = priced('Лампа', 100);
  for (const note of ['Четвёртая группа', 'Зал']) work(lamp, 1, '2026-03-10', {note});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  // Entered after the report, these name the fourth group with a figure. The stored line must take
  // on that spelling and still be one room, giving two zones and not three.
  for (const note of ['4 группа', '4 группа']) work(lamp, 1, '2026-04-06', {note});
  const desk = await books.secondPhone();
  for (const device of [{sync}, desk]) await device.sync();
  const rooms = storedLines(desk.db, id).map(({zone}) => zone);
  expect(rooms).toEqual(['4 группа', 'Зал']);
});
