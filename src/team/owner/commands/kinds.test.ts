/*
 * Runs each kind of owner command once against freshly opened books and checks the rows it leaves.
 * `CASES` gives a payload and the expected live rows for every kind, and one parametrised test
 * takes them all through the same steps. It refuses a stray key, enters the command, compares
 * tables, looks up the returned records and sends the same command again. The typing by
 * `CommandKind` makes a new kind fail to compile until it has a case.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {everything, expectPlacesMatchCards} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import type {CabinetBooks} from '../../../../tests/team/cabinet-books';
import {DAY, FILE, FILE_URI, openCabinetBooks} from '../../../../tests/team/cabinet-books';
import type {CommandKind} from './payloads';
import {OWNER_COMMAND_KINDS} from './payloads';

/** A payload, and all live rows of some tables after it, as far as their columns matter. */
type Case = (books: CabinetBooks) => [payload: object, after: Record<string, object[]>];

/**
 * `toMatchObject` accepts any row for an empty object, so this holds a row's place in the list and
 * says nothing of its columns.
 */
const AS_BEFORE = {};
/**
 * Array lengths must match too, so the count fixes how many rows stand before the ones of
 * interest.
 */
const asBefore = (count: number) => Array<object>(count).fill(AS_BEFORE);
const PIPE_PAID = {category: 'material', amount: 200_00};

/**
 * Cases are functions, because their ids exist only once the books are open. Tables that a case
 * leaves out are not compared with expected rows.
 */
