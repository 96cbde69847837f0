/*
 * Runs the capture triggers on books in memory and reads what they leave in the outbox. Most cases
 * change rows through the ledger or by plain SQL, then compare the queued records; `confirmAll`
 * marks the point from which the server is taken to know what was queued. The other cases look at
 * the query plans of the conditions that the triggers are built from, and at how triggers and
 * guards are mended, taken down and put back around migrations.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {addBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {createObject} from '#/ledger/objects/objects';
import {upsertNorm} from '#/ledger/prices/norms';
import {createWorkType} from '#/ledger/prices/work-types';
import {migrate, memoryDb} from '../../../tests/support';
import {openCapturedBooks} from '../../../tests/sync/captured-books';
import {column} from '../../../tests/sync/syncing-books';
import {OBJECT_TABLES} from './entity-order';
import {openForTeam} from './opening';
import {readTeamState, writeTeamState} from './state';
import {ofObject, scope} from './statements';
import {
  afterMigrations,
  beforeMigrations,
  ensureTeamTriggers,
  TEAM_TRIGGER_COUNT,
  teamTriggerNames,
  TRIGGER_PREFIX,
} from './triggers';

describe('capture', () => {
  it('queues a price line with its work, norms and their materials, under one number', () => {
    const {db, deps, material, outbox, confirmAll} = openCapturedBooks();
    const work_type_id = createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 100}, deps);
    upsertNorm(db, {work_type_id, material_id: material(), qty_per_unit: 2}, deps);
    // No norm names this material, so it must stay out below, where just one material is expected.
    material({name: 'Лишний'});
    // The work, the norm and the materials stay on the phone as long as no shared object needs
    // them.
    expect(outbox()).toEqual([]);

    openForTeam(db, createObject(db, {name: 'Дача'}, deps), deps);
    const [object, ...rest] = outbox();
    expect(object!.entity).toBe('objects');
    expect(rest.map(({entity}) => entity).sort()).toEqual([
      'consumption_norms',
      'materials',
      'object_works',
      'work_types',
    ]);
    // The price line and the dictionary rows it pulls in are written under one bump of the
    // sequence. The object, taken off above, isn't part of this.
    expect(new Set(rest.map(({seq}) => seq)).size).toBe(1);

    // Once confirmed, the dictionary rows are known, and the second object brings only itself and
    // its price line.
    confirmAll();
    openForTeam(db, createObject(db, {name: 'Гараж'}, deps), deps);
    expect(outbox().map(({entity}) => entity)).toEqual(['objects', 'object_works']);
  });

  it('keeps one row a record, with its latest state, flags as flags and no raw answer', () => {
    const {db, site, material, buy, outbox} = openCapturedBooks();
    const id = buy(material(), 2, 500, site, {no_document: true});
    // The purchase is waiting already, so this capture replaces its body and its number instead of
    // adding a row. That is why its `seq` has to equal the current sequence. The raw answer is set
    // here to show that it still travels as null.
    db.run(sql`UPDATE purchases SET supplier = 'База', llm_raw = '{}'`);
    const data = {supplier: 'База', llm_raw: null, no_document: true, is_customer_supplied: false};
    expect(outbox('purchases')).toMatchObject([
      {id, data, deleted: false, seq: readTeamState(db).sequence},
    ]);
  });

  it('leaves the warehouse and the counts of a card alone', () => {
    const {db, site, material, buy, outbox, confirmAll} = openCapturedBooks();
    const cable = material();
    buy(cable, 2, 500, site);
    confirmAll();
    // Without a site the purchase goes to the warehouse, which is out of scope. The name changed
    // next is a column of the card that travels, so that update is captured.
    buy(cable, 5, 700);
    expect(outbox()).toEqual([]);
    db.run(sql`UPDATE materials SET name = 'Провод'`);
    expect(outbox()).toMatchObject([{id: cable, data: {name: 'Провод'}}]);
  });

  it('sends a move only when crews see both its ends', () => {
    const {db, deps, site, object, material, outbox} = openCapturedBooks();
    const [cable, personal] = [material(), object('Дача')];
    // A move needs at least one end, and each end that is given has to be a shared object. From
    // the warehouse to the site passes; from the site to 'Дача' fails, as that one isn't shared;
    // with both ends null there is no object at all. Only the first id is kept for the comparison.
    const [fromWarehouse] = [
      [null, site],
      [site, personal],
      [null, null],
    ].map(([from, to]) => {
      const id = deps.newId();
      db.run(sql`
        INSERT INTO stock_moves (id, created_at, updated_at, material_id, from_object_id, to_object_id, qty, move_date)
        VALUES (${id}, '', ${deps.now()}, ${cable}, ${from}, ${to}, 1, '')`);
      return id;
    });
    expect(outbox('stock_moves').map(({id}) => id)).toEqual([fromWarehouse]);
  });

  // Either flag alone is enough to switch capture off. The purchase tries rows that enter, and
  // clearing `shared_at` tries rows that leave.
  it.each([{suppressed: 1}, {armed: 0}])('is off with %j', state => {
    const {db, site, material, buy, outbox} = openCapturedBooks();
    writeTeamState(db, state);
    buy(material(), 2, 500, site);
    db.run(sql`UPDATE objects SET shared_at = NULL`);
    expect(outbox()).toEqual([]);
  });
});

describe('a row that leaves', () => {
  const UNSEEN = 'never learned of';

  it.each([UNSEEN, 'has confirmed', 'may be receiving'])('and that the server %s', knowledge => {
    const {db, deps, site, outbox, confirmAll} = openCapturedBooks();
    const ids = [1, 2].map(() =>
      addBuyItem(db, {name: 'Клеммы', who: 'self', object_id: site}, deps),
    );
    if (knowledge === 'has confirmed') confirmAll();
    if (knowledge === 'may be receiving') {
      const dirty = ids.map(id => ({entity: 'buy_items', id}));
      // A batch in flight may have arrived although no answer has come, so its ids count as known
      // to the server and have to be withdrawn by a deletion.
      db.run(sql`INSERT INTO _team_pending VALUES (1, ${JSON.stringify({dirty})})`);
    }
    const updated_at = '2026-05-01T00:00:00.000Z';
    db.run(
      sql`UPDATE buy_items SET object_id = NULL, updated_at = ${updated_at} WHERE id = ${ids[0]}`,
    );
    db.run(sql`DELETE FROM buy_items WHERE id = ${ids[1]}`);
    // The row that moved away is sent as deleted with the object it has left, not with the null it
    // holds now, and with the time of that update. The second row is gone from its table, so its
    // deletion can only come from what the trigger saw.
    const withdrawn = [
      {id: ids[0], deleted: true, updated_at, data: {object_id: site}},
      {id: ids[1], deleted: true},
    ];
    // An empty array matches only an empty outbox: what the server never learned of is dropped
    // without a deletion.
    expect(outbox()).toMatchObject(knowledge === UNSEEN ? [] : withdrawn);
  });

  it('takes its lines along, and is named no more until it comes back', () => {
    const {db, deps, site, material, buy, outbox} = openCapturedBooks();
    const purchase = buy(material(), 2, 500, site, {cash_out: false});
    const item = addBuyItem(db, {name: 'Кабель', who: 'self', object_id: site}, deps);
    setBuyDone(db, item, true, deps, purchase);

    // Only the purchase is updated, but its lines go with it, since they reach their object
    // through it. Nothing was confirmed, so they vanish from the outbox instead of waiting as
    // deleted. The buy item stays in scope and is captured again with its reference as null.
    db.run(sql`UPDATE purchases SET object_id = NULL`);
    expect([...outbox('purchases'), ...outbox('purchase_items')]).toEqual([]);
    expect(outbox('buy_items')).toMatchObject([{data: {done_purchase_id: null}}]);

    // The return has to queue the lines and the buy item again, though this statement touches
    // neither table.
    db.run(sql`UPDATE purchases SET object_id = ${site}`);
    expect(outbox('purchase_items')).toMatchObject([{data: {purchase_id: purchase}}]);
    expect(outbox('buy_items')).toMatchObject([{data: {done_purchase_id: purchase}}]);
  });
});

it('finds the rows of an object by indexes; the buy list has none', () => {
  const db = memoryDb();
  const scanning = OBJECT_TABLES.filter(entity => {
    const where = `${ofObject(entity, 'r', 'x')} AND ${scope(entity, 'r')}`;
    // SQLite only plans the query, so the object 'x' needn't exist. A detail that starts with SCAN
    // means that the whole table is read, where an index would give SEARCH.
    const plan = sql.raw(`EXPLAIN QUERY PLAN SELECT * FROM ${entity} r WHERE ${where}`);
    return db.all<{detail: string}>(plan).some(({detail}) => detail.startsWith('SCAN'));
  });
  // The one index of the price lines holds only live ones.
  expect(scanning).toEqual(['object_works', 'buy_items']);
});

describe('the triggers', () => {
  // Compares the full SQL of the guards, so one that came back altered would show as well as one
  // that is missing.
  const guards = (db: ReturnType<typeof memoryDb>) =>
    column(db, `SELECT sql FROM sqlite_master WHERE name GLOB 'razu_guard_*' ORDER BY name`);

  it('are mended where one is missing or out of date, and armed where something is shared', () => {
    const {db} = openCapturedBooks();
    const trigger = `${TRIGGER_PREFIX}outputs_enter`;
    db.run(sql.raw(`DROP TRIGGER ${trigger}`));
    db.run(sql`CREATE TRIGGER team_v1_old AFTER INSERT ON objects BEGIN SELECT 1; END`);
    // Reading the state throws when its row is gone, so the last expectation also proves that the
    // row was made anew. It is armed because the books hold a shared object.
    db.run(sql`DELETE FROM _team_state`);
    expect(ensureTeamTriggers(db)).toEqual([trigger]);
    // The number is written out, so adding or removing a trigger means changing it here and in the
    // next test.
    expect([teamTriggerNames(db).length, TEAM_TRIGGER_COUNT()]).toEqual([76, 76]);
    expect(readTeamState(db).armed).toBe(true);
  });

  it('stand aside with the guards while migrations run; a broken guard waits', () => {
    const {db} = openCapturedBooks();
    const before = guards(db);
    beforeMigrations(db);
    expect([...teamTriggerNames(db), ...guards(db)]).toEqual([]);

    // This SQL can't be parsed. Its failure must not keep the other guards from coming back, and
    // it is reported by name and stays in the stash.
    db.run(sql`INSERT INTO _team_trigger_stash VALUES ('razu_guard_broken', 'CREATE TRIGGER')`);
    expect(afterMigrations(db)).toEqual(['razu_guard_broken']);
    expect(guards(db)).toEqual(before);
    expect(teamTriggerNames(db)).toHaveLength(76);
    expect(column(db, 'SELECT name FROM _team_trigger_stash')).toEqual(['razu_guard_broken']);
  });

  it('leave the guards of a database that has no stash yet', () => {
    const db = memoryDb(20);
    // With no stash to put the guards in, this must neither fail nor drop them. After the
    // migrations they have to equal those of freshly made books.
    beforeMigrations(db);
    migrate(db);
    expect(afterMigrations(db)).toEqual([]);
    expect(guards(db)).toEqual(guards(memoryDb()));
    // Nothing is shared in these books, so the triggers stay unarmed.
    expect(readTeamState(db).armed).toBe(false);
  });
});
