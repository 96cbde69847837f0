/*
 * A record is entered, deleted and entered again, and the search has to name the new one before
 * the old is restored. Work, purchases and expenses go through the same steps, each with its own
 * way of deleting. The last test sets the limit: regular purchases aren't taken for a repeat.
 */
import {expect, test} from 'vitest';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {everything} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {enteredAgain} from './entered-again';
import {listTrash} from './trash';

type Books = ReturnType<typeof openBooks>;

function openBooks() {
  const books = openWorkBooks();
  const {db, deps, object, material, priced, buy, work} = books;
  const [site, cable] = [object(), material()];
  const line = priced(site);
  const fuel = {kind: 'out', category: 'fuel', amount: 2_000_00, op_date: '2026-03-10'} as const;
  return {
    ...{db, deps},
    work: () => work(site, line, {items: [{object_work_id: line, qty: 54}]}),
    buy: (date = '2026-03-10') => buy(cable, 100, 93_25, site, {doc_date: date}),
    pay: () => createCashOp(db, fuel, deps),
  };
}

// The purchase is repeated with the next day's date, so a match doesn't need the same day.
test.each<[string, (books: Books) => string, typeof deleteOutput, (books: Books) => string]>([
  ['work', b => b.work(), deleteOutput, b => b.work()],
  ['a purchase', b => b.buy(), deletePurchase, b => b.buy('2026-03-11')],
  ['an expense', b => b.pay(), deleteCashOp, b => b.pay()],
])('%s that lies in the trash is found once it is entered again', (_, enter, drop, repeat) => {
  const books = openBooks();
  const {db, deps} = books;
  drop(db, enter(books), deps);
  const trashId = listTrash(db, deps)[0]!.id;
  // Brings the three kinds of answer to one form: a list of ids, or null when nothing was found.
  const found = () => {
    const {work, bought, paid} = enteredAgain(db, trashId, deps)!;
    return work?.records ?? bought?.purchases.map(({id}) => id) ?? (paid && [paid.id]) ?? null;
  };
  expect(found()).toBeNull();
  const again = repeat(books);
  // The search restores the record for a moment, so the whole books are compared to show that no
  // trace of it stays.
  const before = everything(db);
  expect(found()).toEqual([again]);
  expect(everything(db)).toEqual(before);
});

test('what is bought every week comes back without a question', () => {
  const books = openBooks();
  const {db, deps} = books;
  // The middle one is deleted; its neighbours are 7 days away on either side.
  const [, deleted] = ['2026-03-03', '2026-03-10', '2026-03-17'].map(day => books.buy(day));
  deletePurchase(db, deleted!, deps);
  expect(enteredAgain(db, listTrash(db, deps)[0]!.id, deps)?.bought).toBeNull();
});