const CASES: Record<CommandKind, Case> = {
  work_type_price: b => [
    {work_type_id: b.chasing, price: 95_00},
    {work_types: [{default_price: 95_00}, {default_price: 350_00}]},
  ],
  object_work_price: b => [
    {object_work_id: b.line, price: 95_00},
    {object_works: [{price: 95_00}, {price: 90_00}, AS_BEFORE]},
  ],
  // The first item takes the line's price of 90.00 and the second brings its own: 2 × 90.00 + 5.00
  // = 185.00.
  output_create: b => [
    {
      object_id: b.house,
      work_date: '2026-03-09',
      items: [
        {object_work_id: b.line, qty: 2},
        {object_work_id: b.line, qty: 1, price: 5_00},
      ],
    },
    {outputs: [AS_BEFORE, {work_date: '2026-03-09', total: 185_00, note: null}]},
  ],
  // 110 × 90.00 = 9900.00. The source, transcript and photo are not in the payload and must
  // outlive the edit. The material is written off anew, 18 at 50.00, while the separate write-off
  // of 2 stays.
  output_edit: b => [
    {
      output_id: b.ids.output,
      object_id: b.house,
      work_date: DAY,
      items: [{object_work_id: b.line, qty: 110}],
    },
    {
      outputs: [
        {
          total: 9900_00,
          note: null,
          source: 'voice_llm',
          transcript: 'штроба сто метров',
          llm_raw: '{}',
        },
      ],
      output_photos: [{uri: 'file:///wall.jpg'}],
      writeoffs: [{qty: 2}, {qty: 18, cost: 900_00}],
    },
  ],
  // The 20 pipes in stock cost 200.00 and these 5 cost 100.00, so 25 pipes average 12.00. The
  // attachment ends up as the purchase's photo.
  purchase_create: b => [
    {
      object_id: b.garage,
      doc_date: DAY,
      supplier: 'Петрович',
      items: [{material_id: b.pipe, qty: 5, price: 20_00}],
      file_id: FILE,
    },
    {
      purchases: [...asBefore(3), {supplier: 'Петрович', photo_uri: FILE_URI, no_document: 0}],
      cash_ops: [...asBefore(2), {amount: 100_00, object_id: b.garage}],
      materials: [AS_BEFORE, {stock_qty: 25, avg_price: 12_00}],
    },
  ],
  stock_move: b => [
    {material_id: b.cable, from_object_id: b.house, to_object_id: b.garage, qty: 7, move_date: DAY},
    {stock_moves: [AS_BEFORE, {from_object_id: b.house, to_object_id: b.garage, qty: 7}]},
  ],
  // 3 of the cable at 50.00 each; a null object is valid here.
  writeoff: b => [
    {material_id: b.cable, object_id: null, qty: 3},
    {writeoffs: [...asBefore(2), {cost: 150_00, object_id: null, for_date: null}]},
  ],
  // 'розетка' in 'штук' finds the socket that is already there, so no work type is added for it.
  // 'Лоток' in 'п.м.' and 'лоток' in 'м' come to one new type, where the later price of 4.00 wins.
  // The house gains two lines, not three.
  price_import: b => [
    {
      object_id: b.house,
      items: [
        {work_type_id: b.chasing, price: 1_00},
        {new_work_type: {name: 'розетка', unit: 'штук'}, price: 2_00},
        {new_work_type: {name: 'Лоток', unit: 'п.м.'}, price: 3_00},
        {new_work_type: {name: 'лоток', unit: 'м'}, price: 4_00},
      ],
    },
    {
      work_types: [
        {default_price: 1_00},
        {default_price: 2_00},
        {name: 'Лоток', unit: 'м', default_price: 4_00},
      ],
      object_works: [{price: 1_00}, {price: 90_00}, {price: 350_00}, {price: 2_00}, {price: 4_00}],
    },
  ],
  object_rename: b => [
    {object_id: b.house, name: ' Дача '},
    {objects: [{name: 'Дача'}, AS_BEFORE]},
  ],
  cash_op_create: b => [
    {kind: 'in', category: 'customer_payment', amount: 5000_00, op_date: DAY, object_id: b.house},
    {cash_ops: [...asBefore(2), {kind: 'in', amount: 5000_00, object_id: b.house}]},
  ],
  cash_op_edit: b => [
    {...b.seen.cash, kind: 'out', category: 'tools', amount: 1, op_date: DAY, object_id: null},
    {cash_ops: [PIPE_PAID, {category: 'tools', amount: 1, object_id: null}]},
  ],
  cash_op_delete: b => [b.seen.cash, {cash_ops: [PIPE_PAID]}],
  object_edit: b => [
    {object_id: b.house, fields: {address: 'Лесная, 5'}, expected: {address: null}},
    {objects: [{name: 'Дом', address: 'Лесная, 5'}, AS_BEFORE]},
  ],
  // The write-off of 18 belongs to the output and goes with it; the one of 2 was made by itself
  // and stays.
  output_delete: b => [b.seen.output, {outputs: [], writeoffs: [{qty: 2}]}],
  // 30 × 10.00 = 300.00. Rows are read in `rowid` order, and the pipe's payment, first in the
  // other cases, is now last: the edit replaces the cash row and does not change it in place.
  purchase_edit: b => [
    {
      ...b.seen.purchase,
      object_id: b.garage,
      doc_date: DAY,
      items: [{material_id: b.pipe, qty: 30, price: 10_00}],
    },
    {
      purchases: [...asBefore(2), {object_id: b.garage, source: 'receipt_llm', llm_raw: 'чек'}],
      purchase_photos: [{uri: 'file:///receipt.jpg'}],
      cash_ops: [AS_BEFORE, {amount: 300_00, object_id: b.garage}],
    },
  ],
  purchase_delete: b => [b.seen.purchase, {materials: [AS_BEFORE, {stock_qty: 0}]}],
  // 4 pipes at 10.00 cost 40.00. The payload gives no new `for_date`, and the row still has its
  // day.
  writeoff_edit: b => [
    {...b.seen.writeoff, material_id: b.pipe, object_id: b.house, qty: 4},
    {writeoffs: [AS_BEFORE, {material_id: b.pipe, cost: 40_00, for_date: '2026-03-05'}]},
  ],
  // The quantity shown differs from 2 by a tiny fraction, and the command must still go through:
  // quantities are not compared to the last digit.
  writeoff_delete: b => [
    {...b.seen.writeoff, expected: {...b.seen.writeoff.expected, qty: 2.0000000001}},
    {writeoffs: [{qty: 18}]},
  ],
  stock_move_edit: b => [
    {...b.seen.move, ...b.seen.move.expected, to_object_id: b.garage, qty: 5},
    {stock_moves: [{to_object_id: b.garage, qty: 5}]},
  ],
  stock_move_delete: b => [b.seen.move, {stock_moves: []}],
  // The new object adds two price lines to the three there were. `shared_at` shows that it was
  // opened for the team in the same command. Equal start and end days are allowed.
  object_create: b => [
    {name: 'Баня', start_date: DAY, end_date: DAY, note: null},
    {
      objects: [...asBefore(2), {name: 'Баня', end_date: DAY, shared_at: b.deps.now()}],
      object_works: asBefore(5),
    },
  ],
  object_status: b => [
    {object_id: b.house, status: 'done'},
    {objects: [{status: 'done'}, {status: 'active'}]},
  ],
  // Only the markup that was sent changes; the one for works stays 0.
  object_markup: b => [
    {object_id: b.house, materials_pct: 12.5},
    {objects: [{markup_works_pct: 0, markup_materials_pct: 12.5}, AS_BEFORE]},
  ],
  object_work_add: b => [
    {object_id: b.house, work_type_id: b.socket, price: 400_00},
    {object_works: [...asBefore(3), {object_id: b.house, work_type_id: b.socket, price: 400_00}]},
  ],
  object_work_remove: b => [
    {object_work_id: b.line},
    {object_works: [{object_id: b.garage}, {object_id: b.garage}]},
  ],
  // 'Штроба' is in the books already, and with the unit 'м³' the same name enters as a further
  // type.
  work_type_create: () => [
    {name: 'Штроба', unit: 'м³', price: 1_00},
    {work_types: [...asBefore(2), {name: 'Штроба', unit: 'м³', default_price: 1_00}]},
  ],
  work_type_edit: b => [
    {work_type_id: b.socket, name: 'Точка', unit: 'точка'},
    {work_types: [AS_BEFORE, {name: 'Точка', unit: 'точка', default_price: 350_00}]},
  ],
  work_type_delete: b => [{work_type_id: b.socket}, {work_types: [{name: 'Штроба'}]}],
  work_price_cascade: b => [
    {
      work_type_id: b.chasing,
      expected_price: 90_00,
      price: 99_00,
      object_works: [{object_work_id: b.line, expected_price: 90_00}],
    },
    {
      work_types: [{default_price: 99_00}, AS_BEFORE],
      object_works: [{price: 99_00}, {price: 90_00}, AS_BEFORE],
    },
  ],
  // `is_consumable` is left out and is stored as 0 through the default of the schema.
  material_create: () => [
    {name: 'Бур', unit: 'шт', is_reusable: true, resource_objects: 3},
    {materials: [...asBefore(2), {is_consumable: 0, resource_objects: 3, bill_price: null}]},
  ],
  // Only the name is sent. The consumable flag and the bill price must survive, which is why the
  // schema of the edit has no defaults.
  material_edit: b => [
    {material_id: b.pipe, fields: {name: 'Труба'}},
    {materials: [AS_BEFORE, {name: 'Труба', is_consumable: 1, bill_price: 30_00}]},
  ],
  norm_set: b => [
    {work_type_id: b.chasing, material_id: b.pipe, qty_per_unit: 1.1},
    {consumption_norms: [AS_BEFORE, {material_id: b.pipe, qty_per_unit: 1.1}]},
  ],
  norm_delete: b => [{norm_id: b.norm}, {consumption_norms: []}],
  // An empty name is filled from the material, here 'Кабель'.
  buy_item_add: b => [
    {name: '', material_id: b.cable, object_id: b.house, who: 'customer', due_date: DAY},
    {buy_items: [AS_BEFORE, {name: 'Кабель', qty: null, who: 'customer', due_date: DAY}]},
  ],
  // An edit replaces the whole item, so the note that is left out ends as null.
  buy_item_edit: b => [
    {buy_item_id: b.buyItem, name: 'Анкеры', qty: 8, object_id: null, who: 'self'},
    {buy_items: [{name: 'Анкеры', qty: 8, note: null}]},
  ],
  buy_item_done: b => [
    {buy_item_id: b.buyItem, done: true},
    {buy_items: [{done_at: b.deps.now()}]},
  ],
  buy_item_delete: b => [{buy_item_id: b.buyItem}, {buy_items: []}],
  attach_photo: b => [
    {entity: 'outputs', record_id: b.ids.output, file_id: FILE},
    {output_photos: [AS_BEFORE, {output_id: b.ids.output, uri: FILE_URI}]},
  ],
  detach_photo: b => [{entity: 'outputs', photo_id: b.outputPhoto}, {output_photos: []}],
};

