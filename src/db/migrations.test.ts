/*
 * Checks what the migrations do to rows that already exist, not just to the schema. A test opens a
 * database at the first so many migrations, fills it with rows of that age through raw SQL,
 * upgrades it and reads the result. The number given to memoryDb therefore decides which
 * migrations still have to run over the rows: rows inserted after the upgrade would prove nothing.
 * Inserts must name columns that exist at that version, whatever the current schema says.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {memoryDb, migrate} from '../../tests/support';
import type {Database} from './database';
import {migrateTo} from './migrate';
import type {SqlValue} from './sql-connection';

const AT = '2025-01-01T00:00:00.000Z';

/** Rows of an older schema, which the query builder no longer knows. */
function insert(db: Database, table: string, row: Record<string, SqlValue>): void {
  // Keys and values of one object come in the same order, so the two lists match. Names are quoted
  // as identifiers, values are bound as parameters.
  const columns = Object.keys(row).map(column => sql.identifier(column));
  const values = Object.values(row).map(value => sql`${value}`);
  db.run(sql`
    INSERT INTO ${sql.identifier(table)} (${sql.join(columns, sql`, `)})
    VALUES (${sql.join(values, sql`, `)})
  `);
}

/**
 * Spread first in a row, so that a later created_at or updated_at replaces the one given here.
 */
const stamped = (id: string) => ({id, created_at: AT, updated_at: AT});

