/*
 * Drives whole sync runs of phones against the server that `standIn` plays, and judges them by the
 * rows in the books, the records on the server and the requests made. A fault waits for a kind of
 * request and serves one of them unless a count is given, so a test can break a run or change the
 * books at an exact step. The restore tests copy the books, let the first phone go on, and then
 * open the copy as a phone that knows no space. The clock is moved by hand, since the later of two
 * entries often stands.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, vi} from 'vitest';
import type {Database} from '#/db/database';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp} from '#/ledger/money/cash';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {ensureObjectWork} from '#/ledger/prices/object-price-list';
import {placeQty} from '#/ledger/stock/places';
import {createUse} from '#/ledger/stock/reusable';
import {deleteObject} from '#/ledger/trash/deletion';
import type {PushBatch, WireRecord} from '#/server/formats/team-records';
import {readTeamState, teamQuarantine} from '#/sync/capture/state';
import {snapshotOf} from '../../../tests/sqlite';
import {openSnapshot} from '../../../tests/support';
import {
  column,
  connectionOf,
  DOWNLOAD,
  openSyncingBooks,
  PULL,
  PUSH,
  UPLOAD,
} from '../../../tests/sync/syncing-books';
import type {Waiting} from '../../../tests/sync/syncing-phone';
import {syncingPhone} from '../../../tests/sync/syncing-phone';
import {TeamSyncRunner} from './runner';
import {TeamStore} from './store';

vi.spyOn(console, 'warn').mockImplementation(() => {});

const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};
const DAY = '2026-03-10';

type Books = Awaited<ReturnType<typeof openSyncingBooks>>;

function wishes({wish}: Books, count: number, note: string | null = null): string[] {
  return Array.from({length: count}, () => wish('Клеммы', undefined, note));
}

/**
 * Keeps the body of each push from here on, in the order sent. A body can be read only once, so a
 * clone is read and the request itself is passed on.
 */
function noteBatches({standIn}: Books): PushBatch[] {
  const batches: PushBatch[] = [];
  standIn.faults.add(
    PUSH,
    async (request, pass) => {
      batches.push((await request.clone().json()) as PushBatch);
      return pass(request);
    },
    Infinity,
  );
  return batches;
}

/**
 * Runs `work` when the next request to `target` arrives and before it is passed on, which puts a
 * change to the books in the middle of a run.
 */
function during({standIn}: Books, target: RegExp, work: () => unknown): void {
  standIn.faults.add(target, (request, pass) => {
    work();
    return pass(request);
  });
}

