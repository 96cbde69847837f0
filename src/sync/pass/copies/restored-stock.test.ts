/*
 * Checks that stock and money are counted once when the same books are changed on a lost phone and
 * again on a phone restored from a copy. One database plays both parts: it syncs, is copied, does
 * the lost acts and sends them, is put back to the copy and does the later acts. The syncs that
 * follow must end with the quantities worked out by hand in each case, even when they are cut
 * short many times. The last test sets a second device against a copy with unsent work.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import type {Database} from '#/db/database';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {addUp} from '#/ledger/past/books';
import {recordsAfter} from '#/ledger/past/history';
import {createMove, deleteMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {teamHasOutgoing} from '#/sync/capture/state';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {takeCopy} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Waiting} from '../../../../tests/sync/syncing-phone';

const DAY = '2026-03-10';

/** Of 10 m of cable bought for the house 3 m are used, and 2 m have gone to the shed. */
async function stocked(waiting?: Waiting) {
  const books = await openSyncingBooks(waiting);
  const {db, deps, site, object, material, buy, later} = books;
  const [material_id, other, shed] = [material(), material({name: 'Провод'}), object('Сарай')];
  const items = (qty: number) => [{material_id, qty, price: 100}];
  const onSite = {material_id, object_id: site};
  const purchase = buy(material_id, 10, 100, site);
  // Each booking gets its own second, which gives the history a definite order. The customer's 4 m
  // come last, so the write-off before them can draw only on the 10 m bought.
  later(1);
  const forWarehouse = {doc_date: DAY, object_id: null, cash_out: false, items: items(20)};
  createManualPurchase(db, forWarehouse, deps);
  later(1);
  const writeoff = createManualWriteoff(db, {...onSite, qty: 3}, deps);
  later(1);
  const places = {from_object_id: site, to_object_id: shed};
  const move = createMove(db, {material_id, ...places, qty: 2, move_date: DAY}, deps);
  later(1);
  function moveInstead(qty: number): void {
    // Asked of the table because each correction may leave another id. It takes the first live
    // move, so it can't be joined with acts that leave a second one standing.
    const [standing] = column(db, 'SELECT id FROM stock_moves WHERE deleted_at IS NULL');
    updateMove(db, standing!, {material_id, ...places, qty, move_date: DAY}, deps);
  }
  const bought = {doc_date: DAY, object_id: site};
  const supplied = createManualPurchase(
    db,
    {...bought, is_customer_supplied: true, items: items(4)},
    deps,
  );
  return {
    ...{...books, shed, material_id},
    // Gives own and customer's cable at the house, then own cable in the shed. Before any act that
    // is [5, 4, 2], as 10 - 3 - 2 = 5.
    metres: () => {
      const {own, customer} = placeQty(db, material_id, site);
      return [own, customer, placeQty(db, material_id, shed).own];
    },
    acts: {
      'delete the write-off': () => deleteWriteoff(db, writeoff, deps),
      'take 3 m away': () =>
        createMove(db, {material_id, from_object_id: site, qty: 3, move_date: DAY}, deps),
      'bring 4 m': () =>
        createMove(db, {material_id, to_object_id: site, qty: 4, move_date: DAY}, deps),
      'delete the brought': () =>
        deleteMove(db, column(db, 'SELECT id FROM stock_moves WHERE qty = 4')[0]!, deps),
      'delete the move': () => deleteMove(db, move, deps),
      'delete the purchase': () => deletePurchase(db, purchase, deps),
      'delete the customer’s': () => deletePurchase(db, supplied, deps),
      'buy 12 m instead': () => updatePurchase(db, purchase, {...bought, items: items(12)}, deps),
      'buy 15 m instead': () => updatePurchase(db, purchase, {...bought, items: items(15)}, deps),
      'join it with another cable': () =>
        mergeMaterials(db, other, material_id, {...deps, now: () => '2026-05-12T09:00:00.000Z'}),
      'use 4 m instead': () => updateWriteoff(db, writeoff, {...onSite, qty: 4}, deps),
      'use 5 m instead': () => updateWriteoff(db, writeoff, {...onSite, qty: 5}, deps),
      'move 1 m instead': () => moveInstead(1),
      'move 3 m instead': () => moveInstead(3),
    },
  };
}

const paidIn = (db: Database) =>
  column<number>(db, 'SELECT amount FROM cash_ops WHERE deleted_at IS NULL ORDER BY 1');

type Acts = (keyof Awaited<ReturnType<typeof stocked>>['acts'])[];

interface Story {
  beforeCopy?: Acts;
  lost: Acts;
  restored: Acts;
  /** Further records that the copy lacks. */
  others?: number;
  waiting?: Waiting;
  /** The process outlives what goes wrong. */
  keepsRunning?: boolean;
  restoredNow?: () => void;
}