describe("the customer's material moves to objects, then all stock to places", () => {
  // Six migrations have run, so the next one is 0006_customer_stock_by_object, the first that has
  // to divide the customer's material by object.
  function oldBooks(): Database {
    const db = memoryDb(6);
    for (const id of ['house', 'flat']) insert(db, 'objects', {...stamped(id), name: id});
    return db;
  }

  // Claims the whole stock as the customer's. The migrations have to work the true share out from
  // purchases and write-offs, so a customer_qty left as it was would show up in the checks.
  function material(db: Database, id: string, stock: number, more = {}): void {
    insert(db, 'materials', {
      ...stamped(id),
      name: id,
      unit: 'м',
      stock_qty: stock,
      customer_qty: stock,
      ...more,
    });
  }

  // Shared by purchases and write-offs and not set back between tests, so no id comes twice within
  // a database.
  let count = 0;
  // Makes a purchase with a single line, both numbered by the same count. The extra columns go to
  // the purchase, so a deleted one still has a live line.
  function supplied(db: Database, id: string, object: string | null, qty: number, more = {}) {
    const purchase = `purchase-${++count}`;
    insert(db, 'purchases', {
      ...stamped(purchase),
      object_id: object,
      doc_date: '2025-01-01',
      total: 0,
      source: 'manual',
      is_customer_supplied: 1,
      ...more,
    });
    insert(db, 'purchase_items', {
      ...stamped(`item-${count}`),
      purchase_id: purchase,
      material_id: id,
      qty,
      price: 0,
    });
  }

  // The whole quantity is taken from the customer's material, at no cost.
  function writtenOff(db: Database, id: string, object: string, customerQty: number, more = {}) {
    insert(db, 'writeoffs', {
      ...stamped(`writeoff-${++count}`),
      object_id: object,
      material_id: id,
      qty: customerQty,
      customer_qty: customerQty,
      cost: 0,
      ...more,
    });
  }

  // SQLite sorts NULL first, so the warehouse row, which has no object, comes before the places at
  // objects.
  const places = (db: Database, id: string) =>
    db.all(sql`
      SELECT object_id, own_qty, customer_qty FROM material_stock
      WHERE material_id = ${id} ORDER BY object_id
    `);
  const customerQty = (db: Database, id: string) =>
    db.all<{qty: number}>(sql`SELECT customer_qty AS qty FROM materials WHERE id = ${id}`)[0]?.qty;

  it('keeps what the customer brought and has not been written off', () => {
    const db = oldBooks();
    // For the house 10.3 − 4.1 = 6.2, as the deleted write-off of 1 doesn't count. For the flat 5
    // stays, as the purchase of 50 is deleted and that of 20 is not the customer's. Together that
    // is 11.2, and the remaining 26 − 11.2 = 14.8 is the warehouse's own.
    material(db, 'cable', 26);
    supplied(db, 'cable', 'house', 10.3);
    writtenOff(db, 'cable', 'house', 4.1);
    writtenOff(db, 'cable', 'house', 1, {deleted_at: AT});
    supplied(db, 'cable', 'flat', 5);
    supplied(db, 'cable', 'flat', 50, {deleted_at: AT});
    supplied(db, 'cable', 'flat', 20, {is_customer_supplied: 0});

    // Stops after the seventh migration because customer_stock exists only for a while: a later
    // one moves its rows to material_stock and drops it.
    migrateTo(db, 7);
    // The match is exact, while 10.3 − 4.1 gives 6.200000000000001 in binary fractions, so the
    // migration has to round.
    expect(
      db.all(sql`SELECT material_id, object_id, qty FROM customer_stock ORDER BY object_id`),
    ).toEqual([
      {material_id: 'cable', object_id: 'flat', qty: 5},
      {material_id: 'cable', object_id: 'house', qty: 6.2},
    ]);
    expect(customerQty(db, 'cable')).toBe(11.2);

    migrate(db);
    expect(places(db, 'cable')).toEqual([
      {object_id: null, own_qty: 14.8, customer_qty: 0},
      {object_id: 'flat', own_qty: 0, customer_qty: 5},
      {object_id: 'house', own_qty: 0, customer_qty: 6.2},
    ]);
    expect(customerQty(db, 'cable')).toBe(11.2);
    // Also finds an index left behind under a name that begins like the table's.
    expect(db.all(sql`SELECT name FROM sqlite_master WHERE name LIKE 'customer_stock%'`)).toEqual(
      [],
    );
  });

  // Three ways to have nothing left at an object: no object to keep it at, 3 − 4 below zero, and
  // 0.8 − 0.7 − 0.1, which in binary fractions leaves a tiny remainder instead of zero. Without
  // rounding, the last would leave a place with next to nothing in it.
  it.each([
    {what: 'brought to no object', object: null, brought: 10, used: [4]},
    {what: 'written off beyond what was brought', object: 'house', brought: 3, used: [4]},
    {what: 'used up to the last thousandth', object: 'house', brought: 0.8, used: [0.7, 0.1]},
  ])('leaves no place for material $what', ({object, brought, used}) => {
    const db = oldBooks();
    material(db, 'pipe', 7);
    supplied(db, 'pipe', object, brought);
    for (const qty of used) writtenOff(db, 'pipe', 'house', qty);

    migrate(db);
    // With no customer's share left, the full stock of 7 counts as own.
    expect(places(db, 'pipe')).toEqual([{object_id: null, own_qty: 7, customer_qty: 0}]);
    expect(customerQty(db, 'pipe')).toBe(0);
  });

  it('gives every material a warehouse row in whole thousandths, also deleted and empty ones', () => {
    const db = oldBooks();
    material(db, 'gone', 0, {deleted_at: AT});
    // 0.3 − 0.1 gives 0.19999999999999998 in binary fractions; the exact 0.2 expected below holds
    // only if the migration rounds.
    material(db, 'paint', 0.3);
    supplied(db, 'paint', 'house', 0.1);
    migrate(db);
    // A material that is deleted and has no stock still gets its row, with zeros.
    expect(places(db, 'gone')).toEqual([{object_id: null, own_qty: 0, customer_qty: 0}]);
    expect(places(db, 'paint')[0]).toEqual({object_id: null, own_qty: 0.2, customer_qty: 0});
  });

  it('stamps the rows it makes', () => {
    const db = oldBooks();
    material(db, 'paint', 1);
    migrate(db);
    const [row] = db.all<{id: string; created_at: string; updated_at: string}>(
      sql`SELECT * FROM material_stock`,
    );
    expect(row?.id).toMatch(/^[0-9a-f]{32}$/);
    // Parsing and printing again returns the same text only for the full form with milliseconds
    // and Z, the one toISOString gives. Rows stamped in SQL thus compare as text with those
    // stamped by the app.
    expect(new Date(row!.created_at).toISOString()).toBe(row!.created_at);
    expect(row?.updated_at).toBe(row?.created_at);
  });
});

