/*
 * TeamStore is tested against a real set of books with capture on: what it lists from the outbox,
 * how a batch is stored and confirmed, how pulled records land in the tables, and how files are
 * remembered. openStore gives each test fresh books, plus helpers that turn the outbox into a
 * batch to send or into records as the server would return them. Many tests take such records,
 * alter them with changed and pass them to applyRemote. Refusals are checked by their exact
 * message, which also fixes which check comes first.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, onTestFinished, vi} from 'vitest';
import {addBuyItem, deleteBuyItem} from '#/ledger/buying/buy-list';
import type {PendingBatch, PushResult, RemoteRecord} from '#/server/formats/team-records';
import {OPTIONAL_FIELDS} from '#/sync/capture/fields';
import {CHANGED_ON_BOTH_SIDES} from '#/sync/pass/pull/remote-rows';
import {expectRefused} from '../../../tests/books/books';
import {openCapturedBooks} from '../../../tests/sync/captured-books';
import {column} from '../../../tests/sync/syncing-books';
import {TeamStore} from './store';

/**
 * Serves as the batch id and also as the id of a second row that the phone hasn't seen, wherever a
 * test needs one.
 */
const ID = '01900000-0000-7000-a000-000000000001';
/**
 * The server's time on the records from takeOutbox. Where it turns up in shared_at or deleted_at,
 * the value came from the record and not from the phone's clock.
 */
const LATER = '2026-05-01T00:00:00.000Z';

function openStore() {
  const books = openCapturedBooks();
  const {db, deps, site} = books;
  const store = new TeamStore(db, deps);
  const wish = () => addBuyItem(db, {name: 'Клеммы', who: 'self', object_id: site}, deps);

  // Pairs each change with the revision it is based on and with the seq of its outbox entry. Both
  // lists keep the order of the outbox, and the store refuses a batch in which they don't match.
  const batchOfOutbox = (): PendingBatch => {
    const items = store.dirty();
    const changes = items.map(({record}) => ({
      ...record,
      base_revision: store.version(record.entity, record.id),
    }));
    const dirty = items.map(({record: {entity, id}, seq}) => ({entity, id, seq}));
    return {batch: {batch_id: ID, changes}, dirty};
  };

  /** What waits, as the server would hand it out after a change on another phone. */
  const takeOutbox = (): Record<string, RemoteRecord> => {
    // The records are read before confirmAll, which settles the outbox so that they don't clash
    // with changes still waiting. The result is keyed by entity: of several rows of one entity the
    // last remains.
    const records = store.dirty().map(({record}) => ({...record, updated_at: LATER, revision: 5}));
    books.confirmAll();
    return Object.fromEntries(records.map(record => [record.entity, record]));
  };

  return {...books, store, wish, batchOfOutbox, takeOutbox};
}

/**
 * Copies the record and its data, so one taken record can give several variants. Fields in data
 * are merged, while rest replaces those of the record itself, such as id, revision or deleted.
 */
function changed(record: RemoteRecord | undefined, data: object, rest = {}): RemoteRecord {
  return {...record!, data: {...record!.data, ...data}, ...rest};
}

describe('the outbox', () => {
  it('is listed by entity, then by capture, without what is unfit until that changes', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const {db, deps, site, store, wish} = openStore();
    const [first, second, torn, swapped] = [wish(), wish(), wish(), wish()];
    // Deleting captures the first wish again, which moves it behind the second. The object was
    // captured after all the wishes and still comes first, as the entity decides before the order
    // of capture.
    deleteBuyItem(db, first, deps);
    db.run(sql`UPDATE objects SET name = 'Дача'`);
    // Two kinds of damage: a body that isn't JSON, and a sound body whose id differs from the
    // record_id of its entry. Each gets its own reason, and neither holds up the rest of the list.
    db.run(sql`UPDATE _team_dirty SET body = '{' WHERE record_id = ${torn}`);
    db.run(sql`UPDATE _team_dirty SET body = replace(body, ${swapped}, ${ID})`);

    expect(store.dirty().map(({record}) => record.id)).toEqual([site, second, first]);
    expect(store.quarantined()).toEqual([
      {entity: 'buy_items', id: torn, reason: 'Запись не прошла проверку'},
      {entity: 'buy_items', id: swapped, reason: 'Очередь синхронизации повреждена'},
    ]);
    // A new change writes the torn entry afresh, so it is listed again and makes the fourth. The
    // swapped one hasn't changed and stays out.
    deleteBuyItem(db, torn, deps);
    expect(store.dirty()).toHaveLength(4);
    // A reason of 400 characters is cut to 300. The 32 belongs to the swapped entry, the only
    // other one left.
    store.quarantine('objects', site, 0, 'я'.repeat(400));
    expect(column(db, 'SELECT length(reason) FROM _team_quarantine ORDER BY 1')).toEqual([32, 300]);
    warn.mockRestore();
  });
});