async function afterRestore(story: Story) {
  const {beforeCopy = [], lost, restored, others = 0} = story;
  const books = await stocked(story.waiting);
  const {db, site, shed, material_id, acts, wish, later, sync, metres} = books;
  function act(names: Acts): void {
    // The clock moves on before each group, so what the restored phone does is later than what the
    // lost one did.
    later(60);
    for (const name of names) acts[name]();
  }
  await sync();
  act(beforeCopy);
  const restore = takeCopy(db);
  act(lost);
  // What the copy lacks tells that it is behind.
  for (const object of [site, shed, ...Array<string>(others).fill(site)]) wish('Гофра', object);
  await sync();

  restore();
  story.restoredNow?.();
  act(restored);
  // A sync that throws and one that ends with another kind both count as not done, and are tried
  // again.
  const isDone = () =>
    sync().then(
      ({kind}) => kind === 'done',
      () => false,
    );
  // Without a waiting function one failed sync is let through and a second fails the test; with
  // one, up to 50 are.
  for (let cuts = 0; !(await isDone()); cuts++) {
    expect(cuts).toBeLessThan(story.waiting ? 50 : 1);
    // Dropping the state kept in memory stands for a fresh start of the app, so the next sync has
    // only the database to go on from.
    if (!story.keepsRunning) forgetTeamSync(db);
    later(3600);
  }
  expect(teamHasOutgoing(db)).toBe(false);
  // The stored quantity of the warehouse must equal what its records add up to. Where they give no
  // entry for it, zero is expected.
  expect(placeQty(db, material_id, null).own).toBe(
    addUp(recordsAfter(db, material_id, '')).get(null)?.own ?? 0,
  );
  return {...books, metres: metres()};
}

// Both phones do the same, and each act counts once: a write-off deleted twice gives 5 + 3 = 8,
// not 11. In the last case the house holds 5 + 4 + 3 = 12 m before the purchase goes; of its 10 m
// the house gives 8 and the shed 2, which leaves 4 and 0.
test.each<[Acts, Acts, number[]]>([
  [[], ['delete the write-off'], [8, 4, 2]],
  [[], ['delete the move'], [7, 4, 0]],
  [[], ['delete the customer’s'], [5, 0, 2]],
  [[], ['delete the write-off', 'delete the move', 'delete the purchase'], [0, 4, 0]],
  // The house gives the 7 m that it has, and the warehouse the rest.
  [
    ['delete the move', 'take 3 m away'],
    ['delete the write-off', 'delete the purchase'],
    [0, 4, 0],
  ],
  [['delete the write-off'], ['delete the move'], [10, 4, 0]],
  [[], ['buy 12 m instead'], [7, 4, 2]],
  [['bring 4 m'], ['delete the write-off', 'delete the purchase'], [4, 4, 0]],
])(
  'after %j and a copy, both phones %j, and stock moves once',
  async (beforeCopy, both, metres) => {
    const books = await afterRestore({beforeCopy, lost: both, restored: both});
    expect(books.metres).toEqual(metres);
  },
);

test('a pull that goes in slices comes to the same', async () => {
  const both: Acts = ['delete the move'];
  // The 201 further wishes only make the pull longer; the metres are those of the same act in the
  // short case above.
  const {metres} = await afterRestore({lost: both, restored: both, others: 201});
  expect(metres).toEqual([7, 4, 0]);
});

// Rival corrections leave one: 15 m instead of 12 gives 15 - 3 - 2 = 10 m and a single payment of
// 1500. Acts that don't touch the same record add up: 4 m brought and 3 m taken away, with the
// write-off deleted, give 10 - 2 + 4 - 3 = 9. The warehouse purchase was made without a payment,
// so it is missing from the sums.
test.each<[lost: Acts, restored: Acts, metres: number[], paid: number[]]>([
  [['buy 12 m instead'], ['buy 15 m instead'], [10, 4, 2], [1500]],
  // When it was used, the customer's cable wasn't there yet.
  [['use 4 m instead'], ['use 5 m instead'], [3, 4, 2], [1000]],
  [['use 4 m instead'], ['delete the write-off'], [8, 4, 2], [1000]],
  [['delete the write-off'], ['use 4 m instead'], [4, 4, 2], [1000]],
  [['move 1 m instead'], ['move 3 m instead'], [4, 4, 3], [1000]],
  [['bring 4 m', 'use 4 m instead'], ['take 3 m away', 'delete the write-off'], [9, 4, 2], [1000]],
  [['bring 4 m', 'delete the brought'], ['bring 4 m'], [9, 4, 2], [1000]],
])('the lost phone %j, the restored one later %j: the later act stands alone', async (...given) => {
  const [lost, restored, metres, paid] = given;
  const books = await afterRestore({lost, restored});
  expect(books.metres).toEqual(metres);
  expect(paidIn(books.db)).toEqual(paid);
});

