/*
 * Checks that a tool told as returned is matched to the expense its purchase left, and that the
 * return stays open until that expense is deleted or lowered. The setup takes the purchase from a
 * spoken receipt through the form into the books, then tells returns a week later against the same
 * database. Each return gives the match it found and a step that ties its line to that expense,
 * after which closing the job can be tried before and after the expense changes.
 */
import {expect, test} from 'vitest';
import {createCashOp, deleteCashOp, listCashOps, updateCashOp} from '#/ledger/money/cash';
import {addReadJob, liveJob} from '#/ledger/jobs/jobs';
import {openForm} from '#/widgets/forms/form-state';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {openCorrections} from './corrected-purchase';
import {openJobReceipt} from './open-receipt';
import {closeCorrected, postJobReceipt, receiptInput} from './post-receipt';
import {keepCorrections, readReceipt} from './read-receipt';
import {returnedExpense} from './returned-expense';

const DRILL = 'Перфоратор';

/** A rotary hammer for 11 000 ₽, told on the second of March. */
function openTools() {
  const {db, deps, object} = openBooks();
  const site = object();
  const tell = (day: string, name: string, rubles: number, warnings: string[] = []) => {
    // The clock moves first, because the job takes its creation time from it.
    deps.at(`${day}T18:00:00.000Z`);
    const items = [receiptItem({name, qty: 1, price: rubles * 100})];
    const context = {kind: 'voice_receipt', object_id: site, ctx: {}} as const;
    const job = addReadJob(db, {created_at: deps.now()}, context, {...RECEIPT, items, warnings}, deps); // prettier-ignore
    const opened = openJobReceipt(job)!;
    return {job, opened, fields: openForm(readReceipt(db, opened), opened.day)!.fields};
  };
  const {job, opened, fields} = tell('2026-03-02', DRILL, 11_000);
  const input = receiptInput({...fields, docDate: opened.day}, opened.from);
  postJobReceipt(db, job.id, input, deps);
  const giveBack = (rubles: number, name = DRILL) => {
    // The item looks just like a purchase; only the warning tells that it is a return.
    const {job, opened, fields} = tell('2026-03-09', name, rubles, ['это возврат']);
    const line = fields.lines[0]!;
    const found = returnedExpense(db, line, opened.day);
    // Kept apart from the search, since it needs a match and some returns here find none.
    const begin = () => {
      const begun = {...line, corrects: {...line.corrects, expense: found!.op.id}};
      keepCorrections(db, job.id, {...fields, lines: [begun]}, deps);
      // A function, so that each call counts anew what is still open in the books.
      return () => openCorrections(db, [begun], [], opened.day).length;
    };
    return {job, found, begin};
  };
  return {db, deps, giveBack};
}

// Rubles go in, kopecks come out: 11 000 ₽ less 10 000 ₽ leaves 1_000_00. Without a sum the
// expense is still found, but what is left of it stays null.
test.each<[string, rubles: number, left: number | null]>([
  ['all of the money', 11_000, 0],
  ['a part of it', 10_000, 1_000_00],
  ['a sum that he doesn’t name', 0, null],
])('a tool that went back for %s lowers the expense that its purchase left', (_, rubles, left) => {
  const {giveBack} = openTools();
  expect(giveBack(rubles).found).toMatchObject({op: {note: DRILL, amount: 11_000_00}, left});
});

test('it lowers none of another tool, nor one that cost less than came back', () => {
  const {db, deps, giveBack} = openTools();
  expect(giveBack(11_000, 'Болгарка').found).toBeNull();
  expect(giveBack(15_000).found).toBeNull();
  // Its note has the drill's word and its date is nearer to the return, but 300 ₽ can't cover 11
  // 000 ₽ coming back.
  const bit = {kind: 'out', category: 'tools', amount: 300_00, note: 'Бур, перфоратор'} as const;
  createCashOp(db, {...bit, op_date: '2026-03-05'}, deps);
  expect(giveBack(11_000).found?.op.note).toBe(DRILL);
});

test.each(['deleted', 'lowered'])('a return is done once the expense is %s', how => {
  const {db, deps, giveBack} = openTools();
  const {job, found, begin} = giveBack(how === 'deleted' ? 11_000 : 10_000);
  const {op, left} = found!;
  const waiting = begin();
  // Closing too early must leave the job live, as the expense still stands at its old amount.
  closeCorrected(db, job.id, deps);
  expect([waiting(), liveJob(db, job.id)?.id]).toEqual([1, job.id]);
  if (how === 'deleted') deleteCashOp(db, op.id, deps);
  else updateCashOp(db, op.id, {...op, amount: left!}, deps);
  expect(waiting()).toBe(0);
  closeCorrected(db, job.id, deps);
  expect(liveJob(db, job.id)).toBeFalsy();
  // Nothing left is 0, which is falsy, so the deleted case expects an empty list.
  expect(listCashOps(db).map(({amount}) => amount)).toEqual(left ? [left] : []);
});
