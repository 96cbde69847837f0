/*
 * Checks that a record entered without an object and corrected later to belong to one is neither
 * doubled nor lost when an older copy is restored. One phone enters and corrects the record and
 * sends its books; a new phone then takes the copy, signs in and syncs, and both must tell the
 * same story. Quantities and sums are compared rather than ids, since a correction may put a new
 * row in place of the old one.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import type {Restore} from '../../../../tests/backup/copies';
import {takeCopy} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../../../tests/sync/syncing-phone';

const DAY = '2026-03-10';

async function stocked() {
  const books = await openSyncingBooks();
  const {db, deps, site, material, later} = books;
  const material_id = material();
  const lines = (qty: number) => ({doc_date: DAY, items: [{material_id, qty, price: 100}]});
  createManualPurchase(db, {...lines(50), object_id: null}, deps);
  later(60);
  const expense = {kind: 'out', category: 'other', amount: 700, op_date: DAY} as const;
  const used = {material_id, qty: 4};
  /** Each enters a record without an object, and gives what corrects it. */
  const enter = {
    purchase: () => {
      const id = createManualPurchase(db, {...lines(10), object_id: null}, deps);
      // The default applies while the caller has no id yet and passes undefined, as in the first
      // round below; after that it must pass the id that the last correction gave.
      return (old = id, object_id: string | null) =>
        updatePurchase(db, old, {...lines(10), object_id}, deps);
    },
    expense: () => {
      const id = createCashOp(db, {...expense, object_id: null}, deps);
      return (old = id, object_id: string | null) =>
        updateCashOp(db, old, {...expense, object_id}, deps);
    },
    'write-off': () => {
      const id = createManualWriteoff(db, {...used, object_id: null}, deps);
      return (old = id, object_id: string | null) =>
        updateWriteoff(db, old, {...used, object_id}, deps);
    },
  };
  const live = (of: Database, columns: string, table: string) =>
    column(of, `SELECT ${columns} FROM ${table} WHERE deleted_at IS NULL ORDER BY 1`);
  // Sorted values make a double visible: a purchase of 10 at 100 beside the first 50 gives [1000,
  // 5000] as bought, and a predecessor left standing would give [1000, 1000, 5000].
  const story = (of = db) => ({
    stock: [null, site].map(place => placeQty(of, material_id, place).own),
    money: live(of, 'amount', 'cash_ops'),
    bought: live(of, 'total', 'purchases'),
    lines: live(of, 'qty', 'purchase_items'),
    used: live(of, 'qty', 'writeoffs'),
  });
  async function expectAfterRestore(restore: Restore): Promise<void> {
    // The corrections must reach the server first, or the phone would have nothing to measure the
    // copy against.
    await books.sync();
    const phone = await syncingPhone(books.standIn);
    restore(phone.db);
    await phone.signIn(OWNER);
    expect(await phone.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    expect(story(phone.db)).toEqual(story());
  }
  return {...books, enter, expectAfterRestore};
}

const KINDS = ['purchase', 'expense', 'write-off'] as const;

test.each(KINDS.flatMap(kind => [0, 1, 2].map(copied => [kind, copied] as const)))(
  'a record that is given an object stands once after a restore: %s, copied after %i corrections',
  async (kind, copied) => {
    const {db, site, enter, later, expectAfterRestore} = await stocked();
    const correct = enter[kind]();
    let id: string | undefined;
    let restore = takeCopy(db);
    // With copied = 1 the copy is taken again after the first round alone, so it holds a corrected
    // record still without an object; with 0 it stays at the state before both rounds, and with 2
    // it already names the site.
    for (const [i, object] of [null, site].entries()) {
      later(3600);
      id = correct(id, object);
      if (i < copied) restore = takeCopy(db);
    }
    await expectAfterRestore(restore);
  },
);

test('so does one that had been deleted and brought back before', async () => {
  const {db, deps, site, enter, later, expectAfterRestore} = await stocked();
  const correct = enter.expense();
  const restore = takeCopy(db);
  // Looked up anew at each step, so that nothing here counts on the id outliving the trash.
  const standing = () =>
    column(db, 'SELECT id FROM cash_ops WHERE amount = 700 AND deleted_at IS NULL')[0]!;
  later(3600);
  deleteCashOp(db, standing(), deps);
  later(3600);
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  later(3600);
  correct(standing(), site);
  await expectAfterRestore(restore);
});
