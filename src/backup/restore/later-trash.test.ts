import {expect, test} from 'vitest';
import {takeCopy} from '../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../tests/sync/syncing-books';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';

type Books = Awaited<ReturnType<typeof openSyncingBooks>>;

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
    await sync();
    const restore = takeCopy(db);
    later(60);
    remove();
    await sync();

    restore();
    expect([live(), listTrash(db, deps)]).toEqual([1, []]);
    await sync();
    const [line, ...others] = listTrash(db, deps);
    expect([live(), others]).toEqual([0, []]);

    later(60);
    restoreFromTrash(db, line!.id, deps);
    expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    expect([live(), listTrash(db, deps)]).toEqual([1, []]);
  },
);