// The merge has a fixed time of its own and may touch the move as well. Whichever side merges, the
// correction to 3 m has to win over the one to 1 m, and only one move may stand.
test.each<[beforeCopy: Acts, lost: Acts, restored: Acts]>([
  [['move 1 m instead'], ['join it with another cable'], ['move 3 m instead']],
  [[], ['move 1 m instead', 'join it with another cable'], ['move 3 m instead']],
  [[], ['move 1 m instead'], ['move 3 m instead', 'join it with another cable']],
  [
    [],
    ['move 1 m instead', 'join it with another cable'],
    ['move 3 m instead', 'join it with another cable'],
  ],
])(
  'after %j and a copy, a merge of materials is no later act on what was corrected: %j, %j',
  async (beforeCopy, lost, restored) => {
    const {db} = await afterRestore({beforeCopy, lost, restored});
    expect(column(db, 'SELECT qty FROM stock_moves WHERE deleted_at IS NULL')).toEqual([3]);
  },
);

test.each([
  ['the app is ended', false],
  ['the storage fails', true],
])(
  'so it does although %s again and again while it takes in the books',
  async (_, keepsRunning) => {
    let [isCopyBack, waited, limit] = [false, 0, 0];
    const waiting: Waiting = (name, work) => {
      // The order of the conditions matters: pauses are counted only once the copy is back. The
      // first try fails at its first pause, the next gets through one and fails at the second, and
      // so on, until a sync has fewer pauses than the limit allows.
      if (!isCopyBack || name !== 'pause' || ++waited <= limit) return work();
      [waited, limit] = [0, limit + 1];
      return Promise.reject(new Error('Cut short'));
    };
    const {metres, db} = await afterRestore({
      ...{lost: ['buy 12 m instead', 'bring 4 m'], restored: ['buy 15 m instead']},
      ...{others: 201, waiting},
      keepsRunning,
      // Set only now, so that the syncs which prepare the books run uncut.
      restoredNow: () => (isCopyBack = true),
    });
    // Proves that the sync was really cut at more than ten different points; with fewer pauses the
    // test would pass without having tried much.
    expect(limit).toBeGreaterThan(10);
    // 15 m bought in the end, 3 used, 2 moved and 4 brought make 14. A cut that let a step run
    // twice would show in the metres or as a second payment.
    expect([metres, paidIn(db)]).toEqual([[14, 4, 2], [1500]]);
  },
);

/** What the desk does to the 10 m that both know, and when the phone has made them 15 without sending it. */
test.each<[act: string, atDesk: number, onPhone: number, metres: number, paid: number[]]>([
  ['corrects them to 12 m', 10, 11, 15, [1500]],
  ['corrects them to 12 m', 11, 10, 12, [1200]],
  ['buys 5 m more', 10, 11, 20, [500, 1500]],
  ['buys 5 m more', 11, 10, 20, [500, 1500]],
])(
  'a copy holds what was never sent: the desk %s at %i, the phone corrects at %i',
  async (act, atDesk, onPhone, metres, paid) => {
    const books = await openSyncingBooks();
    const {site, material, buy} = books;
    const material_id = material();
    const purchase = buy(material_id, 10, 100, site);
    const bought = (qty: number) => ({
      ...{doc_date: DAY, object_id: site},
      items: [{material_id, qty, price: 100}],
    });
    const desk = await books.secondPhone();
    for (const device of [books, desk]) await device.sync();

    desk.deps.at(`2026-05-04T${atDesk}:00:00.000Z`);
    if (act === 'buys 5 m more') createManualPurchase(desk.db, bought(5), desk.deps);
    else updatePurchase(desk.db, purchase, bought(12), desk.deps);
    await desk.sync();
    books.deps.at(`2026-05-04T${onPhone}:00:00.000Z`);
    // This correction is not sent, so the copy below is the only place that has it. The later of
    // the two corrections wins, while the desk's separate purchase of 5 m is kept at either hour:
    // 15 + 5 = 20.
    updatePurchase(books.db, purchase, bought(15), books.deps);
    const restore = takeCopy(books.db);

    // Restored twice, it comes to the same.
    for (const device of [books, desk, books]) {
      // Before the second round the server already has the outcome, and the copy offers its 15 m
      // once more; they mustn't be booked again.
      if (device === books) restore();
      expect(await device.sync()).toMatchObject({kind: 'done'});
      expect(placeQty(device.db, material_id, site).own).toBe(metres);
      expect(paidIn(device.db)).toEqual(paid);
    }
  },
);