describe('whether changes are captured for crews', () => {
  const armed = (db: Database) => db.all(sql`SELECT armed, status FROM _team_state`);

  // The last number is the expected armed. A single trace of sharing is enough: an object with
  // shared_at, a version or a queued row. An object without shared_at arms nothing.
  it.each([
    ['a shared object', 'objects', {...stamped('house'), name: 'Дом', shared_at: AT}, 1],
    ['a version', '_team_versions', {entity: 'objects', record_id: 'house', revision: 1}, 1],
    ['an outgoing row', '_team_dirty', {entity: 'objects', record_id: 'a', seq: 1, body: ''}, 1],
    ['only an own object', 'objects', {...stamped('house'), name: 'Дом'}, 0],
  ])('with %s', (_, table, row, expected) => {
    // The trace has to be there before the remaining migrations run, as they derive armed from
    // what they find.
    const db = memoryDb(22);
    insert(db, table, row);
    migrate(db);
    expect(armed(db)).toEqual([{armed: expected, status: 'ok'}]);
  });
});

it('an object locked by an earlier release stays locked and stops no migration', () => {
  const db = memoryDb(20);
  insert(db, 'objects', {...stamped('house'), name: 'Дом'});
  insert(db, 'razu_transfer_markers', {
    id: 'marker',
    object_id: 'house',
    space_id: 'space',
    phase: 'active',
    source_fingerprint: '',
    archive_json: '[]',
    backup_uri: '',
    workspace_uri: '',
    created_at: AT,
    updated_at: AT,
  });
  migrate(db);
  // The upgrade itself must get through with the marker in place, yet the database must still
  // refuse a plain update of the object afterwards.
  expect(() => db.run(sql`UPDATE objects SET name = 'Дача'`)).toThrow();
});

it('what earlier releases have merged, or priced later, is known by its last change', () => {
  const db = memoryDb(46);
  // Three days in a row; the distinct times show below which event a stamp was taken from.
  const [bought, merged, priced] = ['02', '03', '04'].map(day => `2025-01-${day}T00:00:00.000Z`);
  const card = {name: 'Кабель', unit: 'м'};
  insert(db, 'materials', {...stamped('kept'), ...card});
  // Same name and unit as the kept card, and deleted at the moment of the merge: this is what ties
  // the two together.
  insert(db, 'materials', {...stamped('dropped'), ...card, deleted_at: merged!});
  const purchase = {doc_date: '2025-01-01', total: 0, source: 'manual'};
  insert(db, 'purchases', {...stamped('receipt'), ...purchase, created_at: bought!});
  const line = {purchase_id: 'receipt', material_id: 'kept', qty: 1, price: 100};
  insert(db, 'purchase_items', {...stamped('own'), ...line});
  // Last changed at the very time the other card was deleted, so it counts as moved by the merge.
  // The line above still has its first stamp and gets no merged_at.
  insert(db, 'purchase_items', {...stamped('of the other card'), ...line, updated_at: merged!});
  const used = {material_id: 'kept', qty: 1, cost: 100};
  // Created on the 1st, before the purchase of the 2nd, and changed on the 4th: its price came
  // later, so priced_at becomes the 4th.
  insert(db, 'writeoffs', {...stamped('before it was bought'), ...used, updated_at: priced!});
  const after = {created_at: merged!, updated_at: priced!};
  // Changed on the 4th too, but created on the 3rd, when the purchase was already there; a later
  // change alone doesn't make it priced later.
  insert(db, 'writeoffs', {...stamped('after it was bought'), ...used, ...after});
  migrate(db);
  expect(db.values(sql`SELECT id, merged_at FROM purchase_items ORDER BY 1`)).toEqual([
    ['of the other card', merged],
    ['own', null],
  ]);
  expect(db.values(sql`SELECT id, priced_at FROM writeoffs ORDER BY 1`)).toEqual([
    ['after it was bought', null],
    ['before it was bought', priced],
  ]);
  // The surviving card takes the time at which the other was deleted.
  expect(db.values(sql`SELECT merged_at FROM materials WHERE id = 'kept'`)).toEqual([[merged]]);
});

