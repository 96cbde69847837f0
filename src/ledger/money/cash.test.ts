/*
 * Puts cash operations through their rules on books opened for each case: which category goes with
 * which direction, what is refused and in what order, how an edit replaces a row and how a
 * deletion leaves it marked. The last test then adds up a month from work, material and cash, with
 * entries on both sides of its borders. The inputs are small changes to two samples, an expense
 * and a customer payment, so a case shows just what matters to it.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {cashOps} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {brigadePayouts, teamPayouts} from '#/db/schema/team';
import {setSetting} from '#/db/settings';
import type {CashKind} from '#/domain';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {cashCategoryLabel} from '#/ledger/labels';
import {deleteOutput} from '#/ledger/output/output-edits';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import type {CashInput} from './cash';
import {
  BRIGADE_PAYMENT_BY_OWNER,
  createCashOp,
  deleteCashOp,
  getCashOp,
  getMonthSummary,
  isCategoryAllowed,
  listCashOps,
  MANUAL_CATEGORIES,
  OWNER_PAYMENT_LOCKED,
  PAYOUT_LOCKED,
  updateCashOp,
} from './cash';

const FUEL: CashInput = {kind: 'out', category: 'fuel', amount: 100, op_date: '2026-03-10'};
const PAYMENT: CashInput = {...FUEL, kind: 'in', category: 'customer_payment'};

/**
 * Opens new books at each call, so cases share no rows. What pay gets is laid over the fuel
 * expense, and stored reads deleted operations too, which the tests of editing and deleting rely
 * on.
 */
function cashBooks() {
  const books = openBooks();
  const {db, deps} = books;
  const pay = (input: Partial<CashInput> = {}) => createCashOp(db, {...FUEL, ...input}, deps);
  return {...books, pay, stored: () => db.select().from(cashOps).all()};
}

// The word "constructor" is inherited by plain JavaScript objects, so a rule looked up in one by
// name would find something there; it has to count as unknown.
test.each<[CashKind, string, boolean]>([
  ['in', 'customer_payment', true],
  ['out', 'customer_payment', false],
  ['in', 'fuel', false],
  ['out', 'fuel', true],
  ['in', 'other', true],
  ['out', 'other', true],
  ['in', 'brigade_payout', false],
  ['out', 'brigade_payout', true],
  ['out', 'constructor', false],
])('money going "%s" for "%s": %s', (kind, category, allowed) => {
  expect(isCategoryAllowed(kind, category)).toBe(allowed);
});

// The order of the manual categories is checked along with their names, since toEqual compares
// arrays place by place.
test('categories have their names, unknown ones a common one', () => {
  expect(MANUAL_CATEGORIES.map(cashCategoryLabel)).toEqual([
    'Оплата заказчика',
    'Материал',
    'Расходка',
    'Топливо',
    'Инструмент',
    'Прочее',
  ]);
  expect(['brigade_payout', 'constructor', ''].map(cashCategoryLabel)).toEqual([
    'Выплата бригаде',
    'Прочее',
    'Прочее',
  ]);
});

