/*
 * These tests cover a bill whose measured lines were all left out in favour of one agreed sum.
 * openBalcony builds and sends such a bill through a desk, then moves the clock on, so that each
 * test can record work late but dated inside the billed period. Late entries must neither change
 * the total nor count as unbilled, until the user puts a line back on the bill and keeps the edit.
 */
import {expect, test} from 'vitest';
import {extraLine, markAdjusted} from '#/domain';
import {agreedSumNote, sentReportWarning} from '#/ledger/bills/sent-report-warning';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {addLine, leaveOut, replaceLine} from '#/reports/editor/line-changes';
import {startLines} from '#/reports/lines/draft-lines';
import {storedForm, leftOutWarning} from '#/reports/lines/edited-lines';
import {changedReports} from '#/reports/lines/report-changes';
import {createReport, getReportHead} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import type {ReportDesk} from './task-runner';
import {openReportDesk} from './task-runner';

/**
 * Lines that are left out stay in the session with a billed quantity of zero, so they have to be
 * filtered here.
 */
const billed = (desk: ReportDesk) =>
  desk.session().lines.flatMap(({name, qty_billed}) => (qty_billed > 0 ? [name] : []));

/** Two sockets were done; the bill asks 18 000 ₽ for the whole balcony instead. */
function openBalcony() {
  const books = openReportBooks();
  const {db, deps, site, material, buy, priced, work} = books;
  const cable = material();
  buy(cable, 100, 70_00);
  const use = (qty: number) => ({writeoffs: [{material_id: cable, qty}]});
  const socket = priced('Розетка', 350_00);
  work(socket, 2);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const open = () => openReportDesk(db, {objectId: site, id}, deps, quietScreen());

  const draft = open();
  // Leaves out the lines one after another, each step working on the list that the last one gave.
  // The agreed sum is added after that, or it would be left out with them.
  const off = draft.session().lines.reduce(leaveOut, [...draft.session().lines]);
  const lines = addLine(off, extraLine('Балкон под ключ', 'усл', 1, 18_000_00));
  draft.tell({type: 'linesEdited', lines});
  draft.saveNow();
  const period = {from: '2026-03-10', to: '2026-04-05'};
  sendReport(db, id, {period, lines: storedForm(draft.session()), format: 'pdf'}, deps);
  // A day after sending, so what the tests record next is new to the sent report.
  deps.at('2026-04-06T09:00:00.000Z');
  return {...books, socket, use, id, open, head: () => getReportHead(db, id)!};
}

test('an agreed sum stands for what is entered late, until the user bills that', () => {
  const {db, site, socket, priced, work, use, open, head} = openBalcony();
  work(socket, 3, '2026-03-11', use(10));
  work(priced('Щит', 900_00), 1, '2026-03-11');
  expect(changedReports(db, site)).toEqual([]);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 18_000_00, unbilled: 0});
  expect(sentReportWarning(db, site, '2026-03-11')).toContain('она не изменится');
  expect(agreedSumNote(db, site, '2026-03-11')).toContain('эта работа в неё войдёт');

  const desk = open();
  expect(billed(desk)).toEqual(['Балкон под ключ']);
  // All that is left out, not only what came late: five sockets for 1 750 ₽, the panel for 900 ₽
  // and 10 of cable at 70 ₽ make 3 350 ₽.
  expect(leftOutWarning(desk.session())?.replaceAll('\u00a0', ' ')).toContain('убрано на 3 350 ₽');
  // The late panel is in the session although it is not billed, which is how the user can find it
  // and put it back.
  const panel = desk.session().lines.find(({name}) => name === 'Щит')!;
  const back = replaceLine(desk.session().lines, markAdjusted({...panel, qty_billed: 1}));
  desk.tell({type: 'linesEdited', lines: back});
  // Recorded while the panel is an unsaved edit. The reload has to keep that edit and still leave
  // the new lamp off the bill, so the total below is 18 000 ₽ and 900 ₽, without the 500 ₽.
  work(priced('Светильник', 500_00), 1, '2026-03-12');
  desk.reload();
  expect(billed(desk).sort()).toEqual(['Балкон под ключ', 'Щит']);
  desk.tell({type: 'editsKept'});
  expect(head().total_billed).toBe(18_900_00);
  // Now the bill does differ from what the customer holds: it is saved but has not gone out again.
  expect(changedReports(db, site)).toMatchObject([{isSaved: true}]);
});

test('a bill is no other to the customer for material that it leaves out', () => {
  const {db, site, socket, work, use, open, head} = openBalcony();
  work(socket, 3, '2026-03-11', use(10));
  const desk = open();
  // A copy of the same lines: an edit in form that changes nothing on the bill. Keeping it stores
  // the late work and cable as left out, and must not mark the report as edited.
  desk.tell({type: 'linesEdited', lines: [...desk.session().lines]});
  desk.tell({type: 'editsKept'});
  expect(head()).toMatchObject({edited_at: null, total_billed: 18_000_00});
  expect(changedReports(db, site)).toEqual([]);
});