// The numbers are made_here, restored and the expected other_device. Only a price line that was
// not made here, in books that were not restored, proves another device. A purchase with the same
// made_here of 0 proves nothing.
it.each<[string, entity: string, made_here: number, restored: number, expected: number]>([
  ['a price line of another device', 'object_works', 0, 0, 1],
  ['only its own', 'object_works', 1, 0, 0],
  ['a record of which nobody noted whose it is', 'purchases', 0, 0, 0],
  ['those of its own copy', 'object_works', 0, 1, 0],
])('a phone that knows %s', (_, entity, made_here, restored, expected) => {
  const db = memoryDb(48);
  db.run(sql`UPDATE _team_state SET restored = ${restored}`);
  insert(db, '_team_versions', {entity, record_id: 'line', revision: 1, made_here});
  migrate(db);
  expect(db.values(sql`SELECT other_device FROM _team_state`)).toEqual([[expected]]);
});

it.each([0, 1])('another device that was known (%i) stays in use for a while', other_device => {
  const db = memoryDb(51);
  db.run(sql`UPDATE _team_state SET other_device = ${other_device}`);
  migrate(db);
  const [[until]] = db.values<[string | null]>(sql`SELECT other_device_until FROM _team_state`) as [
    [string | null],
  ];
  // Both times are ISO text of one form, so comparing them as text compares them as times. A flag
  // of 1 must give an end that is still ahead; with 0 there is none, or it has passed.
  expect(until !== null && until > new Date().toISOString()).toBe(other_device === 1);
});

// The number is other_device. Without another device, a record with made_here 0 is this phone's
// own, come back from the server, and must not be marked as elsewhere.
it.each([
  ['another device has', 1, ['received']],
  ['only this device has, and heard of again', 0, []],
])('what %s entered moves that one’s warehouse', (_, other_device, expected) => {
  const db = memoryDb(50);
  db.run(sql`UPDATE _team_state SET other_device = ${other_device}`);
  insert(db, 'materials', {...stamped('glue'), name: 'Клей', unit: 'кг'});
  const of = {material_id: 'glue', qty: 1};
  // Each kind of record comes in three states: made_here 0, made_here 1, and no version row at
  // all, which null stands for.
  for (const [id, made_here] of Object.entries({received: 0, sent: 1, unsent: null})) {
    insert(db, 'writeoffs', {...stamped(id), ...of, cost: 0});
    insert(db, 'stock_moves', {...stamped(id), ...of, move_date: '2025-01-01'});
    insert(db, 'purchases', {...stamped(id), doc_date: '2025-01-01', total: 0, source: 'manual'});
    if (made_here === null) continue;
    for (const entity of ['writeoffs', 'stock_moves', 'purchases']) {
      insert(db, '_team_versions', {entity, record_id: id, revision: 1, made_here});
    }
  }
  migrate(db);
  for (const table of ['writeoffs', 'stock_moves', 'purchases']) {
    // A bare column as the condition holds for non-zero values only, so both 0 and NULL are left
    // out.
    const found = db.values(sql`SELECT id FROM ${sql.identifier(table)} WHERE elsewhere`);
    expect(found.flat()).toEqual(expected);
  }
});