describe('pushing', () => {
  // The object is one change more than its items: 449 + 1 are cut into 200, 200 and 50. In the
  // second case size decides: the object and eight notes of 30,000 letters, 480,000 bytes in
  // UTF-8, go first, and the other two notes follow.
  it.each([
    [449, 0, [200, 200, 50]],
    [10, 30_000, [9, 2]],
  ])('cuts an object with %i items of %i letters into %j', async (count, letters, sizes) => {
    const books = await openSyncingBooks();
    wishes(books, count, 'я'.repeat(letters));
    const batches = noteBatches(books);
    expect(await books.sync()).toMatchObject(DONE);
    expect(batches.map(({changes}) => changes.length)).toEqual(sizes);
  });

  it('ends a run after 100 batches', async () => {
    const books = await openSyncingBooks();
    // Each push writes another wish, so there is something to send after every batch. With one
    // record to a batch, 100 batches bring the cursor to 100, and the wish written during the last
    // push is left pending.
    books.standIn.faults.add(
      PUSH,
      (request, pass) => {
        books.wish();
        return pass(request);
      },
      Infinity,
    );
    expect(await books.sync()).toMatchObject({kind: 'done', result: {pending: 1, cursor: 100}});
  });

  it('sends a card made during an upload before the rows that name it', async () => {
    const books = await openSyncingBooks();
    const {site, work, priced, photo, buy, material, sync, onServer} = books;
    work(priced('Розетка', 100), 1, DAY, {photo_uris: [photo('щит')]});
    // The run is already under way when the card, the purchase and its line are made. The object,
    // work type, price line, output, item and photo take the first six places. The card must come
    // next, since the purchase line names it.
    during(books, UPLOAD, () => buy(material(), 1, 500, site));
    expect(await sync()).toMatchObject(DONE);
    const order = onServer().map(({entity}) => entity);
    expect(order.slice(6, 9)).toEqual(['materials', 'purchases', 'purchase_items']);
  });

  it('builds a batch anew when one of its rows is withdrawn meanwhile', async () => {
    const books = await openSyncingBooks();
    const {db, work, priced, photo, sync, onServer} = books;
    const photo_uris = ['щит', 'ввод'].map(photo);
    work(priced('Розетка', 100), 1, DAY, {photo_uris});
    // The row goes while a file of its batch is being uploaded. It must not reach the server, so
    // six records remain: object, work type, price line, output, item and the other photo.
    const remove = () => db.run(sql`DELETE FROM output_photos WHERE uri = ${photo_uris[0]}`);
    during(books, UPLOAD, remove);
    expect(await sync()).toMatchObject(DONE);
    expect(onServer('output_photos')).toHaveLength(1);
    expect(onServer()).toHaveLength(6);
  });

  it('holds back what hangs on a record set aside, and looks at it once', async () => {
    const books = await openSyncingBooks();
    const {db, priced, work, sync, onServer} = books;
    const line = priced('Вывоз мусора', 100, 'кг');
    // The unit gets the work type set aside, so the price line that names it and the 210 items on
    // that line wait: 211 pending, one quarantined. The outputs themselves can go.
    for (let output = 0; output < 210; output++) work(line, 1);
    wishes(books, 450);
    const read = vi.spyOn(TeamStore.prototype, 'outboxRows');
    expect(await sync()).toMatchObject({result: {pending: 211, quarantined: 1}});
    const rowsRead = read.mock.results.flatMap(({value}) => value as unknown[]);
    read.mockRestore();
    // Each row is read once: those sent, the 211 that wait and the one set aside. Reading the
    // waiting rows anew for every batch would raise the count.
    expect(rowsRead).toHaveLength(onServer().length + 212);
    expect(teamQuarantine(db)).toMatchObject([{reason: 'Неизвестное значение поля синхронизации'}]);
    expect(onServer('output_items')).toEqual([]);

    db.run(sql`UPDATE work_types SET unit = 'шт'`);
    expect(await sync()).toMatchObject(DONE);
    // By now the server has the work type, so setting aside a change to it no longer holds back
    // the price line, and nothing is pending.
    db.run(sql`UPDATE work_types SET unit = 'кг'`);
    db.run(sql`UPDATE object_works SET price = 200`);
    expect(await sync()).toMatchObject({result: {pending: 0, quarantined: 1}});
  });

  it('keeps the stock that a record set aside has brought, or two devices would correct it for ever', async () => {
    const {db, site, material, buy, later, secondPhone, sync, standIn} = await openSyncingBooks();
    const cable = material();
    buy(cable, 10, 100, site);
    const desk = await secondPhone();
    for (const device of [{sync}, desk]) await device.sync();
    later(60);
    buy(cable, 5, 100, site);
    db.run(sql`UPDATE purchases SET source = 'x' WHERE total = 500`);
    const lying = () => [db, desk.db].map(of => placeQty(of, cable, site).own);
    for (const device of [{sync}, desk, {sync}, desk]) await device.sync();
    // Two rounds have settled the stock at 15 m on the phone and 10 m on the desk. If they
    // disputed the 5 m, a further round would send another correction, so the number of pushes
    // must not grow.
    const sent = standIn.requests(PUSH).length;
    for (const device of [{sync}, desk, {sync}, desk]) await device.sync();
    expect(standIn.requests(PUSH)).toHaveLength(sent);
    expect(lying()).toEqual([15, 10]);

    db.run(sql`UPDATE purchases SET source = 'manual' WHERE total = 500`);
    for (const device of [{sync}, desk]) expect(await device.sync()).toMatchObject(DONE);
    expect(lying()).toEqual([15, 15]);
  });

  it('does without a missing file, unless a live photo is nothing but it', async () => {
    const {db, deps, site, files, work, priced, photo, buy, material, sync, onServer} =
      await openSyncingBooks();
    const line = priced('Розетка', 100);
    const output = work(line, 1, DAY, {photo_uris: [photo('щит')]});
    await sync();
    const items = [{object_work_id: line, qty: 1}];
    // The correction names no photos, so the output's photo is withdrawn, and that can be sent
    // without the file. The purchase goes with no photo, but its row in `purchase_photos` would
    // say nothing without the file and is set aside.
    updateOutput(db, output, {object_id: site, work_date: DAY, items, writeoffs: []}, deps);
    buy(material(), 1, 500, site, {photo_uris: [photo('чек')]});
    files.clear();

    expect(await sync()).toMatchObject({result: {pending: 0, quarantined: 1}});
    expect(onServer('output_photos')).toMatchObject([{deleted: true, data: {uri: ''}}]);
    expect(onServer('purchases')).toMatchObject([{data: {photo_uri: null}}]);
    expect(teamQuarantine(db)).toMatchObject([
      {entity: 'purchase_photos', reason: 'Файл не найден на телефоне'},
    ]);
  });

  it('refuses a file layer that changes the books, once for all who ask', async () => {
    const {db, deps, site, client, buy, material, photo, sync} = await openSyncingBooks();
    await sync();
    buy(material(), 1, 500, site, {photo_uri: photo('чек')});
    // Leaving out a photo is something a file layer may do, but a `total` of 0 changes the books,
    // and the run must fail on it. Two calls of `run` made at once share one run, so `encode` is
    // reached once.
    const encode = vi.fn((record: WireRecord) =>
      Promise.resolve({...record, data: {...record.data, photo_uri: null, total: 0}}),
    );
    const files = {encode, check: () => Promise.resolve(), sentAs: () => Promise.resolve(null)};
    const runner = new TeamSyncRunner(new TeamStore(db, deps), client.razu, files, () =>
      deps.newId(),
    );
    await expect(Promise.all([runner.run(), runner.run()])).rejects.toThrow(
      'Подготовка файлов изменила учётную запись',
    );
    expect(encode).toHaveBeenCalledOnce();
  });
});

