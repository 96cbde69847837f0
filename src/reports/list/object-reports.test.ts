/*
 * Checks what the lists of reports tell: the order of rows, the sum of a draft against that of its
 * own screen, and which drafts wait to be sent. Each test opens its own books, changes them and
 * reads the result back through the lists. Money is written in kopecks, so 350_50 is 350.50
 * roubles.
 */
import {expect, test, vi} from 'vitest';
import {reportTotals} from '#/domain';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {startLines} from '#/reports/lines/draft-lines';
import {billedLines} from '#/reports/lines/edited-lines';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {createReport, getReportHead, saveDraft} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportDesk} from '#/reports/session/task-runner';
import {allReportDrafts} from '#/server/attention/attention';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {openReportBooks} from '../../../tests/books/report-books';
import {listObjectReports, reportDrafts} from './object-reports';

const SENT = '2026-04-05T10:00:00.000Z';
const MARCH: [string, string] = ['2026-03-01', '2026-03-31'];
const APRIL: [string, string] = ['2026-04-01', '2026-04-30'];

test('the list shows drafts, then the latest periods, then the last sent', () => {
  const {db, object, report} = openBilledBooks();
  const site = object();
  // Sent on 1 April and edited on the 5th, so this is the one row that counts as edited.
  const early = report(site, MARCH, {sent_at: '2026-04-01T10:00:00.000Z', edited_at: SENT});
  const late = report(site, MARCH, {sent_at: '2026-04-02T10:00:00.000Z', format: 'pdf'});
  const april = report(site, APRIL, {sent_at: SENT});
  // Has an `edited_at` as well, but was never sent, so it must not count as edited. Its March
  // period doesn't put it below April either, as drafts come first.
  const draft = report(site, MARCH, {updated_at: '2026-04-03T10:00:00.000Z', edited_at: SENT});
  // A deleted report must not turn up, though its period is among the latest.
  report(site, APRIL, {deleted_at: SENT});
  const listed = listObjectReports(db, site);
  // Two sent reports share March: `late` went out on 2 April and `early` on the 1st, so the time
  // of sending decides between them.
  expect(listed.map(({id}) => id)).toEqual([draft, april, late, early]);
  expect(listed.map(({edited}) => edited)).toEqual([false, false, false, true]);
  expect(listed[0]).toMatchObject({status: 'draft', at: '2026-04-03T10:00:00.000Z'});
  expect(listed[2]).toMatchObject({
    status: 'sent',
    format: 'pdf',
    period: {from: '2026-03-01', to: '2026-03-31'},
  });
});

type Books = ReturnType<typeof openReportBooks> & {socket: string};

// Ten pieces at 350.50 make 3 505.00. A markup of 20 % brings that to 4 206.00, and so do two more
// pieces, as 12 × 350.50 is 4 206.00 too.
test.each<[string, (books: Books) => unknown, number]>([
  ['nothing', () => {}, 3_505_00],
  ['another markup', ({db, deps, site}) => setObjectMarkup(db, site, 'work', 20, deps), 4_206_00],
  ['more work', ({work, socket}) => work(socket, 2), 4_206_00],
])('after %s a draft lists with the sum of its screen, until it is sent', (_, change, sum) => {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  const socket = priced('Розетка', 350_50);
  work(socket, 10);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  // The books change after the draft was stored, so its stored total may be out of date and the
  // list has to work out the sum anew.
  change({...books, socket});

  const listed = () => listObjectReports(db, site).map(({billed}) => billed);
  // The desk wants the callbacks of a screen: `attempt` runs the write at once and reports
  // success, the rest do nothing.
  const [attempt, nothing] = [(write: () => void) => (write(), true), vi.fn()];
  const screen = {attempt, askToKeepEdits: nothing, tellChanged: nothing, closeLinks: nothing};
  const leaving = {leave: nothing, goBack: nothing};
  const desk = openReportDesk(db, {objectId: site, id}, deps, {...screen, ...leaving});
  const lines = billedLines(desk.session());
  expect(reportTotals(lines).billed).toBe(sum);
  // Both lists are read before the sending, while the report is still a draft.
  expect([...listed(), ...reportDrafts(db, site).map(({billed}) => billed)]).toEqual([sum, sum]);

  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  // One more piece after the sending must not reach the sum, as a sent report is listed with its
  // stored total.
  work(socket, 1);
  expect(listed()).toEqual([sum]);
});

type Change = (books: ReturnType<typeof openReportBooks>, output: string, draft: string) => unknown;

/**
 * Takes the whole output to another object, so the draft's site is left without work. The item
 * points at a priced work of the new object, which is why one is made there first.
 */
const moveAway: Change = ({db, deps, object, priced}, output) => {
  const object_id = object('Баня');
  const items = [{object_work_id: priced('Розетка', 350_50, 'шт', object_id), qty: 10}];
  updateOutput(db, output, {object_id, work_date: '2026-03-10', items, writeoffs: []}, deps);
};

// Each change comes after the draft was made from ten pieces of work. The flag tells whether
// something is still left to bill.
test.each<[string, boolean, Change]>([
  ['its work', true, () => {}],
  ['nothing, as its work was moved,', false, moveAway],
  ['nothing, as its work was deleted,', false, ({db, deps}, id) => deleteOutput(db, id, deps)],
  [
    'material alone',
    true,
    (books, ...rest) => {
      // Ten are bought and one is written off to the site, so that one is what remains to be
      // billed once the work has moved.
      const {db, deps, site: object_id, material, buy} = books;
      const material_id = material();
      buy(material_id, 10, 100);
      createManualWriteoff(db, {material_id, qty: 1, object_id}, deps);
      moveAway(books, ...rest);
    },
  ],
  [
    'a line that was typed',
    true,
    (books, output, draft) => {
      const {period_from: from, period_to: to} = getReportHead(books.db, draft)!;
      // Nothing in the books stands behind this line: its fact is zero and it is marked as
      // adjusted. Moving the work away therefore leaves it in the draft.
      const billed = {qty_billed: 1, price_billed: 500_00, price_fact: 0, is_adjusted: true};
      const lines = [{kind: 'work', name: 'Доставка', unit: 'шт', qty_fact: 0, ...billed} as const];
      saveDraft(books.db, draft, {period: {from, to}, lines}, books.deps);
      moveAway(books, output, draft);
    },
  ],
])('a draft that holds %s waits to be sent: %s', (_, waits, change) => {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  const output = work(priced('Розетка', 350_50), 10);
  const draft = createReport(db, site, period => startLines(db, site, period), deps);
  change(books, output, draft);
  // The drafts of the site and those of the whole database are counted together, so that the two
  // can't disagree on what waits.
  const found = [reportDrafts(db, site), allReportDrafts(db)].map(({length}) => length);
  expect(found).toEqual(waits ? [1, 1] : [0, 0]);
});