it('an object says what the server holds of it, unless it has changed here since', () => {
  const db = memoryDb(60);
  for (const id of ['house', 'changed']) {
    insert(db, 'objects', {...stamped(id), name: 'Дом', markup_works_pct: 10});
    insert(db, '_team_versions', {entity: 'objects', record_id: id, revision: 1});
  }
  // A row still waiting to go out means the local object may differ from the server's, so its
  // present content can't be taken for what the server holds.
  insert(db, '_team_dirty', {entity: 'objects', record_id: 'changed', seq: 1, body: '{}'});
  migrate(db);
  const held = db.values<[string | null]>(sql`SELECT data FROM _team_versions ORDER BY record_id`);
  // The rows are sorted by record_id, so 'changed' comes before 'house'. A missing data is read as
  // the JSON text null and gives null.
  const [changed, house] = held.map(([data]) => JSON.parse(data ?? 'null') as object | null);
  expect(changed).toBeNull();
  // The address was not set on insert, yet has to stand in the stored data as null and not be left
  // out.
  expect(house).toMatchObject({name: 'Дом', markup_works_pct: 10, address: null});
});

it('a bill that went out before its words were kept has those that it is known by', () => {
  const db = memoryDb(49);
  const customer = {customer_name: 'Анна', customer_phone: '+7 900'};
  insert(db, 'objects', {...stamped('house'), name: 'Дом', ...customer});
  insert(db, 'objects', {...stamped('locked'), name: 'Баня'});
  const days = {period_from: '2025-01-01', period_to: '2025-01-31', total_fact: 0, total_billed: 0};
  // Each object gets one report with sent_at and one draft without. Drafts must stay without
  // words, so of four reports at most two could have them.
  for (const object_id of ['house', 'locked']) {
    insert(db, 'reports', {...stamped(object_id), ...days, object_id, sent_at: AT});
    insert(db, 'reports', {...stamped(`${object_id}, draft`), ...days, object_id});
  }
  insert(db, 'materials', {...stamped('tile'), name: 'Плитка', unit: 'м²'});
  const supplied = {material_id: 'tile', qty: 1, cost: 0, customer_qty: 1};
  // This write-off is what brings the tile into the words of the house's report; name and unit are
  // taken from the material's card.
  insert(db, 'writeoffs', {...stamped('used'), ...supplied, object_id: 'house'});
  // The active marker locks this object. Its sent report has to stay without words, and the lock
  // must not stop the migration for the other one.
  insert(db, 'razu_transfer_markers', {
    ...{id: 'marker', object_id: 'locked', space_id: 'space', phase: 'active', created_at: AT},
    ...{source_fingerprint: '', archive_json: '[]', backup_uri: '', workspace_uri: ''},
    updated_at: AT,
  });
  migrate(db);
  const stored = db.values<[string, string]>(
    sql`SELECT id, sent_words FROM reports WHERE sent_words IS NOT NULL`,
  );
  // Only the house's sent report is left. With nothing set about the performer and foreman, they
  // get an empty name and a null phone.
  expect(stored.map(([id, words]) => [id, JSON.parse(words) as unknown])).toEqual([
    [
      'house',
      {
        sent_at: AT,
        performer: {name: '', phone: null},
        customer: {name: 'Анна', phone: '+7 900'},
        foreman: {name: '', phone: null},
        object: {name: 'Дом', address: null},
        materials: {tile: {name: 'Плитка', unit: 'м²'}},
      },
    ],
  ]);
});

// The third member of the noted clash tells a deletion from an edit. With false, or with no third
// member in the short form, the stop is lifted and the status becomes ok. With true, or with no
// clash noted, the conflict stays.
it.each([
  ['an edit', '["outputs","o1",false,[["qty",4,2]]]', 'ok'],
  ['an edit, as older builds noted it', '["outputs","o1"]', 'ok'],
  ['a deletion', '["objects","o1",true,[]]', 'conflict'],
  ['a refusal', null, 'conflict'],
])('a sync that had stopped at %s', (_, clash, status) => {
  const db = memoryDb(63);
  db.run(sql`UPDATE _team_state SET status = 'conflict', clash = ${clash}`);
  migrate(db);
  expect(db.values(sql`SELECT status FROM _team_state`)).toEqual([[status]]);
});
