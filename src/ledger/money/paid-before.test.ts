/*
 * Checks how an entry about to be made is recognised as money that stands in the books already:
 * opLike compares cash operations with each other, paidBefore an expense with purchases, and
 * spentBefore a receipt with expenses typed by hand. Each case opens fresh books with openPaid,
 * enters something with pay or buy, and then asks about a second telling of it that differs in one
 * respect. The order matters, since the answers depend on what is owed and entered at that moment.
 * Several cases also ask repeatedEntries, so that the warning on entry and the later list of
 * repeats agree.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {objects} from '#/db/schema/ledger';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {deleteCashOp} from '#/ledger/money/cash';
import {EMPTY_DRAFT, saveManualDraft} from '#/ledger/output/output-drafts';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {DAY, openPaid} from '../../../tests/books/paid-books';
import type {CashInput} from './cash';
import {listCashOps, updateCashOp} from './cash';
import {isDailyExpense} from './daily-expense';
import {opLike, paidBefore, spentBefore} from './paid-before';
import {repeatedEntries} from './repeated';
import {owedOnOther} from './unsettled';

describe('an operation like one that stands', () => {
  // Each row changes one field only, so a match that ignored this field would show up. The 17th is
  // exactly seven days after the entry, just outside the days that are searched.
  it.each<[string, Partial<CashInput>]>([
    ['sum', {amount: 520_000}],
    ['day', {op_date: '2026-03-17'}],
    ['kind', {category: 'other'}],
    ['object', {object_id: null}],
  ])('is one of the same %s', (_, other) => {
    const {db, payment, pay} = openPaid();
    const id = pay();
    expect(opLike(db, payment)?.id).toBe(id);
    expect(opLike(db, {...payment, ...other})).toBeNull();
    pay(other);
    expect(repeatedEntries(db)).toEqual([]);
  });

  it('may be a payment that was entered for another day of the week', () => {
    const {db, payment, pay} = openPaid();
    const id = pay();
    // 497,500 is no multiple of 10,000, so it isn't taken for an instalment that may come again,
    // and the wide range of days applies.
    expect(opLike(db, {...payment, op_date: '2026-03-15'})?.id).toBe(id);
    const fuel = {...payment, kind: 'out', category: 'fuel'} as const;
    pay(fuel);
    // Only what a customer pays is searched for on nearby days. An expense is compared within its
    // own day, so fuel of the next day is new.
    expect(opLike(db, {...fuel, op_date: '2026-03-11'})).toBeNull();
  });

  it('is another payment of a usual fee: for another address, or once it came on two days', () => {
    const {db, payment, pay} = openPaid();
    const on = (day: number, note: string | null = null) => {
      return {...payment, op_date: `2026-03-${day}`, note};
    };
    pay(on(10, 'Мира 12'));
    // Only the digits of the comments are compared: 12 against 3 means another address. A comment
    // without a number proves nothing, so the next call still finds the payment.
    expect(opLike(db, on(11, 'Лесная 3'))).toBeNull();
    expect(opLike(db, on(11))).not.toBeNull();
    pay(on(11));
    expect(opLike(db, on(12))).toBeNull();
    // An entry of the same day is taken before habit or address are looked at, so it is found in
    // spite of both.
    expect(opLike(db, on(11, 'Лесная 3'))).not.toBeNull();
  });

  // With a price of 60,000.00 both halves leave nothing owed, so a third 30,000.00 is a repeat
  // though the sum came on two days. With 90,000.00 just that much is still owed: the payment may
  // come again, and two days with the same sum then count as a habit.
  it.each([
    ['again once both halves of a price have come', 60_000_00, true],
    ['the last third of it', 90_000_00, false],
  ])('is %s', (_, price, isFound) => {
    const {db, house, priced, work, payment, pay} = openPaid();
    work(house, priced(house, price), {work_date: DAY});
    const [, second] = [12, 14].map(day => pay({amount: 30_000_00, op_date: `2026-03-${day}`}));
    const again = {...payment, amount: 30_000_00, op_date: '2026-03-15'};
    expect(opLike(db, again)?.id).toBe(isFound ? second : undefined);
  });

  it('is an advance of the same sum only on the same day', () => {
    const {db, payment, pay} = openPaid();
    const advance = {...payment, note: 'аванс за кухню'};
    const id = pay({note: 'аванс'});
    expect(opLike(db, advance)?.id).toBe(id);
    // Told as an advance, it isn't searched for on other days, though a payment of a bill would be
    // found two days later.
    expect(opLike(db, {...advance, op_date: '2026-03-12'})).toBeNull();
  });

  it('is the same payment also where it was told in other words', () => {
    const {db, payment, pay} = openPaid();
    // Without its spaces the sum reads 4975, the same digits as in the last comment, so it isn't
    // taken for the number of another house.
    const id = pay({note: 'Иванов перевёл 4 975 рублей'});
    for (const note of ['За март', 'Получил от Иванова 4975']) {
      expect(opLike(db, {...payment, op_date: '2026-03-11', note})?.id).toBe(id);
    }
  });

  it('may be one transfer that was entered bill by bill', () => {
    const {db, payment, pay} = openPaid();
    const parts = [192_600, 388_144];
    for (const amount of parts) pay({amount});
    // 192,600 and 388,144 make 580,744. What comes back is one of the parts carrying the whole
    // sum, so the caller sees the amount that was asked about.
    expect(opLike(db, {...payment, amount: 580_744})).toMatchObject({amount: 580_744});
    pay({amount: 1_000});
    // The whole day has to come to the sum: with 1,000 more it is 581,744, and no subset of the
    // entries is tried.
    expect(opLike(db, {...payment, amount: 580_744})).toBeNull();
  });

  it('is no payment of about the same sum once it is just what is still owed', () => {
    const {db, house, priced, work, payment, pay} = openPaid();
    work(house, priced(house, 200_025_00), {work_date: DAY});
    const id = pay({amount: 100_000_00});
    // Of 200,025.00 exactly 100,025.00 is still owed, so only an equal sum would match and the
    // 100,000.00 doesn't. At 100,020.00 the sum isn't the rest to the kopeck, so the rounded entry
    // counts again.
    expect(opLike(db, {...payment, amount: 100_025_00})).toBeNull();
    expect(opLike(db, {...payment, amount: 100_020_00})?.id).toBe(id);
  });

  it.each([
    ['2026-03-13', 'the transfer that is seen at the bank after the weekend', true],
    ['2026-03-15', 'the next part', false],
  ])('of a round sum, while more is owed, is on %s %s', (op_date, _, isFound) => {
    const {db, house, priced, work, payment, pay} = openPaid();
    // With 8,000.00 paid 12,000.00 is still owed, so another round 8,000.00 is plausible and only
    // three days are searched: the 13th is within them, the 15th isn't.
    work(house, priced(house, 20_000_00), {work_date: DAY});
    const id = pay({amount: 8_000_00});
    const again = {...payment, amount: 8_000_00, op_date};
    expect(opLike(db, again)?.id).toBe(isFound ? id : undefined);
  });

  it('is no second half of the work and its parts, for which there is no bill', () => {
    const {db, deps, house, priced, work, material, buy, payment, pay} = openPaid();
    work(house, priced(house, 1_200_00), {work_date: DAY});
    const siphon = material({name: 'Сифон', unit: 'шт'});
    buy(siphon, 1, 779_45);
    // The siphon adds 779.45 to what is owed. After the first 1,000.00 there are 979.45 left,
    // which the second one rounds up. Without the part only 200.00 would be left, and the second
    // payment would look like a repeat.
    createManualWriteoff(db, {material_id: siphon, qty: 1, object_id: house, for_date: DAY}, deps);
    pay({amount: 1_000_00});
    const second = {...payment, amount: 1_000_00, op_date: '2026-03-15'};
    expect(opLike(db, second)).toBeNull();
    pay(second);
    expect(repeatedEntries(db)).toEqual([]);
  });

  it('is another customer’s for the same work and part, of which one is paid at the door', () => {
    const {db, deps, house, garage, priced, work, material, buy, payment, pay} = openPaid();
    const siphon = material({name: 'Сифон', unit: 'шт'});
    buy(siphon, 1, 420_00);
    createManualWriteoff(db, {material_id: siphon, qty: 1, object_id: house, for_date: DAY}, deps);
    // With the siphon of 420.00 the house owes 1,320.00, as much as the garage did. Neither
    // payment is then beyond what its object owes, so nothing points to one transfer entered
    // twice.
    work(house, priced(house, 900_00), {work_date: DAY});
    work(garage, priced(garage, 1_320_00), {work_date: DAY});
    pay({object_id: garage, amount: 1_320_00});
    expect(opLike(db, {...payment, amount: 1_320_00})).toBeNull();
  });

  it('is an expense that comes twice a day, as the user said of the last time', () => {
    const {db, deps, house, garage, payment, pay} = openPaid();
    const wage = {...payment, kind: 'out', category: 'other'} as const;
    const on = (day: number) => ({...wage, op_date: `2026-03-${day}`});
    const isDaily = (day: number, object_id = house) => isDailyExpense(db, {...on(day), object_id});
    for (const day of [10, 10, 11]) pay(on(day));
    // Two entries on the 10th don't make the expense a daily one by themselves; the user has to
    // accept them as no repeat first.
    expect(isDaily(11)).toBe(false);
    acceptRepeated(db, {date: DAY, object_id: house, amount: wage.amount}, deps);
    expect([isDaily(11), isDaily(11, garage), isDaily(12)]).toEqual([true, false, false]);
    pay(on(11));
    // The second entry of the 11th is a new pair that nobody has accepted, so the answer given for
    // the 10th no longer covers it.
    expect(isDaily(11)).toBe(false);
    acceptRepeated(db, {date: '2026-03-11', object_id: house, amount: wage.amount}, deps);
    pay(on(12));
    expect(isDaily(12)).toBe(true);
    pay(on(13));
    // The 12th has a single entry, so the accepted pair of the 11th doesn't reach over it to the
    // 13th.
    expect(isDaily(13)).toBe(false);
  });

  it.each([
    ['one customer', 'Иванов', 497_500, true],
    ['two customers', 'Петров', 497_500, false],
    ['customers without a name', null, 497_500, false],
    ['one customer, who paid less there', 'Иванов', 497_400, false],
  ])('may have been entered on another object: of %s', (_, customer_name, amount, isFound) => {
    const {db, garage, house, payment, pay} = openPaid();
    const called = (id: string, name: string | null) =>
      db.update(objects).set({customer_name: name}).where(eq(objects.id, id)).run();
    // In the nameless case both objects get null: two missing names must not count as one
    // customer. On another object the sum has to be equal, too, so 497,400 finds nothing.
    called(house, customer_name && 'Иванов');
    called(garage, customer_name);
    const id = pay({object_id: garage});
    expect(opLike(db, {...payment, amount})?.id).toBe(isFound ? id : undefined);
  });

  it.each([
    ['names the customer', 'от Олега', true],
    ['names its own', 'Игорь за Олега', false],
    ['says nothing', null, false],
  ])('may be a round one on another object whose comment %s', (_, note, isFound) => {
    const {db, house, garage, priced, work, payment, pay} = openPaid();
    const called = (id: string, customer_name: string) =>
      db.update(objects).set({customer_name}).where(eq(objects.id, id)).run();
    called(house, 'Олег');
    called(garage, 'Игорь');
    work(house, priced(house, 45_120_00), {work_date: DAY});
    // A multiple of 5,000.00 is too common to weigh who owes what, so only the comment decides.
    // One that names both customers decides nothing.
    const amount = 45_000_00;
    const id = pay({object_id: garage, amount, note});
    expect(opLike(db, {...payment, amount})?.id).toBe(isFound ? id : undefined);
    pay({amount});
    expect(repeatedEntries(db)).toHaveLength(isFound ? 1 : 0);
  });

  it('is none on another object once work of that sum waits on its own', () => {
    const {db, deps, house, garage, priced, work, payment, pay} = openPaid();
    // The garage now owes just this sum and the house owes nothing. First that hints at the wrong
    // object; once the garage has paid, the same sum on the house looks like its repeat.
    work(garage, priced(garage, payment.amount), {work_date: DAY});
    const doubts = () => [opLike(db, payment)?.id ?? null, owedOnOther(db, payment)?.name ?? null];
    const owing = doubts();
    const id = pay({object_id: garage});
    expect([owing, doubts()]).toEqual([[null, 'Дом'], [id, null]]); // prettier-ignore
    const told = {...EMPTY_DRAFT, qty: {[priced(house, payment.amount)]: '1'}};
    // A draft on the house that comes to the sum explains the payment there, so both doubts go,
    // and they stay away when the garage's payment is deleted and it owes again.
    saveManualDraft(db, house, told, deps);
    expect(doubts()).toEqual([null, null]);
    deleteCashOp(db, id, deps);
    expect(doubts()).toEqual([null, null]);
  });

  it('is found without an object, too, and not once it is deleted', () => {
    const {db, deps, payment, pay} = openPaid();
    const fuel = {...payment, kind: 'out', category: 'fuel', object_id: undefined} as const;
    const id = pay(fuel);
    expect(opLike(db, fuel)?.id).toBe(id);
    // 500,000 is a whole number of hundreds of roubles and close to 497,500, so it may be the same
    // fuel told roundly. 499,000 is as close but not round, so it has to be another expense.
    const [told, other] = [500_000, 499_000].map(amount => opLike(db, {...fuel, amount}));
    expect([told?.id, other]).toEqual([id, null]);
    deleteCashOp(db, id, deps);
    expect(opLike(db, fuel)).toBeNull();
  });
});

// The purchase costs 259,000. A sum must be less than 100 off, so 259,100 fails, while 260,000
// passes as a round figure. On another day of the week a round sum needs words that name the
// goods. Ten days later only a debt or the shop's name leads back to it: a part needs the shop, a
// word of repayment and no more than 259,000 in all, so 100,000 passes with «Петровичу долг» but
// not with «отдал долг» alone.
it.each<[string, Partial<CashInput>, boolean]>([
  ['what was paid in the shop', {}, true],
  ['what was paid there, in round figures', {amount: 260_000}, true],
  ['another sum', {amount: 259_100}, false],
  ['what was paid there, the next day', {op_date: '2026-03-11'}, true],
  [
    'what was paid there, in round figures the next day',
    {op_date: '2026-03-11', amount: 260_000},
    false,
  ],
  [
    'what was bought there, in round figures the next day',
    {op_date: '2026-03-11', amount: 260_000, note: 'кабель на кухню'},
    true,
  ],
  ['another day', {op_date: '2026-03-20'}, false],
  ['what he owed the shop', {op_date: '2026-03-20', note: 'Петровичу за трубу'}, true],
  ['what he owed', {op_date: '2026-03-20', note: 'отдал долг за 10 марта'}, true],
  ['a part of that', {op_date: '2026-03-20', amount: 100_000, note: 'отдал долг'}, false],
  [
    'a part of what he owed the shop',
    {op_date: '2026-03-20', amount: 100_000, note: 'Петровичу долг'},
    true,
  ],
  ['a part that he gave', {op_date: '2026-03-20', amount: 50_000, note: 'Петровичу отдал'}, true],
  ['more than that', {op_date: '2026-03-20', amount: 300_000, note: 'Петровичу отдал'}, false],
  [
    'gloves of that shop',
    {op_date: '2026-03-20', amount: 50_000, note: 'Петрович, перчатки'},
    false,
  ],
  ['a debt of before', {op_date: '2026-03-02', note: 'отдал долг'}, false],
  ['what a customer paid', {kind: 'in'}, false],
])('a told expense may be a purchase that stands: %s', (_, told, isFound) => {
  const {db, house, material, buy} = openPaid();
  const purchase_id = buy(material(), 10, 259_00, house, {supplier: 'Петрович'});
  const expense = {kind: 'out', category: 'other', amount: 259_000, op_date: DAY} as const;
  const found = paidBefore(db, {...expense, ...told});
  // The operation of the purchase comes back with its own sum, even where only a part of it was
  // told.
  expect(found && [found.purchase_id, found.amount]).toEqual(
    isFound ? [purchase_id, 259_000] : null,
  );
});

// Goods of 260,000 and petrol of 49,720 make 309,720. Fuel may be told roundly, but under «Прочее»
// the total has to be exact, because 310,000 could be a helper's pay. An uneven sum is still found
// on the evening before, a round one isn't on another day, and seven days are too far for either.
it.each<[string, Partial<CashInput>, boolean]>([
  ['all that the receipt has', {amount: 309_720}, true],
  ['its petrol', {amount: 49_720}, true],
  ['its petrol, in round figures', {amount: 50_000}, true],
  ['what a helper got for the day', {amount: 310_000, category: 'other'}, false],
  ['all that it has, as «Прочее»', {amount: 309_720, category: 'other'}, true],
  ['another sum', {amount: 260_100}, false],
  ['another day', {amount: 310_000, op_date: '2026-03-11'}, false],
  ['all that it has, the evening before', {amount: 309_720, op_date: '2026-03-09'}, true],
  ['all that it has, a week before', {amount: 309_720, op_date: '2026-03-03'}, false],
  ['what a customer paid', {amount: 310_000, kind: 'in', category: 'customer_payment'}, false],
])('a receipt may bring what was told as an expense: %s', (_, told, isFound) => {
  const {db, house, material, pay} = openPaid();
  const id = pay({kind: 'out', category: 'fuel', object_id: undefined, ...told});
  const petrol = {kind: 'out', category: 'other', amount: 49_720, op_date: DAY} as const;
  const items = [{material_id: material(), qty: 10, price: 260_00}];
  const receipt = {doc_date: DAY, object_id: house, items, expenses: [petrol]};
  expect(spentBefore(db, receipt)?.id).toBe(isFound ? id : undefined);
  // An expense named by its id is taken without comparing sum, day or kind, so even the rows that
  // match nothing return it.
  expect(spentBefore(db, receipt, id)?.id).toBe(id);
  // What the customer supplied cost nothing here, so no expense can be the payment for it.
  expect(spentBefore(db, {...receipt, is_customer_supplied: true})).toBeNull();
});

it('knows the delivery of another purchase, also once it is edited, from one that was typed for this one', () => {
  const {db, deps, house, garage, material, pay} = openPaid();
  const receipt = (doc_date: string, object_id: string) => {
    const delivery = {kind: 'out', category: 'other', amount: 599_98, op_date: doc_date} as const;
    const items = [{material_id: material(), qty: 10, price: 260_00}];
    return {doc_date, object_id, items, expenses: [{...delivery, object_id, note: 'Доставка'}]};
  };
  createManualPurchase(db, receipt('2026-03-08', house), deps);
  const next = receipt(DAY, garage);
  // The delivery of the first purchase is two days old and of the same sum, but it is paid with
  // that purchase and so can't be this one's.
  expect(spentBefore(db, next)).toBeNull();
  const {id, ...delivery} = listCashOps(db).find(({note}) => note === 'Доставка')!;
  updateCashOp(db, id, {...delivery, note: 'Доставка до двери'}, deps);
  // The edit changes the comment only; the operation must still be recognised as part of the first
  // purchase.
  expect(spentBefore(db, next)).toBeNull();
  deps.at('2026-03-10T12:00:00.000Z');
  const typed = pay({kind: 'out', category: 'other', amount: 600_00, object_id: garage});
  // 600.00 is two kopecks off 599.98, and this one was entered by hand, so it is the one the
  // receipt may replace.
  expect(spentBefore(db, next)?.id).toBe(typed);
});

// Wallpaper of 2,980.00 and delivery of 500.00 make 3,480.00. A round 3,500.00 isn't that total
// exactly, so the comment has to name the goods, the shop or material. 3,000.00 passes for the
// goods without the delivery, and 3,300.00 is close to neither. With such words the next day will
// do, too.
it.each<[string, Partial<CashInput>, boolean]>([
  ['its thing', {note: 'обои и клей для обоев'}, true],
  ['its thing, without the delivery', {note: 'Саня привёз обои', amount: 300_000}, true],
  ['its thing, for the day after', {note: 'обои', op_date: '2026-03-11'}, true],
  ['its shop', {note: 'Леруа'}, true],
  ['material', {note: 'стройматериалы'}, true],
  ['another thing', {note: 'плитка для кухни'}, false],
  ['a helper', {note: 'Саня за день'}, false],
  ['its thing, for another sum', {note: 'обои', amount: 330_000}, false],
  ['its thing, a week before', {note: 'обои', op_date: '2026-03-03'}, false],
])('a round «Прочее» is what was bought where it names %s', (_, told, isFound) => {
  const {db, house, pay} = openPaid();
  const spent = {kind: 'out', category: 'other', op_date: DAY, object_id: house} as const;
  const id = pay({...spent, amount: 350_000, ...told});
  // The material isn't in the books yet, so its name can only come from the card within the
  // receipt.
  const wallpaper = {name: 'Обои флизелиновые для кухни', unit: 'шт', is_consumable: false};
  const receipt = {
    ...{doc_date: DAY, object_id: house, supplier: 'Леруа Мерлен'},
    items: [{new_material: wallpaper, qty: 2, price: 1_490_00}],
    expenses: [{...spent, amount: 500_00, note: 'Доставка'}],
  };
  expect(spentBefore(db, receipt)?.id).toBe(isFound ? id : undefined);
});

it('takes petrol of another day for another tank, though it is of one station', () => {
  const {db, pay} = openPaid();
  const fuel = {kind: 'out', category: 'fuel', object_id: null, note: 'Лукойл'} as const;
  pay({...fuel, amount: 250_000});
  const expenses = [{...fuel, amount: 249_100, op_date: '2026-03-12'}];
  const receipt = {doc_date: '2026-03-12', supplier: 'Лукойл', items: [], expenses};
  // 250,000 is close enough to 249,100, but a round sum of another day isn't carried over, and
  // with no goods on the receipt the name of the station isn't looked at.
  expect(spentBefore(db, receipt)).toBeNull();
});

it.each<[string, Partial<CashInput>, boolean]>([
  ['of its words', {}, true],
  ['of other words', {note: 'Саня за день'}, false],
  ['on no object', {object_id: null}, false],
  ['on the day before it', {op_date: '2026-03-09'}, false],
  ['of all that it has', {amount: 2_000_00}, true],
])('a paper of a round sum may be an expense that was typed later: one %s', (_, told, isFound) => {
  const {db, house, pay} = openPaid();
  const spent = {kind: 'out', category: 'other', op_date: DAY, object_id: house} as const;
  const typed = {...spent, op_date: '2026-03-11', amount: 1_500_00, note: 'вывоз мусора'};
  const id = pay({...typed, ...told});
  const expenses = [
    {...spent, amount: 1_500_00, note: 'Вывоз строительного мусора'},
    {...spent, amount: 500_00, note: 'Работа грузчиков'},
  ];
  const paper = {doc_date: DAY, object_id: house, items: [], expenses};
  expect(spentBefore(db, paper)?.id).toBe(isFound ? id : undefined);
});

it.each([DAY, '2026-03-11'])(
  'a paper is the expense of its own object before one of another: typed for %s',
  op_date => {
    const {db, house, garage, pay} = openPaid();
    const rubbish = {kind: 'out', category: 'other', amount: 1_500_00, note: 'мусор'} as const;
    // The garage's entry comes first and always has the paper's own day. For the row of the 11th
    // it would win if the days were compared before the objects.
    pay({...rubbish, object_id: garage});
    const own = pay({...rubbish, op_date});
    const expenses = [{...rubbish, op_date: DAY, object_id: house, note: 'Вывоз мусора'}];
    const paper = {doc_date: DAY, object_id: house, items: [], expenses};
    expect(spentBefore(db, paper)?.id).toBe(own);
  },
);
