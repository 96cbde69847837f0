/*
 * Two devices sync in turn, and a line that each of them has taken out of a different record must
 * come back into one of the two. openRecords gives both the same starting books and returns
 * closures over them: a test changes records with leaves, syncs, and compares standing on both
 * devices. The changes fall between syncs, so neither device knows of the other's when it makes
 * its own.
 */
import {describe, expect, test} from 'vitest';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {DAY, DONE} from '../../../../tests/sync/three-devices';

/**
 * No two quantities are alike, so standing can name a line by its number alone: 20 means chases.
 * Their order here is also the order of names in its result, which the expected lists must follow.
 */
const QTY = {points: 8, chases: 20, cable: 30};
type Thing = keyof typeof QTY;
type Things = readonly Thing[];

/** The phone and the desk have each entered a record of these, and know of both. */
async function openRecords(entity: 'outputs' | 'purchases', ...entered: readonly Things[]) {
  const books = await openSyncingBooks();
  const {site, later} = books;
  const things = Object.keys(QTY) as Thing[];
  const isWork = entity === 'outputs';
  const ids = new Map(
    things.map(name => [name, isWork ? books.priced(name, 500_00) : books.material({name})]),
  );
  const wire = books.material();
  // Only what an object has taken travels.
  for (const id of isWork ? [wire] : ids.values()) books.buy(id, 100, 100, site);
  const devices = [books, await books.secondPhone()] as const;
  const sync = async (...order: readonly number[]) => {
    for (const at of order) {
      later(60);
      devices[at]!.deps.at(books.deps.now());
      expect(await devices[at]!.sync()).toMatchObject(DONE);
    }
  };
  await sync(0, 1);
  const work = (all: Things) => ({
    ...{object_id: site, work_date: DAY},
    writeoffs: all.includes('points') ? [{material_id: wire, qty: 5}] : [],
    items: all.map(one => ({object_work_id: ids.get(one)!, qty: QTY[one]})),
  });
  const purchase = (all: Things) => ({
    ...{object_id: site, doc_date: DAY},
    items: all.map(one => ({material_id: ids.get(one)!, qty: QTY[one], price: 400})),
  });
  // The place in the list is also the device's: the first record is entered on the phone, the
  // second on the desk. Both share object and day, by which keepLinesOfTwo pairs them.
  const records = entered.map((all, at) => {
    const {db, deps} = devices[at]!;
    later(60);
    deps.at(books.deps.now());
    return isWork
      ? createOutput(db, work(all), deps)
      : createManualPurchase(db, purchase(all), deps);
  });
  await sync(0, 1, 0);
  return {
    sync,
    /** None deletes the record. */
    leaves: (at: number, all: Things, record = at): void => {
      const {db, deps} = devices[at]!;
      const id = records[record]!;
      later(60);
      deps.at(books.deps.now());
      if (all.length === 0) (isWork ? deleteOutput : deletePurchase)(db, id, deps);
      else if (isWork) updateOutput(db, id, work(all), deps);
      else updatePurchase(db, id, purchase(all), deps);
    },
    used: () =>
      devices.map(({db}) =>
        column<number>(db, 'SELECT qty FROM writeoffs WHERE deleted_at IS NULL'),
      ),
    standing: () =>
      devices.map(({db}) => {
        const items = isWork ? 'output_items' : 'purchase_items';
        const all = column<number>(db, `SELECT qty FROM ${items} WHERE deleted_at IS NULL`);
        // Rows with a quantity outside QTY, such as the 100 bought at the start, drop out. A line
        // that stands twice is named twice, so a double return fails the test.
        return things.flatMap(one => all.flatMap(qty => (qty === QTY[one] ? one : [])));
      }),
  };
}

describe.each(['outputs', 'purchases'] as const)('a line in two %s', entity => {
  describe.each([
    ['phone', [0, 1, 0, 1]],
    ['desk', [1, 0, 1, 0]],
  ])('stays in one, the %s sending first,', (_, order) => {
    // Each row holds what was entered, what each device leaves and what must stand in the end. In
    // the first, points go from both records and return to one. In the last, cable has taken their
    // place in the phone's record, which counts as a correction, so they stay out.
    test.each<[string, Things[], Things[], Things]>([
      [
        'where each device takes it out of another one',
        [
          ['points', 'chases'],
          ['points', 'cable'],
        ],
        [['chases'], ['cable']],
        ['points', 'chases', 'cable'],
      ],
      [
        'where one takes it out and the other deletes the record that has no more',
        [['points', 'chases'], ['points']],
        [['chases'], []],
        ['points', 'chases'],
      ],
      [
        'but for one that was corrected to something else',
        [['points', 'chases'], ['points']],
        [['cable', 'chases'], []],
        ['chases', 'cable'],
      ],
    ])('%s', async (__, entered, left, outcome) => {
      const {leaves, sync, standing, used} = await openRecords(entity, ...entered);
      for (const [at, all] of left.entries()) leaves(at, all);
      await sync(...order);
      expect(standing()).toEqual([outcome, outcome]);
      // The 5 of wire written off with points must come back with them, and just once. Purchases
      // write nothing off.
      const wire = entity === 'outputs' && outcome.includes('points') ? [5] : [];
      expect(used()).toEqual([wire, wire]);
    });
  });

  test('goes for good where one device has taken it out of both', async () => {
    const {leaves, sync, standing} = await openRecords(entity, ['points', 'chases'], ['points']);
    // The phone takes points out of both records, so the user wants none left, and the desk's
    // deletion of its own record must not bring them back.
    leaves(0, ['chases'], 0);
    leaves(0, [], 1);
    leaves(1, [], 1);
    await sync(0, 1, 0, 1);
    expect(standing()).toEqual([['chases'], ['chases']]);
  });
});
