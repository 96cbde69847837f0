/*
 * Checks that each bad command is refused with its exact message and leaves the books as they
 * were. The cases are data: a table maps a message to pairs of a command kind and a function that
 * builds the payload. One test per message opens a set of books and runs its pairs in order. Most
 * payloads start from a valid one made by the small builders and spoil a single thing, so that the
 * refusal can have only that cause.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {cashOps, writeoffs} from '#/db/schema/ledger';
import {removeObjectWork} from '#/ledger/prices/object-price-list';
import {everything, TOO_MUCH} from '../../../../tests/books/books';
import type {CabinetBooks} from '../../../../tests/team/cabinet-books';
import {DAY, FILE, NOWHERE, openCabinetBooks} from '../../../../tests/team/cabinet-books';

/**
 * A function and not a plain value, because the ids of the rows are known only once the books are
 * open.
 */
type Payload = (books: CabinetBooks) => unknown;

const RELOAD = ' на телефоне - обновите страницу кабинета';
/**
 * For a subject "Закупка изменилась" this gives "Закупка изменилась на телефоне - обновите
 * страницу кабинета и повторите".
 */
const changed = (subject: string) => `${subject}${RELOAD} и повторите`;

/**
 * Makes what the sender saw stale in the given fields only. The record's id and the other expected
 * values stay right, so the command gets as far as the comparison.
 */
const but = (seen: {expected: object}, other: object) => ({
  ...seen,
  expected: {...seen.expected, ...other},
});

/**
 * A valid output with one line. The second argument is merged into that line, not into the
 * payload, so {extra: 1} tests the strictness of the line's schema.
 */
const work = (b: CabinetBooks, line: object = {}) => ({
  object_id: b.house,
  work_date: DAY,
  items: [{object_work_id: b.line, qty: 1, ...line}],
});
/**
 * The line already has a material_id: adding new_material makes it name its material twice, which
 * neither shape of a line allows.
 */
const bought = (b: CabinetBooks, line: object = {}) => ({
  object_id: b.house,
  doc_date: DAY,
  items: [{material_id: b.pipe, qty: 1, price: 1_00, ...line}],
});
/**
 * Has no for_date, so a case can add an impossible one, such as 2026-02-30.
 */
const used = (b: CabinetBooks) => ({material_id: b.cable, object_id: b.house, qty: 1});
/**
 * The values last seen serve as the new ones too. An edit built from them changes nothing except
 * what its case overrides.
 */
const moved = (b: CabinetBooks) => b.seen.move.expected;
const paid = (b: CabinetBooks) => b.seen.cash.expected;
const toBuy = {name: 'Анкеры', object_id: null, who: 'self'};
/**
 * With "м" the line is valid, so a case can put it before a bad line, or give a unit that is
 * refused.
 */
const newWork = (unit: string) => ({new_work_type: {name: 'Лоток', unit}, price: 1});
/**
 * By default both expected prices match the books. The parameter changes only the one of the
 * object's line; the work type's own stays 90_00 unless a case overrides it.
 */
const cascade = (b: CabinetBooks, expected_price = 90_00) => ({
  work_type_id: b.chasing,
  expected_price: 90_00,
  price: 1,
  object_works: [{object_work_id: b.line, expected_price}],
});

/**
 * Changes the books as a side effect and returns the payload untouched. The line stays removed for
 * the later cases under the same message, so cases that need it must come before.
 */
function withoutLine<T>(b: CabinetBooks, payload: T): T {
  removeObjectWork(b.db, b.line, b.deps);
  return payload;
}

/**
 * Order matters within a list, since its cases share one set of books: among the price refusals
 * the removed line comes last, because the cases before it need the line to be there.
 * "constructor" stands for a kind that every object inherits. In object_edit, fields {note}
 * against expected {note, name} fails because the two must name the same fields. The overflowing
 * purchase multiplies 1_000_000 by 100_000_000. Two cases look up their row by its quantity or
 * amount: a writeoff made by an output and an expense made by a purchase, which are changed only
 * through their source.
 */