describe('pulling', () => {
  const CURSOR = 'Сервер вернул неверный курсор синхронизации';
  const ORDER = 'Сервер вернул неверный порядок ревизий';

  // The object and the wish took revisions 1 and 2, so the phone stands at 2. A server whose last
  // revision is 1 is behind it. The cursor is refused when it lies below the records, beyond the
  // last revision, or short of it with nothing more to come, and so is an empty page that promises
  // more. Revisions must rise, start above 2 and stay within the cursor.
  it.each<[number[], number, boolean, number, string]>([
    [[], 1, false, 1, 'Серверная копия старее локальных подтверждений. Нужна сверка.'],
    [[], 3, true, 4, CURSOR],
    [[3], 2, true, 4, CURSOR],
    [[3], 1, true, 4, CURSOR],
    [[3], 5, true, 4, CURSOR],
    [[3], 3, false, 4, CURSOR],
    [[2], 4, false, 4, ORDER],
    [[4, 3], 4, false, 4, ORDER],
    [[5], 4, false, 4, ORDER],
  ])('refuses %j up to %i (more: %s) of %i', async (revisions, cursor, has_more, last, reason) => {
    const {wish, sync, standIn, onServer} = await openSyncingBooks();
    wish();
    await sync();
    const records = revisions.map(revision => ({...onServer()[0], revision}));
    standIn.faults.answer(PULL, 200, {records, cursor, has_more, server_revision: last});
    expect(await sync()).toEqual({kind: 'conflict', reason});
  });

  it('goes on where it broke off, and takes the last state of a record', async () => {
    const books = await openSyncingBooks();
    const {sync, standIn, space, onServer, secondPhone} = books;
    wishes(books, 450);
    await sync();
    const second = await secondPhone();
    // Faults are used in the order added: the first pull passes and the second is dropped, which
    // leaves the phone with 200 of the 451 records.
    standIn.faults.add(PULL, (request, pass) => pass(request));
    standIn.faults.dropRequest(PULL);
    expect(await second.sync()).toMatchObject({kind: 'retry'});
    // The house was in the page that came, yet only the phone's own object shows: a page isn't put
    // into the books while others are still to come. It isn't lost either, as the next run asks
    // for what follows 200.
    expect(column(second.db, 'SELECT name FROM objects')).toEqual(['Баня']);

    const house = onServer('objects')[0]!;
    standIn.writeRecords(space(), {...house, data: {...house.data, name: 'Коттедж'}});
    const before = standIn.requests(PULL).length;
    expect(await second.sync(true)).toMatchObject(DONE);
    expect(standIn.requests(PULL)[before]!.query).toContain('after=200&');
    expect(column(second.db, 'SELECT name FROM objects')).toEqual(['Баня', 'Коттедж']);
    expect(column(second.db, 'SELECT count(*) FROM buy_items')).toEqual([450]);
  });

  it('takes a large pull in although one record is changed here meanwhile, too', async () => {
    const books = await openSyncingBooks();
    const {db, deps, work, priced, sync, secondPhone} = books;
    const id = work(priced('Розетка', 100), 1, DAY);
    await sync();
    const second = await secondPhone();
    await second.sync();
    const correct = (on: Database, note: string) => {
      books.later(60);
      const {output, items} = getOutputForEdit(on, id)!;
      updateOutput(on, id, {...output, note, items, writeoffs: []}, deps);
    };
    wishes(books, 250);
    correct(db, 'Кухня');
    await sync();

    // The second phone corrects the same output while its pull is on the way. Both corrections use
    // one clock, so this one is the later and stands, and the 250 wishes must come in all the
    // same.
    during(books, PULL, () => correct(second.db, 'Зал'));
    expect(await second.sync()).toMatchObject(DONE);
    expect(column(second.db, 'SELECT count(*) FROM buy_items')).toEqual([250]);
    expect(column(second.db, 'SELECT note FROM outputs WHERE deleted_at IS NULL')).toEqual(['Зал']);
  });
});