describe('a cash operation', () => {
  // The report is kept just in the third case: the first is an expense, and the second has no
  // object. A note of blanks is trimmed to nothing and stored as null.
  it('names a report only as the payment of an object', () => {
    const {object, pay, stored} = cashBooks();
    const site = object();
    pay({report_id: 'r', object_id: site, note: '  '});
    pay({...PAYMENT, report_id: 'r'});
    pay({...PAYMENT, report_id: 'r', object_id: site, note: ' Аванс '});
    expect(stored()).toMatchObject([
      {report_id: null, object_id: site, note: null},
      {report_id: null, object_id: null},
      {report_id: 'r', object_id: site, note: 'Аванс'},
    ]);
  });

  // The first input breaks two rules, the category and the zero amount, and so fixes which message
  // comes first. NaN fails the comparison with zero, and the thirtieth of February has the form of
  // a date without being one.
  test.each<[string, Partial<CashInput>]>([
    ['Выплату бригаде вносят в «Отчёты бригад и долг»', {category: 'brigade_payout', amount: 0}],
    ['Сумма должна быть больше нуля', {amount: NaN}],
    ['Некорректная дата', {op_date: '2026-02-30'}],
    ['Категория не подходит к направлению операции', {kind: 'in'}],
  ])('is refused with "%s"', (message, input) => {
    const {db, pay} = cashBooks();
    expectRefused(db, () => pay(input), message);
  });

  // An amount of 10.5 is above zero and within the limit, so it passes both of these checks; the
  // conversion to kopecks throws before a row is added.
  it('of a broken kopeck never reaches the books', () => {
    const {pay, stored} = cashBooks();
    expect(() => pay({amount: 10.5})).toThrow(RangeError);
    expect(stored()).toEqual([]);
  });

  // The zero amount shows that the object is checked before the sum. Other income on the same
  // object is still accepted, as the rule is about customer payments alone.
  it('on a crew object is no customer payment', () => {
    const {db, crewObject, pay} = cashBooks();
    const object_id = crewObject();
    const payment = () => pay({...PAYMENT, object_id, amount: 0});
    expectRefused(db, payment, BRIGADE_PAYMENT_BY_OWNER);
    pay({kind: 'in', category: 'other', object_id});
  });

  it('is edited as a new record and deleted into the trash', () => {
    const {db, deps, pay, stored} = cashBooks();
    const id = pay();
    // The old operation is already retired when the new input is refused, so this holds only if
    // the transaction is rolled back; the next edit of the same id proves that it was.
    expectRefused(
      db,
      () => updateCashOp(db, id, {...FUEL, amount: 0}, deps),
      'Сумма должна быть больше нуля',
    );
    // An edit gives a new id and puts nothing in the trash. The old id is then refused as deleted,
    // while its row stays in the table.
    const edited = updateCashOp(db, id, {...FUEL, amount: 200}, deps);
    expect(db.select().from(trash).all()).toEqual([]);
    expectRefused(db, () => deleteCashOp(db, id, deps), 'Операция уже удалена');
    deleteCashOp(db, edited, deps);
    expect(stored().map(op => op.deleted_at)).toEqual([deps.now(), deps.now()]);
    expect(db.select().from(trash).all()).toMatchObject([{kind: 'cash', record_id: edited}]);
  });

  it('that is made elsewhere is changed there', () => {
    const {db, deps, material, buy, pay, stored} = cashBooks();
    const purchase = buy(material(), 1, 100);
    // The purchase has written the first cash row itself. Once the purchase is deleted, the
    // message changes, because deletion is looked at before the link to a purchase.
    const bought = stored()[0]!.id;
    expectRefused(db, () => getCashOp(db, bought), 'Это расход по закупке - правьте закупку');
    deletePurchase(db, purchase, deps);
    expectRefused(db, () => getCashOp(db, bought), 'Операция уже удалена');

    // Three ordinary entries are made first and altered afterwards in the tables. The one to the
    // crew keeps the category of fuel, so it is its payout row that locks it, not its category.
    const [toCrew, fromOwner, newer] = [pay(), pay(PAYMENT), pay()];
    const payout = {space: 's', object_id: 'o', amount: 1, pay_date: '2026-03-10'};
    const times = {created_at: deps.now(), updated_at: deps.now()};
    db.insert(teamPayouts)
      .values({id: 'p', ...payout, member_id: 'ivan', cash_op_id: toCrew, ...times})
      .run();
    db.insert(brigadePayouts)
      .values({id: 'p', ...payout, cash_op_id: fromOwner, rev: 1, status: 'new', ...times})
      .run();
    // The cast gets a category past the types that this code does not know, as a newer version
    // could have stored it.
    db.update(cashOps)
      .set({category: 'crypto' as 'fuel'})
      .where(eq(cashOps.id, newer))
      .run();
    expectRefused(db, () => deleteCashOp(db, toCrew, deps), PAYOUT_LOCKED);
    expectRefused(db, () => updateCashOp(db, fromOwner, FUEL, deps), OWNER_PAYMENT_LOCKED);
    expectRefused(
      db,
      () => getCashOp(db, newer),
      'Эту операцию внесла более новая версия приложения - обновите приложение',
    );
  });

  it('is listed by day, then by entry', () => {
    const {db, deps, object, pay} = cashBooks();
    const site = object();
    const early = pay({op_date: '2026-02-28', object_id: site});
    const first = pay();
    // Both operations of the tenth of March have the same day, so the later time of entry has to
    // decide between them.
    deps.at('2026-03-10T10:00:00.000Z');
    const second = pay({object_id: site});
    const ids = (filter?: Parameters<typeof listCashOps>[1], limit?: number) =>
      listCashOps(db, filter, limit).map(op => op.id);
    expect(ids()).toEqual([second, first, early]);
    expect(ids({}, 1)).toEqual([second]);
    expect(ids({objectId: site})).toEqual([second, early]);
    // The early operation falls on the last day of the period, which shows that the end is
    // included.
    expect(ids({period: {from: '2026-02-01', to: '2026-02-28'}})).toEqual([early]);
  });
});

