/*
 * Checks that a room switched off in a bill stays switched off after its record of work is
 * corrected, renamed or restored. Each case gets fresh books with two rooms alike in work,
 * quantity and price, so that only the room tells their lines apart. It stores the lines in a
 * report first, then changes the records, and at last compares the billed quantities by room.
 * Storing must come before the changes, since the lines are carried over from that state.
 */
import {expect, it} from 'vitest';
import {reports} from '#/db/schema/records';
import {markAdjusted} from '#/domain';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {createReport, saveDraft} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {startLines} from '#/reports/lines/draft-lines';
import {linesAnew} from '#/reports/lines/report-changes';

/** 20 m² of plaster in the kitchen and as many in the room, which the customer is not to pay. */
function openRooms({isSent}: {isSent: boolean}) {
  const {db, deps, site, priced, work} = openReportBooks();
  const plaster = priced('Штукатурка', 600_00, 'м²');
  // Keyed by the first name of the room, whatever it is called later; the value is the id of the
  // record that stands now.
  const recorded = new Map(
    ['Кухня', 'Комната'].map(note => [note, work(plaster, 20, '2026-03-10', {note})]),
  );
  deps.at('2026-04-06T09:00:00.000Z');
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const lines = startLines(db, site, MARCH).map(line =>
    line.zone === 'Комната' ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  if (isSent) sendReport(db, id, {period: MARCH, lines, format: 'pdf'}, deps);
  else saveDraft(db, id, {period: MARCH, lines}, deps);

  // The first change falls at 09:11, after the report of 09:00, and each further one a minute
  // later, so no two share a moment.
  let minute = 10;
  const later = () => deps.at(`2026-04-06T09:${(minute += 1)}:00.000Z`);
  return {
    work: (note: string, qty: number) => {
      later();
      work(plaster, qty, '2026-03-11', {note});
    },
    correct: (room: string, note: string, at?: string) => {
      if (at) deps.at(at);
      else later();
      const {items} = getOutputForEdit(db, recorded.get(room)!)!;
      const corrected = {object_id: site, work_date: '2026-03-10', items, writeoffs: [], note};
      // A correction gives back the id to go on with; a second correction of the same room has to
      // start from that one.
      recorded.set(room, updateOutput(db, recorded.get(room)!, corrected, deps));
    },
    deleteAndBringBack: (room: string) => {
      later();
      deleteOutput(db, recorded.get(room)!, deps);
      later();
      // Restoring gives an id as well, which replaces the deleted one for corrections that follow.
      recorded.set(room, restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps));
    },
    billed: () =>
      linesAnew(db, db.select().from(reports).get()!).map(line => [line.zone, line.qty_billed]),
  };
}

type Rooms = ReturnType<typeof openRooms>;

it.each<[string, (rooms: Rooms) => void, [string, number][]]>([
  [
    'both are renamed, the last first',
    ({correct}) => {
      correct('Комната', 'Спальня');
      correct('Кухня', 'Коридор');
    },
    [
      ['Спальня', 0],
      ['Коридор', 20],
    ],
  ],
  [
    'they were mistaken for each other',
    ({correct}) => {
      correct('Комната', 'Кухня');
      correct('Кухня', 'Комната');
    },
    [
      ['Кухня', 0],
      ['Комната', 20],
    ],
  ],
  [
    'one is corrected twice, and the other came back from the trash before',
    ({correct, deleteAndBringBack}) => {
      deleteAndBringBack('Кухня');
      correct('Комната', 'Зал');
      correct('Комната', 'Спальня');
      correct('Кухня', 'Коридор');
    },
    [
      ['Спальня', 0],
      ['Коридор', 20],
    ],
  ],
  [
    'another device had renamed both before, and tells of it after',
    ({correct}) => {
      // The clock is set back before the report of 09:00, though the call itself comes after its
      // lines were stored.
      correct('Комната', 'Спальня', '2026-04-06T08:00:00.000Z');
      correct('Кухня', 'Коридор', '2026-04-06T08:01:00.000Z');
    },
    [
      ['Спальня', 0],
      ['Коридор', 20],
    ],
  ],
  [
    'both turn out to be one',
    ({correct}) => {
      correct('Комната', 'Зал');
      correct('Кухня', 'Зал');
    },
    [['Зал', 20]],
  ],
  [
    'more is done in a renamed one',
    ({correct, work}) => {
      correct('Комната', 'Спальня');
      correct('Кухня', 'Коридор');
      // The new 5 m² fall in a room that was switched off under its former name, so it still bills
      // 0.
      work('Спальня', 5);
    },
    [
      ['Спальня', 0],
      ['Коридор', 20],
    ],
  ],
])('a room that the customer is not to pay stays so when %s', (_, happen, billed) => {
  // A draft and a sent report are stored by different calls; each gets its own books, so nothing
  // carries over from one to the other.
  for (const isSent of [false, true]) {
    const rooms = openRooms({isSent});
    happen(rooms);
    // As maps, the two are equal whatever the order of the lines.
    expect(new Map(rooms.billed() as [string, number][])).toEqual(new Map(billed));
  }
});