describe('after a restore', () => {
  /** Makes a copy now; the function that it gives opens it on a phone that knows no space. */
  function backUp({db, deps, files, standIn}: Books) {
    const copy = snapshotOf(connectionOf(db));
    return (waiting?: Waiting) => {
      const restored = openSnapshot(copy);
      // The rows of the books stay, but what is noted about their standing with the server goes,
      // so the first sync of a restored phone has to compare the copy with the records there.
      for (const table of ['state', 'dirty', 'versions', 'files']) {
        restored.run(sql.raw(`DELETE FROM _team_${table}`));
      }
      restored.run(sql`UPDATE objects SET shared_at = NULL`);
      return syncingPhone(standIn, {contents: {db: restored, deps, files}, waiting});
    };
  }

  const LIVE_WORK = 'SELECT qty FROM output_items WHERE deleted_at IS NULL';

  /** The copy holds 10 m, which were corrected to 12 m afterwards. */
  async function copyThatIsBehind(others: number) {
    const books = await openSyncingBooks();
    const {db, deps, site, work, priced, sync, later} = books;
    const line = priced('Штроба', 100, 'м');
    const output = work(line, 10);
    // With more than 200 of these the pull doesn't fit in one page. They are deleted after the
    // copy, so a test can also see whether the copy's live ones go.
    wishes(books, others);
    await sync();
    const restore = backUp(books);
    later(60);
    const items = [{object_work_id: line, qty: 12}];
    updateOutput(db, output, {object_id: site, work_date: DAY, items, writeoffs: []}, deps);
    db.run(sql`UPDATE objects SET name = 'Коттедж', updated_at = ${deps.now()}`);
    db.run(sql`UPDATE buy_items SET deleted_at = ${deps.now()}`);
    await sync();
    return {...books, restore};
  }

  it('takes over what the server knows better, and keeps what was entered since', async () => {
    const {deps, restore, later, onServer} = await copyThatIsBehind(0);
    const {db, sync} = await restore();
    later(60);
    // The one thing entered after the restore. The 12 m and the new name are later than the copy
    // and come from the server, while this price is later than the server's and goes to it.
    db.run(sql`UPDATE object_works SET price = 150, updated_at = ${deps.now()}`);
    expect(await sync()).toMatchObject(DONE);
    expect(column(db, LIVE_WORK)).toEqual([12]);
    expect(column(db, 'SELECT name FROM objects')).toEqual(['Коттедж']);
    expect(onServer('output_items').filter(({deleted}) => !deleted)).toHaveLength(1);
    expect(onServer('object_works')).toMatchObject([{data: {price: 150}}]);
  });

  /** The copy holds the 10 m on the house; afterwards they went to the shed as 12 m. */
  async function copyFromBeforeMove(others: number) {
    const books = await openSyncingBooks();
    const {db, deps, object, work, priced, sync, later} = books;
    const shed = object('Сарай');
    const output = work(priced('Штроба', 100, 'м'), 10);
    const items = [{object_work_id: priced('Подрозетник', 100, 'м', shed), qty: 12}];
    wishes(books, others);
    await sync();
    const restore = backUp(books);
    later(60);
    updateOutput(db, output, {object_id: shed, work_date: DAY, items, writeoffs: []}, deps);
    db.run(sql`UPDATE buy_items SET deleted_at = ${deps.now()}`);
    await sync();
    return {...books, restore};
  }

  it('counts a moved purchase once, and leaves what was deleted elsewhere in the trash there', async () => {
    const books = await openSyncingBooks();
    const {deps, site, object, material, buy, wish, later} = books;
    const [cable, shed] = [material(), object('Сарай')];
    const purchase = buy(cable, 5, 100, site);
    wish('Гофра', object('Гараж'));
    await books.sync();
    const restore = backUp(books);
    later(60);
    const items = [{material_id: cable, qty: 5, price: 100}];
    // The copy still has the 5 m on the house. If its purchase stayed beside the moved one, the
    // cable would be counted in both places, 5 and 5 where 0 and 5 are right.
    updatePurchase(books.db, purchase, {doc_date: DAY, object_id: shed, items}, deps);
    books.db.run(sql`UPDATE buy_items SET deleted_at = ${deps.now()}`);
    await books.sync();

    const {db, sync} = await restore();
    expect(await sync()).toMatchObject(DONE);
    expect(column(db, 'SELECT object_id FROM purchases WHERE deleted_at IS NULL')).toEqual([shed]);
    expect([site, shed].map(place => placeQty(db, cable, place).own)).toEqual([0, 5]);
    expect(column(db, 'SELECT name FROM buy_items WHERE deleted_at IS NULL')).toEqual([]);
  });

  it.each([
    ['goes', false, ['Сарай']],
    ['stays for a new entry', true, ['Дом', 'Сарай']],
  ])(
    'counts a moved record once when its old object was deleted, which %s',
    async (_, isUsed, names) => {
      const {db: lost, deps, site, restore, later, sync: send} = await copyFromBeforeMove(0);
      later(60);
      deleteObject(lost, site, deps);
      await send();

      const {db, sync} = await restore();
      later(60);
      const fuel = {kind: 'out', category: 'fuel', amount: 100, op_date: DAY} as const;
      // Entered before the first pull, so a new row names the house that the server has deleted.
      // The house must then stay, though the moved work still counts only as the 12 m on the shed.
      if (isUsed) createCashOp(db, {...fuel, object_id: site}, deps);
      expect(await sync()).toMatchObject(DONE);
      expect(column(db, LIVE_WORK)).toEqual([12]);
      expect(column(db, 'SELECT name FROM objects WHERE deleted_at IS NULL').sort()).toEqual(names);
    },
  );

  it('lets the copy win over a start over that followed a move', async () => {
    const {deps, restore, standIn, space, onServer, later} = await copyFromBeforeMove(0);
    later(60);
    // What the move withdrew is deleted already and keeps its time; only the rest goes in the
    // start over. The copy then brings back its own 10 m, not the 12 m of the wiped records.
    const live = onServer().filter(({deleted}) => !deleted);
    standIn.writeRecords(
      space(),
      ...live.map(record => ({...record, deleted: true, updated_at: deps.now()})),
    );
    const {db, sync} = await restore();
    expect(await sync()).toMatchObject(DONE);
    expect(column(db, LIVE_WORK)).toEqual([10]);
  });

  it('joins a stock row and a price line entered before the first pull with the server’s', async () => {
    const books = await openSyncingBooks();
    const {deps, site, object, material, buy, work, priced, later, onServer} = books;
    const cable = material();
    priced('Штроба', 100, 'м', object('Сарай'));
    await books.sync();
    const restore = backUp(books);
    const [workType] = column(books.db, 'SELECT id FROM work_types');
    buy(cable, 5, 100, site);
    work(ensureObjectWork(books.db, site, workType!, 100, deps), 10);
    await books.sync();

    const {db, sync} = await restore();
    later(60);
    const bought = [{material_id: cable, qty: 2, price: 100}];
    createManualPurchase(db, {doc_date: DAY, object_id: site, items: bought}, deps);
    // The restored phone makes rows of its own for the stock and the price line that the first
    // phone has added since the copy. Each pair must become one: 5 + 2 m of cable, and both
    // outputs on one line at the later price, 150.
    const line = ensureObjectWork(db, site, workType!, 150, deps);
    const items = [{object_work_id: line, qty: 3}];
    createOutput(db, {object_id: site, work_date: DAY, items, writeoffs: []}, deps);
    // Taken before the first sync, so the phone opened from it holds the same unsent entries. Its
    // sync must not add the 2 m a second time: the stock stays at 7 m.
    const restoreAgain = backUp({...books, db});
    expect(await sync()).toMatchObject(DONE);
    expect(onServer('material_stock').filter(({deleted}) => !deleted)).toHaveLength(1);

    const prices = `SELECT w.price FROM output_items JOIN object_works w ON w.id = object_work_id
      WHERE w.deleted_at IS NULL`;
    expect(column(db, prices)).toEqual([150, 150]);
    for (const phone of [{db, sync}, await books.secondPhone(), await restoreAgain()]) {
      expect(await phone.sync()).toMatchObject(DONE);
      expect(placeQty(phone.db, cable, site).own).toBe(7);
      expect(column(phone.db, 'SELECT stock_qty FROM materials')).toEqual([7]);
    }
  });

  it.each([
    ['both have bought more', 5, 2, 17],
    ['only the lost phone has', 5, 0, 15],
    ['only the restored phone has', 0, 2, 12],
  ])('counts on from the stock of the copy when %s', async (_, lost, restored, metres) => {
    const books = await openSyncingBooks();
    const {deps, site, material, buy, wish, later} = books;
    const cable = material();
    buy(cable, 10, 100, site);
    await books.sync();
    const restore = backUp(books);
    later(60);
    if (lost > 0) buy(cable, lost, 100, site);
    wish('Гофра', site);
    await books.sync();

    const {db, sync} = await restore();
    later(60);
    const items = [{material_id: cable, qty: restored, price: 100}];
    if (restored > 0) createManualPurchase(db, {doc_date: DAY, object_id: site, items}, deps);
    // The copy's stock and what each phone has added make the sum: 10 + 5 + 2 = 17. The restored
    // phone syncs twice, as a second run must not count the additions again.
    for (const phone of [{db, sync}, {db, sync}, await books.secondPhone()]) {
      expect(await phone.sync()).toMatchObject(DONE);
      expect(placeQty(phone.db, cable, site).own).toBe(metres);
      expect(column(phone.db, 'SELECT stock_qty FROM materials')).toEqual([metres]);
    }
  });

  it('keeps one norm, at its later figure, and one use where both sides have made them', async () => {
    const books = await openSyncingBooks();
    const {deps, site, material, priced, later, onServer} = books;
    const [material_id, drill] = [
      material(),
      material({name: 'Бур', is_reusable: true, resource_objects: 5}),
    ];
    priced('Штроба', 100, 'м');
    await books.sync();
    const restore = backUp(books);
    const work_type_id = column(books.db, 'SELECT id FROM work_types')[0]!;
    function enter(db: Database, qty_per_unit: number): void {
      later(60);
      upsertNorm(db, {work_type_id, material_id, qty_per_unit}, deps);
      createUse(db, {material_id: drill, object_id: site, use_date: DAY}, deps);
    }
    // The figure 2 is entered here first and 3 later on the restored phone, each with a use of the
    // drill. The norm that stays holds 3, and the one live use has the same id on the server and
    // on the restored phone.
    enter(books.db, 2);
    await books.sync();

    const {db, sync} = await restore();
    enter(db, 3);
    expect(await sync()).toMatchObject(DONE);

    const live = (entity: string) => onServer(entity).filter(({deleted}) => !deleted);
    expect(live('consumption_norms')).toMatchObject([{data: {qty_per_unit: 3}}]);
    expect(live('material_uses')).toMatchObject(
      column(db, 'SELECT id FROM material_uses WHERE deleted_at IS NULL').map(id => ({id})),
    );
  });

  it.each([
    ['an edit', copyThatIsBehind],
    ['a move', copyFromBeforeMove],
  ])('comes to the same end of %s wherever a large pull is killed', async (_, copy) => {
    const {restore, standIn} = await copy(201);
    // `phone` is read only when a pause comes, so no pause may come before `restore` has returned.
    // Each snapshot is the state that a phone killed at that pause would start from.
    const killed: Uint8Array[] = [];
    const phone = await restore((name, work) => {
      if (name === 'pause') killed.push(snapshotOf(connectionOf(phone.db)));
      return work();
    });
    expect(await phone.sync()).toMatchObject(DONE);

    expect(killed.length).toBeGreaterThan(5);
    for (const db of killed.map(openSnapshot)) {
      // `suppressed` must be off at each pause, as a phone killed there would start with it still
      // on. Syncing from each such state must end at 12 m with no live wish.
      expect(readTeamState(db).suppressed).toBe(false);
      const {sync} = await syncingPhone(standIn, {contents: {...phone, db}});
      expect(await sync()).toMatchObject(DONE);
      expect(column(db, LIVE_WORK)).toEqual([12]);
      expect(column(db, 'SELECT id FROM buy_items WHERE deleted_at IS NULL')).toEqual([]);
    }
  });

  it('lets the copy win over a start over, and fetches no photo that it has', async () => {
    const books = await openSyncingBooks();
    const {deps, work, priced, photo, standIn, space, onServer, later} = books;
    work(priced('Штроба', 100, 'м'), 10, DAY, {photo_uris: [photo('щит')]});
    await books.sync();
    const restore = backUp(books);
    later(60);
    // Every record becomes a later deletion, which is how a start over looks on the server. The
    // copy must bring them all back live. Its photo is among the files handed to the restored
    // phone, so no download is asked for.
    const gone = onServer().map(record => ({...record, deleted: true, updated_at: deps.now()}));
    standIn.writeRecords(space(), ...gone);

    const {db, sync} = await restore();
    expect(await sync()).toMatchObject(DONE);
    expect(column(db, LIVE_WORK)).toEqual([10]);
    expect(onServer().filter(({deleted}) => deleted)).toEqual([]);
    expect(standIn.requests(DOWNLOAD)).toEqual([]);
  });

  /** The copy knows the cable's card; 5 m were bought for the object later, and then all was wiped. */
  async function copyFromBeforeStartOver() {
    const books = await openSyncingBooks();
    const {deps, site, material, buy, standIn, space, onServer, later} = books;
    const cable = material();
    await books.sync();
    const restore = backUp(books);
    buy(cable, 5, 100, site);
    await books.sync();
    later(60);
    const gone = onServer().map(record => ({...record, deleted: true, updated_at: deps.now()}));
    standIn.writeRecords(space(), ...gone);
    return {...books, ...(await restore()), cable};
  }

  it.each([
    ['before', false],
    ['after', true],
  ])('adds no wiped stock to what is bought %s the first pull', async (_, pullsFirst) => {
    const {db, deps, site, cable, sync, secondPhone} = await copyFromBeforeStartOver();
    if (pullsFirst) await sync();
    const items = [{material_id: cable, qty: 2, price: 100}];
    // The purchase of 2 m must end as 2 m and not as 7 m, whether the wiped records were pulled
    // before it or come in with the sync that follows.
    createManualPurchase(db, {doc_date: DAY, object_id: site, items}, deps);
    expect(await sync()).toMatchObject(DONE);
    expect(placeQty(db, cable, site).own).toBe(2);

    const second = await secondPhone();
    expect(await second.sync()).toMatchObject(DONE);
    expect(placeQty(second.db, cable, site).own).toBe(2);
  });

  it('brings a wiped card back to the server, though no row needed it at first', async () => {
    const {db, deps, site, cable, sync, onServer} = await copyFromBeforeStartOver();
    // After this sync the card still counts as deleted on the server, as no row needs it. The wish
    // names it, so the next run must send it again.
    await sync();
    addBuyItem(db, {name: 'Кабель', material_id: cable, object_id: site, who: 'self'}, deps);
    expect(await sync()).toMatchObject(DONE);
    expect(onServer('materials')).toMatchObject([{id: cable, deleted: false}]);
  });
});
