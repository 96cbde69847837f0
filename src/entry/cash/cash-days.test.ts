/*
 * Checks how a list of cash operations becomes days, totals and lines of text, against a real set
 * of books. Amounts go in as whole kopecks and come out as formatted roubles. The expected texts
 * hold non-breaking spaces and a true minus sign, so a plain space or hyphen wouldn't match.
 */
import {expect, it} from 'vitest';
import type {CashInput} from '#/ledger/money/cash';
import {createCashOp, listCashOps} from '#/ledger/money/cash';
import {openBooks} from '../../../tests/books/books';
import {cashDays, cashLine, cashTotal, readCashMonth, withoutDeleted} from './cash-days';

it('balances each day and the month, without what is about to be deleted', () => {
  const {db, deps, material, buy} = openBooks();
  const enter = (kind: CashInput['kind'], amount: number, day: string) =>
    createCashOp(db, {kind, category: 'other', amount, op_date: `2026-03-${day}`}, deps);
  enter('in', 500_000, '09');
  enter('out', 500_000, '09');
  const fuel = enter('out', 120_050, '10');
  // Ten pieces at 5000 kopecks make an expense of 500 ₽ on the 10th. With the fuel at 1 200,50 ₽
  // that day comes to −1 700,50 ₽.
  const purchase = buy(material(), 10, 5000);
  enter('in', 1_000_000, '11');

  const left = (deletingKey?: string) => withoutDeleted(listCashOps(db), deletingKey);
  const balances = (deletingKey?: string) =>
    cashDays(left(deletingKey)).map(({date, balance}) => [date.slice(8), balance]);
  const others = [
    ['11', '+10\u00a0000\u00a0₽'],
    ['09', '0\u00a0₽'],
  ];
  // The latest day comes first, and the 9th stays in the list although its two operations cancel
  // out to 0.
  expect(balances()).toEqual([others[0], ['10', '−1\u00a0700,50\u00a0₽'], others[1]]);
  expect(balances(`cash-${fuel}`)[1]).toEqual(['10', '−500\u00a0₽']);
  // The key names the purchase, not its payment, yet the payment has to disappear with it. A key
  // of another kind, as in the next check, hides nothing.
  expect(balances(`purchase-${purchase}`)[1]).toEqual(['10', '−1\u00a0200,50\u00a0₽']);
  expect(balances('output-1')).toHaveLength(3);
  // 500 000 + 120 050 + 50 000 = 670 050; without the fuel 550 000 is left.
  expect(cashTotal(left(), 'out')).toBe(670_050);
  expect(cashTotal(left(`cash-${fuel}`), 'out')).toBe(550_000);
});

it('lists all of a busy month, for its days and its totals follow from the list', () => {
  const {db, deps} = openBooks();
  // Enough operations to show a list that was cut short: the total would fall below 15 000 ₽. They
  // alternate between the 1st and the 2nd, so each day gets 75 of them, or 7 500 ₽.
  for (let op = 0; op < 150; op++) {
    const op_date = `2026-03-0${1 + (op % 2)}`;
    createCashOp(db, {kind: 'out', category: 'fuel', amount: 100_00, op_date}, deps);
  }
  // Months count from 0, so 2 is March.
  const {ops} = readCashMonth(db, {year: 2026, month: 2}, new Date(deps.now()));
  expect(cashTotal(ops, 'out')).toBe(15_000_00);
  expect(cashDays(ops).map(({balance}) => balance)).toEqual([
    '−7\u00a0500\u00a0₽',
    '−7\u00a0500\u00a0₽',
  ]);
});

it('names the object and the comment of an operation, as far as it has them', () => {
  const {db, deps, object} = openBooks();
  const [house, names] = [object(), new Map<string, string>()];
  names.set(house, 'Дом');
  const enter = (input: Partial<CashInput>) => {
    const op = {kind: 'out', category: 'fuel', amount: 100, op_date: '2026-03-10'} as const;
    createCashOp(db, {...op, ...input}, deps);
  };
  enter({});
  enter({note: 'бензин'});
  enter({note: 'бензин', object_id: house});
  const lines = listCashOps(db).map(op => cashLine(op, names).subtitle);
  // Compared as sets, so the order in which the operations are listed doesn't matter. With neither
  // object nor comment the subtitle is null, not an empty string.
  expect(new Set(lines)).toEqual(new Set([null, 'бензин', 'Дом · бензин']));
});