describe('a batch', () => {
  it('is stored only whole, alone, and while the outbox stands as it was', () => {
    const {db, store, wish, batchOfOutbox} = openStore();
    const [id] = [wish(), wish()];
    const stored = batchOfOutbox();
    const refused = (message: string, batch = stored) =>
      expectRefused(db, () => store.savePending(batch), message);

    // The list of entries must cover the changes one by one and in the same order; one missing or
    // a reversed list is refused.
    refused('Пачка синхронизации повреждена', {...stored, dirty: stored.dirty.slice(1)});
    refused('Пачка синхронизации повреждена', {...stored, dirty: [...stored.dirty].reverse()});
    // The outbox itself is the same, but the batch was built on the earlier revision of this row.
    // A batch built anew is accepted.
    store.setVersion(db, 'buy_items', id, 2);
    refused('Очередь изменилась во время подготовки пачки');
    store.savePending(batchOfOutbox());
    // The batch passed here is outdated as well, so the message shows that a batch still waiting
    // is noticed first. While it waits, nothing can be pulled either.
    refused('Предыдущая пачка ещё не подтверждена');
    expectRefused(db, () => store.applyRemote([], 1), 'Сначала подтвердите отправленную пачку');
  });

  it('is confirmed only by an answer that fits it, and a newer change stays', () => {
    const {db, deps, site, store, wish, batchOfOutbox, outbox} = openStore();
    const id = wish();
    db.run(sql`UPDATE objects SET name = 'Дача'`);
    const object = {entity: 'objects', id: site, revision: 2} as const;
    const item = {entity: 'buy_items', id, revision: 3} as const;
    const answer = (...saved: PushResult['saved']) =>
      store.acknowledge({saved, server_revision: 3});
    expectRefused(db, () => answer(object, item), 'Нет отправленной пачки');

    store.savePending(batchOfOutbox());
    // In turn: a row missing, one row twice in place of the other, one too many, a revision too
    // low, and a revision above the server's 3. Each leaves the batch waiting, so the right answer
    // still fits below.
    for (const saved of [
      [object],
      [object, object],
      [object, item, item],
      [{...object, revision: 1}, item],
      [object, {...item, revision: 4}],
    ]) {
      expectRefused(
        db,
        () => answer(...saved),
        'Подтверждение не соответствует отправленной пачке',
      );
    }
    // Changed after the batch was stored, so the confirmation may clear only what was sent. The
    // deletion stays in the outbox, now based on revision 3. The answer comes in another order
    // than the batch, which is allowed.
    deleteBuyItem(db, id, deps);
    answer(item, object);
    expect(outbox()).toMatchObject([{id, deleted: true}]);
    expect([store.pending(), store.version('buy_items', id), store.maxVersion()]).toEqual([
      undefined,
      3,
      3,
    ]);
  });
});