test('a month counts work, material by its day, and all cash', () => {
  const {db, deps, object, material, buy, priced, work} = openWorkBooks();
  const site = object();
  const wiring = priced(site, 10_000);
  const [cable, drill] = [material(), material({name: 'Бур', is_reusable: true})];
  buy(cable, 100, 100, null, {doc_date: '2026-03-31'});
  buy(drill, 1, 400, null, {cash_out: false});
  const march = {from: '2026-03-01', to: '2026-03-31'};
  const used = [{material_id: cable, qty: 1}];
  work(site, wiring, {work_date: '2026-03-31', writeoffs: used});
  work(site, wiring, {work_date: '2026-04-01', writeoffs: used});
  deleteOutput(db, work(site, wiring, {writeoffs: used}), deps);
  createUse(db, {material_id: drill, object_id: site, use_date: '2026-03-01'}, deps);
  // Without a day of its own, a write-off takes the day from the clock, in Moscow time; the calls
  // below use this to cross both borders of the month.
  const writeOff = (qty: number, for_date?: string) =>
    createManualWriteoff(db, {material_id: cable, qty, for_date}, deps);
  writeOff(10, '2026-03-01');
  writeOff(20, '2026-04-01');
  // Half past one in the morning of the first of April, and of March, in Moscow.
  deps.at('2026-03-31T22:30:00.000Z');
  writeOff(30);
  deps.at('2026-02-28T22:30:00.000Z');
  writeOff(40);
  createCashOp(db, {...FUEL, category: 'consumables', amount: 70, op_date: '2026-03-01'}, deps);
  createCashOp(db, {...PAYMENT, amount: 5000}, deps);

  // One live output in March gives the 10,000 earned. Of the manual write-offs, those of 10 and 40
  // count, at 100 each, and those of 20 and 30 fall in April. Cash out is 100 × 100 for the cable
  // plus 70; the drill was bought without a cash row. The margin is 10,000 less 5,200.
  expect(getMonthSummary(db, march)).toEqual({
    earned: 10_000,
    material: 100 + 100 + 1000 + 4000,
    consumables: 0,
    labor: 0,
    margin: 4800,
    cashIn: 5000,
    cashOut: 10_070,
  });
  // In this mode the consumables paid in cash are charged to the month, so the margin falls by 70
  // from 4,800 to 4,730.
  setSetting(db, 'consumables_mode', 'monthly_sum', deps);
  expect(getMonthSummary(db, march)).toMatchObject({
    consumables: 70,
    margin: 4730,
  });
});
