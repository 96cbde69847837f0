/*
 * Checks that a record deleted after a copy was made can be brought back from the trash once that
 * copy is restored. The restored books show what the copy had until a sync tells them of the
 * deletion, and from then on the trash has to offer the record.
 */
import {expect, test} from 'vitest';
import {takeCopy} from '../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../tests/sync/syncing-books';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';

type Books = Awaited<ReturnType<typeof openSyncingBooks>>;

// Each entry makes one record and returns the way to delete it, so the body can do that after the
// copy whatever the table.
test.each<[table: string, enter: (books: Books) => () => void]>([
  [
    'cash_ops',
    ({db, deps, site}) => {
      const expense = {kind: 'out', category: 'fuel', amount: 500, op_date: '2026-03-10'} as const;
      const id = createCashOp(db, {...expense, object_id: site}, deps);
      return () => deleteCashOp(db, id, deps);
    },
  ],
  [
    'purchases',
    ({db, deps, site, buy, material}) => {
      const id = buy(material(), 10, 100, site);
      return () => deletePurchase(db, id, deps);
    },
  ],
  [
    'outputs',
    ({db, deps, work, priced}) => {
      const id = work(priced('Розетка', 300), 4, '2026-03-10');
      return () => deleteOutput(db, id, deps);
    },
  ],
])(
  'of %s the trash brings back what the account deletes in a restored copy',
  async (table, enter) => {
    const books = await openSyncingBooks();
    const {db, deps, sync, later} = books;
    const live = () => column(db, `SELECT id FROM ${table} WHERE deleted_at IS NULL`).length;
    const remove = enter(books);
    // The account must know the record before the copy is made, since the later deletion comes
    // back from there.
    await sync();
    const restore = takeCopy(db);
    later(60);
    remove();
    await sync();

    restore();
    expect([live(), listTrash(db, deps)]).toEqual([1, []]);
    await sync();
    // One deletion must give one line in the trash, so the others have to be empty.
    const [line, ...others] = listTrash(db, deps);
    expect([live(), others]).toEqual([0, []]);

    later(60);
    restoreFromTrash(db, line!.id, deps);
    expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    expect([live(), listTrash(db, deps)]).toEqual([1, []]);
  },
);

/** A day's work, and what was done with it before the copy was made and after it, up to its deletion. */
type Story = [what: string, before: string, after: string];

test.each<Story>([
  ['was corrected', 'enter', 'correct delete'],
  ['was deleted once already', 'enter', 'delete restore delete'],
  ['was entered', '', 'enter delete'],
  ['was brought back', 'enter delete', 'restore delete'],
])('the trash brings back what %s and then deleted since the copy', async (_, before, after) => {
  const {db, deps, sync, later, work, priced, site} = await openSyncingBooks();
  const socket = priced('Розетка', 300);
  let id = '';
  // The acts share id, because a correction and a return from the trash each give the id that the
  // next act must use. The restore among them is from the trash, not from the copy.
  const acts: Record<string, () => void> = {
    enter: () => (id = work(socket, 4)),
    correct: () => {
      const items = [{object_work_id: socket, qty: 5}];
      const day = {object_id: site, work_date: '2026-03-10', writeoffs: []};
      id = updateOutput(db, id, {...day, items}, deps);
    },
    delete: () => deleteOutput(db, id, deps),
    restore: () => (id = restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps)),
  };
  async function live(story: string): Promise<void> {
    // An empty story splits into one empty string, which the filter drops, so nothing is done.
    for (const act of story.split(' ').filter(Boolean)) {
      later(60);
      acts[act]!();
      await sync();
    }
  }
  await live(before);
  const restore = takeCopy(db);
  await live(after);
  const worth = () => column<number>(db, 'SELECT total FROM outputs WHERE deleted_at IS NULL');
  // Read before the restore, this is the record's value when it was last deleted: for the
  // corrected one 5 sockets at 300, not the 4 in the copy.
  const worthBefore = listTrash(db, deps).map(({amount}) => amount);

  later(60);
  restore();
  await sync();
  expect(worth()).toEqual([]);
  later(60);
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  expect([worth(), listTrash(db, deps)]).toEqual([worthBefore, []]);
});