describe('pulled records', () => {
  it('are written without being captured, and leave what never travels', () => {
    const {db, deps, site, store, material, buy, card, takeOutbox, outbox} = openStore();
    const cable = material();
    buy(cable, 0.1, 500);
    buy(cable, 2, 500, site);
    // Changes nothing in the row but has it captured, so that takeOutbox returns an object record
    // to work with.
    db.run(sql`UPDATE objects SET name = name`);
    const {objects, material_stock, materials, purchases, purchase_items} = takeOutbox();
    // The object under a new id is added, while the one of revision 1 is older than what the phone
    // holds and leaves the name as it was. Of the two purchases, takeOutbox kept the later one, so
    // the 2 on the site are deleted and the 0.1 remains, whatever quantities the stock record
    // carried.
    store.applyRemote(
      [
        changed(material_stock, {own_qty: 0, customer_qty: 0}),
        changed(materials, {name: 'Провод', is_consumable: true}),
        changed(objects, {name: 'Дача'}, {id: ID}),
        changed(objects, {name: 'Старое имя'}, {revision: 1}),
        ...[purchases, purchase_items].map(record => changed(record, {}, {deleted: true})),
      ],
      7,
    );
    expect(card(cable)).toEqual([0.1, 0, 500]);
    expect(column(db, 'SELECT name || is_consumable FROM materials')).toEqual(['Провод1']);
    expect(db.all(sql`SELECT name, shared_at FROM objects`)).toEqual([
      {name: 'Дом', shared_at: deps.now()},
      {name: 'Дача', shared_at: LATER},
    ]);
    expect(column(db, 'SELECT deleted_at FROM purchases')).toEqual([null, LATER]);
    expect(store.state()).toMatchObject({cursor: 7, suppressed: false});
    expect(outbox()).toEqual([]);
  });

  // The wish was never confirmed, so the phone's own content wins and still waits to be sent. Only
  // revision 4 is taken over, which the next batch then names as its base.
  it('give a row without a version only its revision', () => {
    const {db, store, wish, outbox} = openStore();
    const id = wish();
    store.applyRemote([changed({...store.dirty()[0]!.record, revision: 4}, {name: 'Гофра'})], 4);
    expect(column(db, 'SELECT name FROM buy_items')).toEqual(['Клеммы']);
    expect([store.version('buy_items', id), outbox().length]).toEqual([4, 1]);
  });

  it('let a price line replace another, in whatever order they come', () => {
    const {db, store, priced, takeOutbox} = openStore();
    priced('Розетка', 100);
    const {object_works: old} = takeOutbox();
    const next = changed(old, {price: 200}, {id: ID});
    // The new line stands ahead of the deletion of the old one. Written in this order, both would
    // be live for a moment.
    store.applyRemote([next, changed(old, {}, {deleted: true})], 5);
    expect(column(db, 'SELECT price FROM object_works WHERE deleted_at IS NULL')).toEqual([200]);
  });

  it('leave a column as it is where an older build has sent none', () => {
    OPTIONAL_FIELDS.buy_items = ['note'];
    // The list of optional fields is shared by the whole module, so the entry is removed even if
    // the test fails.
    onTestFinished(() => void delete OPTIONAL_FIELDS.buy_items);
    const {db, store, wish, takeOutbox} = openStore();
    wish();
    db.run(sql`UPDATE buy_items SET note = 'красные'`);
    const newer = takeOutbox().buy_items;
    const older = changed(newer, {name: 'Гофра'});
    // The data was copied by changed, so the newer record keeps its note. A missing field leaves
    // 'красные' in place, while a field that is sent is written as usual.
    delete older.data.note;
    store.applyRemote([older, changed(newer, {note: 'синие'}, {id: ID})], 5);
    expect(db.all(sql`SELECT name, note FROM buy_items ORDER BY id`)).toEqual([
      {name: 'Гофра', note: 'красные'},
      {name: 'Клеммы', note: 'синие'},
    ]);
  });

  it('may be deleted ones that name a row which never came', () => {
    const {db, store, wish, takeOutbox} = openStore();
    wish();
    const dangling = changed(takeOutbox().buy_items, {done_purchase_id: ID}, {deleted: true});
    // The first record deletes the row that exists, though it names a purchase that doesn't. The
    // second is for a row the phone never had: deleted already, it isn't created, so one row
    // remains.
    store.applyRemote([dangling, {...dangling, id: ID}], 5);
    expect(column(db, 'SELECT deleted_at FROM buy_items')).toEqual([LATER]);
  });

  it('are refused all together', () => {
    const {db, store, priced, work, takeOutbox} = openStore();
    work(priced('Розетка', 100), 1, '2026-03-10', {photo_uris: ['file:///a.jpg']});
    const {object_works, outputs, output_photos} = takeOutbox();
    const fine = changed(outputs, {note: 'Кухня'});
    // Leaves a change of the phone's own waiting, which clashes with the pulled price of 300. The
    // empty pull then sets the cursor to 3 for the cases below.
    db.run(sql`UPDATE object_works SET price = 200`);
    store.applyRemote([], 3);

    const refused = (message: string, records: RemoteRecord[], cursor = 5) =>
      expectRefused(db, () => store.applyRemote(records, cursor), message);
    refused(CHANGED_ON_BOTH_SIDES, [fine, changed(object_works, {price: 300})]);
    refused('В записи синхронизации неизвестный путь файла', [output_photos!]);
    refused('Повтор записи в снимке сервера', [fine, fine]);
    // The cursor may not lie below a record that comes with it, here 4 against revision 5, nor go
    // back behind the stored one, here 2 against 3.
    refused('Неверный курсор синхронизации', [fine], 4);
    refused('Неверный курсор синхронизации', [], 2);
  });
});

it('a file may move, but never changes its content', () => {
  const {db, store} = openStore();
  const [digest, other] = ['a'.repeat(64), 'b'.repeat(64)];
  store.rememberFile(ID, 'file:///a.jpg', digest);
  // The same id and digest under a new path replace the old path, so the first one no longer finds
  // the file.
  store.rememberFile(ID, 'file:///b.jpg', digest);
  expect(['a', 'b'].map(name => store.fileForUri(`file:///${name}.jpg`, digest))).toEqual([
    undefined,
    ID,
  ]);
  // For a known id another digest is refused. So are a path that isn't a local file and a digest
  // in capitals, since digests are compared as lowercase text.
  const remember = (uri: string, sha256: string) => () => store.rememberFile(ID, uri, sha256);
  expectRefused(db, remember('file:///b.jpg', other), 'Нельзя заменить файл бригады');
  expectRefused(db, remember('https://b.jpg', digest), 'Некорректный файл бригады');
  expectRefused(db, remember('file:///b.jpg', 'A'.repeat(64)), 'Некорректный файл бригады');
});