test.each(OWNER_COMMAND_KINDS)('%s enters the books once', async kind => {
  const books = openCabinetBooks();
  const {db, command} = books;
  const [payload, after] = CASES[kind](books);
  // A stray key must be refused before the books are touched, or the row counts below would be
  // off.
  await expect(command(kind, {...payload, extra: 1})).rejects.toThrow('не по формату');

  // The fixed id is what lets the same command be sent again below.
  const records = await command(kind, payload, uuid(1));

  for (const [table, rows] of Object.entries(after)) {
    // Removed rows keep their place in the table with `deleted_at` set, so they are filtered out
    // here.
    const live = sql.raw(`SELECT * FROM ${table} WHERE deleted_at IS NULL ORDER BY rowid`);
    expect(db.all(live), table).toMatchObject(rows);
  }
  expectPlacesMatchCards(db);
  expect(records).not.toEqual([]);
  for (const {entity, id} of records) {
    // There is no `deleted_at` filter this time, because delete commands return the rows they
    // removed.
    expect(db.all(sql`SELECT 1 FROM ${sql.raw(entity)} WHERE id = ${id}`), entity).toHaveLength(1);
  }

  const once = everything(db);
  // The clock moves on before the repeat, so a row stamped anew would differ from the copy taken
  // above. The same id must give the same records and write nothing.
  books.deps.at('2026-03-11T09:00:00.000Z');
  expect(await command(kind, payload, uuid(1))).toEqual(records);
  expect(everything(db)).toEqual(once);
});