const REFUSALS: Record<string, [kind: string, Payload][]> = {
  'Неизвестная команда кабинета': [['constructor', () => ({})]],
  'Команда кабинета не по формату': [
    ['writeoff', () => null],
    ['writeoff', b => ({...used(b), for_date: '2026-13-45'})],
    ['writeoff', b => ({...used(b), object_id: undefined})],
    ['writeoff_edit', b => ({...b.seen.writeoff, ...used(b), for_date: '2026-02-30'})],
    ['buy_item_add', () => ({...toBuy, due_date: '2026-13-45'})],
    ['buy_item_edit', b => ({...toBuy, buy_item_id: b.buyItem, name: ' '})],
    ['output_create', b => work(b, {extra: 1})],
    ['output_create', b => work(b, {price: 0.5})],
    ['output_delete', b => but(b.seen.output, {extra: 1})],
    ['purchase_create', b => bought(b, {new_material: {name: 'Бур', unit: 'шт'}})],
    ['purchase_create', b => ({...bought(b), items: []})],
    ['cash_op_create', b => ({...paid(b), category: 'customer_payment'})],
    ['cash_op_create', b => ({...paid(b), kind: 'in'})],
    ['cash_op_create', b => ({...paid(b), category: 'brigade_payout'})],
    [
      'cash_op_edit',
      b => ({
        ...b.seen.cash,
        ...paid(b),
        kind: 'in',
        category: 'customer_payment',
        object_id: null,
      }),
    ],
    ['object_edit', b => ({object_id: b.house, fields: {}, expected: {}})],
    [
      'object_edit',
      b => ({object_id: b.house, fields: {note: ''}, expected: {note: '', name: ''}}),
    ],
    ['object_edit', b => ({object_id: b.house, fields: {status: ''}, expected: {status: ''}})],
    ['object_create', () => ({name: 'Баня', start_date: DAY, end_date: '2026-03-09'})],
    ['object_markup', b => ({object_id: b.house})],
    ['object_work_add', b => ({object_id: b.house, ...newWork('п.м')})],
    ['work_type_edit', b => ({work_type_id: b.socket})],
    ['material_edit', b => ({material_id: b.pipe, fields: {}})],
    ['material_edit', b => ({material_id: b.pipe, fields: {stock_qty: 1}})],
  ],
  [`Объект не найден${RELOAD}`]: [
    ['purchase_create', b => ({...bought(b), object_id: b.trashed})],
    ['purchase_edit', b => ({...b.seen.purchase, ...bought(b), object_id: b.trashed})],
    ['stock_move', b => ({...moved(b), to_object_id: b.trashed})],
    ['stock_move', b => ({...moved(b), from_object_id: b.trashed})],
    ['stock_move_edit', b => ({...b.seen.move, ...moved(b), to_object_id: b.trashed})],
    ['writeoff', b => ({...used(b), object_id: b.trashed})],
    ['writeoff_edit', b => ({...b.seen.writeoff, ...used(b), object_id: NOWHERE})],
    ['price_import', b => ({object_id: b.trashed, items: [newWork('м')]})],
    ['cash_op_create', b => ({...paid(b), object_id: b.trashed})],
    ['cash_op_edit', b => ({...b.seen.cash, ...paid(b), object_id: b.trashed})],
    ['object_status', b => ({object_id: b.trashed, status: 'done'})],
    ['object_markup', b => ({object_id: b.trashed, works_pct: 1})],
    ['object_work_add', b => ({object_id: b.trashed, ...newWork('м')})],
    ['buy_item_add', b => ({...toBuy, object_id: b.trashed})],
    ['buy_item_edit', b => ({...toBuy, buy_item_id: b.buyItem, object_id: b.trashed})],
  ],
  [`Вид работ не найден${RELOAD}`]: [
    ['work_type_price', () => ({work_type_id: NOWHERE, price: 1})],
    [
      'price_import',
      () => ({object_id: null, items: [newWork('м'), {work_type_id: NOWHERE, price: 1}]}),
    ],
    ['price_import', b => ({object_id: b.house, items: [{work_type_id: NOWHERE, price: 1}]})],
    ['object_work_add', b => ({object_id: b.house, work_type_id: NOWHERE, price: 1})],
    ['work_type_edit', () => ({work_type_id: NOWHERE, price: 1})],
    ['work_type_delete', () => ({work_type_id: NOWHERE})],
    ['norm_set', b => ({work_type_id: NOWHERE, material_id: b.pipe, qty_per_unit: 1})],
  ],
  'Работа уже убрана из прайса объекта': [
    ['object_work_price', () => ({object_work_id: NOWHERE, price: 1})],
    ['object_work_price', b => withoutLine(b, {object_work_id: b.line, price: 1})],
    ['object_work_remove', b => withoutLine(b, {object_work_id: b.line})],
  ],
  'Цены уже поменяли на телефоне - обновите страницу': [
    ['work_price_cascade', b => ({...cascade(b), expected_price: 1})],
    ['work_price_cascade', b => cascade(b, 90_01)],
    ['work_price_cascade', b => ({...cascade(b), work_type_id: b.socket, expected_price: 350_00})],
    ['work_price_cascade', b => withoutLine(b, cascade(b))],
  ],
  [changed('Выработка изменилась')]: [['output_delete', b => but(b.seen.output, {total: 9000_01})]],
  [changed('Закупка изменилась')]: [
    ['purchase_edit', b => ({...but(b.seen.purchase, {supplier: 'Петрович'}), ...bought(b)})],
    ['purchase_delete', b => but(b.seen.purchase, {is_customer_supplied: true})],
  ],
  [changed('Списание изменилось')]: [
    ['writeoff_edit', b => ({...but(b.seen.writeoff, {qty: 2.001}), ...used(b)})],
    ['writeoff_delete', b => but(b.seen.writeoff, {for_date: null})],
  ],
  [changed('Перемещение изменилось')]: [
    ['stock_move_edit', b => ({...but(b.seen.move, {qty: 21}), ...moved(b)})],
    ['stock_move_delete', b => but(b.seen.move, {to_object_id: null})],
  ],
  [changed('Операция изменилась')]: [
    ['cash_op_edit', b => ({...but(b.seen.cash, {amount: 700_01}), ...paid(b)})],
    ['cash_op_delete', b => but(b.seen.cash, {note: 'Бензин'})],
  ],
  [changed('Объект изменился')]: [
    ['object_edit', b => ({object_id: b.house, fields: {name: 'Дача'}, expected: {name: 'Изба'}})],
  ],
  'Выработка уже удалена': [
    ['output_edit', b => ({output_id: NOWHERE, ...work(b)})],
    ['output_delete', b => ({...b.seen.output, output_id: NOWHERE})],
    ['attach_photo', () => ({entity: 'outputs', record_id: NOWHERE, file_id: FILE})],
  ],
  'Закупка уже удалена': [
    ['purchase_edit', b => ({...b.seen.purchase, ...bought(b), purchase_id: NOWHERE})],
    ['attach_photo', () => ({entity: 'purchases', record_id: NOWHERE, file_id: FILE})],
  ],
  'Списание уже удалено': [['writeoff_delete', b => ({...b.seen.writeoff, writeoff_id: NOWHERE})]],
  'Перемещение уже удалено': [['stock_move_delete', b => ({...b.seen.move, move_id: NOWHERE})]],
  'Норма уже удалена': [['norm_delete', () => ({norm_id: NOWHERE})]],
  'Позиция «Купить» уже удалена': [
    ['buy_item_edit', () => ({...toBuy, buy_item_id: NOWHERE})],
    ['buy_item_done', () => ({buy_item_id: NOWHERE, done: true})],
    ['buy_item_delete', () => ({buy_item_id: NOWHERE})],
  ],
  'Вложение уже удалено': [['detach_photo', b => ({entity: 'purchases', photo_id: b.outputPhoto})]],
  'Материал не найден': [
    ['material_edit', () => ({material_id: NOWHERE, fields: {unit: 'м'}})],
    ['norm_set', b => ({work_type_id: b.socket, material_id: NOWHERE, qty_per_unit: 1})],
  ],
  'Работа «ШТРОБА» с единицей «м» уже есть в прайсе': [
    ['work_type_create', () => ({name: ' ШТРОБА', unit: 'м', price: 1})],
  ],
  'Материал «кабель» (М) уже есть': [['material_create', () => ({name: 'кабель', unit: 'М'})]],
  'Единица «constructor» для работ не поддерживается: м, шт, точка, м², компл, ч': [
    ['price_import', () => ({object_id: null, items: [newWork('м'), newWork('constructor')]})],
  ],
  [TOO_MUCH]: [['purchase_create', b => bought(b, {qty: 1_000_000, price: 100_000_000})]],
  'Некорректная дата работ': [['output_create', b => ({...work(b), work_date: '2026-13-45'})]],
  'Объект не найден или удалён': [['output_create', b => ({...work(b), object_id: b.trashed})]],
  'Это списание по выработке - правьте выработку': [
    [
      'writeoff_delete',
      b => ({
        writeoff_id: b.db.select().from(writeoffs).where(eq(writeoffs.qty, 18)).get()!.id,
        expected: {...used(b), qty: 18, for_date: null},
      }),
    ],
  ],
  'Это расход по закупке - правьте закупку': [
    [
      'cash_op_delete',
      b => ({
        ...b.seen.cash,
        cash_op_id: b.db.select().from(cashOps).where(eq(cashOps.amount, 200_00)).get()!.id,
      }),
    ],
  ],
};

// The key of the table is both the title of the test and the message expected.
test.each(Object.entries(REFUSALS))('%s', async (message, cases) => {
  // One set of books is enough for all the cases, because a refused command may not change it.
  const books = openCabinetBooks();
  for (const [kind, payloadOf] of cases) {
    const payload = payloadOf(books);
    // Taken after the payload is built, since withoutLine changes the books while building it.
    const before = everything(books.db);
    // Turns the rejection into a value. A command that is wrongly accepted resolves to something
    // else and fails the match below.
    const refusal = await books.command(kind, payload).catch((error: unknown) => error);
    // Tells which case failed, as many share a test. JSON leaves out undefined fields, so the
    // writeoff with object_id undefined is printed without it.
    const told = `${kind} ${JSON.stringify(payload)}`;
    expect(refusal, told).toMatchObject({name: 'DomainError', message});
    // Compares the whole books, which catches a command refused halfway: the price import whose
    // first line is good and second unknown must not leave the first one behind.
    expect(everything(books.db), told).toEqual(before);
  }
});
