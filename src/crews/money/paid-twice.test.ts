import {expect, it} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {acceptRepeated, readDismissed} from '#/ledger/dismissed-findings';
import {createCashOp} from '#/ledger/money/cash';
import {paidBefore, payoutLike} from '#/ledger/money/paid-before';
import {createMaterial} from '#/ledger/stock/materials';
import {collectInsights} from '#/notify/insights';
import {cancelPayment, listPayments} from '#/team/owner/payouts/payments';
import {paidLines, queuePayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {syncingPhone} from '../../../tests/sync/syncing-phone';
import {payingOwner, payoutCash} from '../../../tests/team/paying';
import {bookPayout, linesPaid, payoutQuestion} from './payout-plan';
import {nothingOwed} from './debts';

const DAY = '2026-03-10';

/** The owner's phone and his desk, each with what he pays there. */
async function phoneAndDesk() {
  const {standIn, owner, space, member, line} = await payingOwner();
  const crew = {member_id: member.id, brigade: 'Электрики'};
  // The debt of 500 ₽ matters: a payout above it is an advance, and the search for an earlier one
  // is then wider.
  const target = {...nothingOwed(crew), space, debt: 500_00, reports: [], objects: []};
  const desk = await syncingPhone(standIn);
  const devices = [owner, desk].map(({db, deps, client, sync}) => ({
    db,
    deps,
    // All amounts go into one payout as its lines, so [60_00, 40_00] is a single payment of 100 ₽
    // and not two.
    pay: (amounts: number[], to = crew, pay_date = DAY) =>
      queuePayout(db, {space, pay_date, ...to, lines: amounts.map(line)}, deps),
    // Gives only the title of the question, and undefined where nothing is asked.
    ask: (total: number, day = DAY) => payoutQuestion(db, target, day, total)?.title,
    async pass() {
      await sync();
      await syncPayouts(db, client.team, space, deps);
    },
  }));
  const [phone, other] = devices as [(typeof devices)[0], (typeof devices)[0]];
  async function exchange() {
    // Two rounds are needed: the desk gets the phone's entries in its first pass, but the phone
    // gets the desk's only in its second.
    for (const device of [phone, other, phone, other]) await device.pass();
  }
  // Both devices start from the same state, so later differences come from the test alone.
  await exchange();
  return {crew, target, line, phone, desk: other, exchange};
}

/**
 * The clock is fixed at noon on 11 March 2026, the day after DAY; months count from 0 here.
 */
const onHome = ({db}: {db: Database}) =>
  collectInsights(db, new Date(2026, 2, 11, 12)).filter(({kind}) => kind === 'repeated_payment');

const twice = (db: Database) => auditFindings(db).filter(({kind}) => kind === 'repeated_entry');

/**
 * Cancels the batch that it is given, whatever its place in the list.
 */
function cancelLast({db, deps}: {db: Database; deps: ServiceDeps}, batch: string) {
  cancelPayment(db, batch, deps);
}

it('asks before a payout that the other device has entered', async () => {
  const {phone, desk, exchange} = await phoneAndDesk();
  phone.pay([60_00, 40_00]);
  await exchange();
  expect([desk.ask(100_00), phone.ask(100_00)]).toEqual(
    Array(2).fill('Такая выплата уже записана 10 марта'),
  );
  // Neither a part of the payout, 60 of 100 ₽, nor the same sum two days later is taken for it.
  expect([desk.ask(60_00), desk.ask(100_00, '2026-03-12')]).toEqual([undefined, undefined]);
});

// The days of the two payouts differ by two, yet one of them is the day of entry, 10 March. That
// is enough for a question, and the title names the day of entry in both cases.
it.each([
  ['for its day that was entered today', '2026-03-08', DAY],
  ['today that was entered for its day', DAY, '2026-03-08'],
])('asks before a payout %s', async (_, pay_date, day) => {
  const {phone, crew} = await phoneAndDesk();
  phone.pay([100_00], crew, pay_date);
  expect(phone.ask(100_00, day)).toBe('Такая выплата уже записана 10 марта');
});

// The counterpart of the case above: 6 and 8 March are next to the paid 7th, but neither is the
// day on which it was entered, so a run of equal wages raises no question.
it('asks nothing of whoever enters the same wage for each day of a week at once', async () => {
  const {phone, crew} = await phoneAndDesk();
  phone.pay([100_00], crew, '2026-03-07');
  expect(['2026-03-06', '2026-03-08'].map(day => phone.ask(100_00, day))).toEqual([
    undefined,
    undefined,
  ]);
});

it('asks nothing of whoever pays the same each day, and enters it after midnight', async () => {
  const {phone, crew} = await phoneAndDesk();
  // A time without a zone is local, so the entry falls on 11 March by the device's own calendar
  // while the payout is dated the 10th.
  phone.deps.at(new Date('2026-03-11T00:40').toISOString());
  phone.pay([100_00], crew, DAY);
  expect(phone.ask(100_00, '2026-03-11')).toBeUndefined();
});

// The sum of 600 ₽ is above the debt of 500, and that alone makes yesterday's payout count; 100 ₽
// a day later, within the debt, passes without a question in the test before.
it('asks before a payout of yesterday’s sum where as much isn’t owed any more', async () => {
  const {phone} = await phoneAndDesk();
  phone.pay([600_00]);
  expect(phone.ask(600_00, '2026-03-11')).toBe('Такая выплата уже записана 10 марта');
});

it('asks before a payout that was entered as an expense while there was no network', async () => {
  const {phone} = await phoneAndDesk();
  const spent = {kind: 'out', category: 'other', amount: 70_00, op_date: DAY} as const;
  createCashOp(phone.db, spent, phone.deps);
  expect(phone.ask(70_00)).toBe('Такая выплата уже записана 10 марта');
  // An expense without a note has to match in both sum and day: one rouble more or one day earlier
  // is enough to tell them apart.
  expect([phone.ask(71_00), phone.ask(70_00, '2026-03-09')]).toEqual([undefined, undefined]);
});

it('takes the delivery on a receipt for no payout', async () => {
  const {phone} = await phoneAndDesk();
  const {db, deps} = phone;
  const material_id = createMaterial(db, {name: 'Клей', unit: 'кг', is_consumable: false}, deps);
  // Has the same kind, category, sum and day as the expense in the test before. What differs is
  // that it is entered with a purchase, so it can't be wages.
  const delivery = {kind: 'out', category: 'other', amount: 70_00, op_date: DAY} as const;
  const items = [{material_id, qty: 1, price: 500_00}];
  createManualPurchase(db, {doc_date: DAY, items, expenses: [delivery]}, deps);
  expect(phone.ask(70_00)).toBeUndefined();
});

// The sum asked about is 499 ₽ against an expense of 500. A note that names this crew makes up for
// the difference in sum and for two days; a note that names another crew, or none, doesn't.
it.each([
  ['аванс электрикам', '2026-03-08', true],
  ['отделочникам', DAY, false],
  ['за мусор', '2026-03-08', false],
])('knows an expense «%s» of %s for a payout: %s', async (note, op_date, isAsked) => {
  const {phone, crew} = await phoneAndDesk();
  const finishers = {id: 'other', name: 'Отделочники', objects: ['house']};
  const marks = [{id: crew.member_id, name: crew.brigade, objects: ['house']}, finishers];
  // The notes are compared with the crew names in this map, so it has to be saved first. The name
  // is found in another case form too, «электрикам» for «Электрики».
  saveBrigadeMap(phone.db, buildBrigadeMap(marks), phone.deps);
  const spent = {kind: 'out', category: 'other', amount: 500_00, op_date, note} as const;
  createCashOp(phone.db, spent, phone.deps);
  expect(phone.ask(499_00) !== undefined).toBe(isAsked);
});

it('finds a payout that is entered once more as an expense, over however many objects it was spread', async () => {
  const {phone} = await phoneAndDesk();
  phone.pay([60_00, 40_00]);
  const spent = {kind: 'out', category: 'other', op_date: DAY} as const;
  // This looks the other way, from an expense to earlier payouts. The whole of 100 ₽ is found, the
  // line of 60 on its own isn't.
  const found = [100_00, 60_00].map(amount => paidBefore(phone.db, {...spent, amount})?.amount);
  expect(found).toEqual([100_00, undefined]);
});

it('puts a payout in the place of the expense that it was, and lowers the debt once', async () => {
  const {phone, crew, target, line} = await phoneAndDesk();
  const {db, deps} = phone;
  const spent = {kind: 'out', category: 'other', amount: 70_00, op_date: DAY} as const;
  const expense = createCashOp(db, spent, deps);
  const {before} = payoutQuestion(db, target, DAY, 70_00)!;
  // The expense has to be recognised first, since its id is what bookPayout removes below.
  expect(before?.expense?.id).toBe(expense);
  const paid = {pay_date: DAY, note: ''};
  bookPayout(db, target, [line(70_00)], paid, {instead: before!.expense!.id}, deps);
  // One cash entry is left, now as a crew payout, and one paid line: 70 ₽ left the till once and
  // lowers the debt once.
  expect(payoutCash(db).map(({category, amount}) => [category, amount])).toEqual([
    ['brigade_payout', 70_00],
  ]);
  expect(paidLines(db, [crew.member_id])).toEqual([line(70_00)]);
});

it('pays what was handed over, though the debt is no round sum', async () => {
  const {phone, crew, target, line} = await phoneAndDesk();
  const {db, deps} = phone;
  const marks = [{id: crew.member_id, name: crew.brigade, objects: ['house']}];
  saveBrigadeMap(db, buildBrigadeMap(marks), deps);
  const note = 'электрикам за неделю';
  const spent = {kind: 'out', category: 'other', amount: 500_00, op_date: DAY, note} as const;
  createCashOp(db, spent, deps);
  // The note names the crew, so 500 ₽ is found for a payout of 501.25. Both sums are offered as
  // answers, and the lines follow the one that is chosen.
  const {same} = payoutQuestion(db, target, DAY, 501_25)!;
  expect(
    same.map(({text, amount}) => [text, linesPaid(db, target, amount, line(0).object_id)]),
  ).toEqual([
    ['Да, отдано 500\u00a0₽', [line(500_00)]],
    ['Да, отдано 501,25\u00a0₽', [line(501_25)]],
  ]);
});

it('finds on both devices what each has entered without the other', async () => {
  const {crew, phone, desk, exchange} = await phoneAndDesk();
  phone.pay([60_00, 40_00]);
  // Entered before any exchange, so the desk can't know of the phone's payout. Its batch is kept
  // for the cancellation below.
  const extra = desk.pay([60_00, 40_00]);
  await exchange();
  expect([phone, desk].map(device => onHome(device).length)).toEqual([1, 1]);
  for (const {db} of [phone, desk]) {
    expect(twice(db)).toMatchObject([
      {title: expect.stringMatching(/^Записано 2 раза: Выплата бригаде «Электрики» 100/) as string},
    ]);
  }
  const found = twice(phone.db).map(({id}) => id);
  // The repeat is accepted for the payment as a whole: day, crew and total, with no object, as
  // bookPayout does it.
  acceptRepeated(
    phone.db,
    {date: DAY, object_id: null, amount: 100_00, crew: crew.member_id},
    phone.deps,
  );
  expect([readDismissed(phone.db), twice(phone.db)]).toEqual([found, []]);
  // The desk cancels its own entry. With one payment left there is no repeat to find on either
  // device.
  cancelLast(desk, extra);
  await exchange();
  expect([phone, desk].flatMap(({db}) => twice(db))).toEqual([]);
});

it('keeps one of two alike, whichever of them each device cancels', async () => {
  const {phone, desk, exchange} = await phoneAndDesk();
  for (const device of [phone, desk]) device.pay([60_00, 40_00]);
  await exchange();
  // Each device cancels another position of its own list, with no exchange between, so neither
  // knows that the other has cancelled one too.
  for (const [at, device] of [phone, desk].entries()) {
    cancelLast(device, listPayments(device.db)[at]!.id);
  }
  await exchange();
  // Two cash entries are the two lines, 60 and 40 ₽, of one payment. Were both cancellations to
  // hold, none would be left.
  expect([phone, desk].map(({db}) => payoutCash(db).length)).toEqual([2, 2]);
});

// Equal lines within one payout are no repeat, and neither are equal totals paid to different
// crews.
it('takes no payout for two, nor those of two crews for one', async () => {
  const {phone} = await phoneAndDesk();
  phone.pay([50_00, 50_00]);
  phone.pay([100_00], {member_id: 'other', brigade: 'Отделочники'});
  expect(twice(phone.db)).toEqual([]);
});

it('takes an expense that names the crew before others, and that of the day before earlier ones', async () => {
  const {phone, crew} = await phoneAndDesk();
  const {db, deps} = phone;
  const marks = [{id: crew.member_id, name: crew.brigade, objects: ['house']}];
  saveBrigadeMap(db, buildBrigadeMap(marks), deps);
  const spend = (op_date: string, note: string, category: 'other' | 'fuel' = 'other') =>
    createCashOp(db, {kind: 'out', category, amount: 70_00, op_date, note}, deps);
  const found = () => payoutLike(db, [crew.member_id], DAY, 70_00)?.expense?.id;
  // Fuel with a note that names no crew is no candidate, though its sum and day fit.
  spend(DAY, 'АИ-95', 'fuel');
  expect(found()).toBeUndefined();
  spend('2026-03-05', 'аванс электрикам');
  spend(DAY, 'за мусор');
  // Chosen over «за мусор» of the same day because it names the crew, even under fuel, and over
  // the advance of 5 March because its day is nearer.
  const wages = spend(DAY, 'аванс электрикам', 'fuel');
  expect(found()).toBe(wages);
});
