/*
 * Plays random bookkeeping on two devices, puts one of them back to an earlier copy and checks
 * that syncing brings it to the books it had before. Both start from one purchase, act apart six
 * times, meet, and act apart six times more once the copy is taken. The meeting before the restore
 * gives the server what the copy lacks, and the one after it hands that back. The desk's own
 * warehouse is watched meanwhile, as it decides how much can be compared at the end.
 */
import {expect, test} from 'vitest';
import {DomainError} from '#/db/domain-error';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createMove, deleteMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {diceOf} from '../../../../tests/books/random-bookkeeping';
import {takeCopy} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {seedsToRun} from '../../../../tests/sync/troubles';

const DAY = '2026-03-10';

test.each(seedsToRun('1-4'))(
  'with a desk beside it, a restored copy comes to the same stock, value and uses: seed %i',
  async seed => {
    const dice = diceOf(seed);
    const phone = await openSyncingBooks();
    const {site, object, material, buy, later} = phone;
    const [material_id, shed] = [material(), object('Сарай')];
    buy(material_id, 50, 100_00, site);
    const desk = await phone.secondPhone();

    function act({db, deps}: Device): void {
      later(600);
      // Both devices run on the phone's clock, so that the acts have one order in time, whichever
      // device they are made on.
      deps.at(phone.deps.now());
      const [object_id, qty] = [dice.pick([site, shed]), 1 + dice.upTo(8)];
      const one = (table: string) =>
        dice.pick(column(db, `SELECT id FROM ${table} WHERE deleted_at IS NULL ORDER BY id`));
      const used = {material_id, object_id, qty};
      const moved = {material_id, from_object_id: site, to_object_id: shed, qty, move_date: DAY};
      const items = [{material_id, qty: qty + 40, price: (1 + dice.upTo(3)) * 100_00}];
      const bought = {doc_date: DAY, object_id, items};
      // Closures, so that a record's id is drawn just for the act that is picked, from the rows
      // alive in that device's own books.
      const acts = [
        () => createManualPurchase(db, bought, deps),
        () => updatePurchase(db, one('purchases'), bought, deps),
        () => createManualWriteoff(db, used, deps),
        () => updateWriteoff(db, one('writeoffs'), used, deps),
        () => deleteWriteoff(db, one('writeoffs'), deps),
        () => createMove(db, moved, deps),
        () => createMove(db, {...moved, to_object_id: null}, deps),
        () => deleteMove(db, one('stock_moves'), deps),
      ];
      try {
        dice.pick(acts)();
      } catch (error) {
        // A refusal by the books is a fair outcome of a random act; another error fails the test.
        if (!(error instanceof DomainError)) throw error;
      }
    }
    async function meet(): Promise<void> {
      for (const device of [phone, desk, phone, desk, phone]) {
        later(60);
        device.deps.at(phone.deps.now());
        await device.sync(true);
      }
    }
    const figures = () => [
      column(phone.db, `SELECT stock_qty FROM materials WHERE id = '${material_id}'`),
      column(phone.db, `SELECT avg_price FROM materials WHERE id = '${material_id}'`),
      column(phone.db, 'SELECT cost FROM writeoffs WHERE deleted_at IS NULL ORDER BY id'),
    ];
    await meet();
    // Of i = 0 to 5 the desk gets 2 and 5, so four acts are the phone's and two the desk's.
    for (let i = 0; i < 6; i++) act(i % 3 === 2 ? desk : phone);
    await meet();
    const onObjects = () =>
      column(
        phone.db,
        'SELECT own_qty FROM material_stock WHERE object_id IS NOT NULL ORDER BY object_id',
      );
    const inDesksWarehouse = () => placeQty(desk.db, material_id, null).own;
    const [restore, lying] = [takeCopy(phone.db), new Set([inDesksWarehouse()])];
    for (let i = 0; i < 6; i++) {
      act(i % 3 === 2 ? desk : phone);
      lying.add(inDesksWarehouse());
    }
    await meet();
    const [before, there] = [figures(), onObjects()];
    restore();
    await meet();
    expect(onObjects()).toEqual(there);
    // Restored books can't tell whose the records since the copy are: what the desk has done to its own warehouse
    // moves the phone's, and with it the average, also where it comes to nothing in the end.
    if (lying.add(inDesksWarehouse()).size === 1) expect(figures()).toEqual(before);
  },
);
