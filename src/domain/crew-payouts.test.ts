/*
 * Checks how payouts to a crew are spread over its accepted reports and what stays owed. The tests
 * share three reports and two earlier payouts, and most expected figures follow from these. New
 * payouts go to the oldest debts first, then to unbilled work, and what remains becomes an advance
 * on some object. Examples fix the order, and a property test checks the sums on random data. The
 * last test covers the materials a crew member holds.
 */
import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import {
  allocatePayout,
  brigadeDebt,
  defaultAdvanceObject,
  givenBalance,
  reportsUnpaid,
} from './crew-payouts';
import type {AcceptedReport, PayoutLine} from './crew-payouts';

const report = (
  id: string,
  object_id: string,
  total: number,
  accepted_at: string | null,
): AcceptedReport => ({id, object_id, total, accepted_at});
const paid = (object_id: string, report_id: string | null, amount: number): PayoutLine => ({
  object_id,
  report_id,
  amount,
});

/**
 * Listed out of order on purpose: by time of acceptance they go A, C, B.
 */
const reports = [
  report('B', 'Y', 500, '2025-03-10'),
  report('C', 'X', 300, '2025-03-05'),
  report('A', 'X', 1000, '2025-03-01'),
];
/**
 * 400 paid for A and an advance of 200 on its object leave A owed 1000 - 400 - 200 = 400.
 */
const payouts = [paid('X', 'A', 400), paid('X', null, 200)];

describe('what reports are still owed', () => {
  // The three numbers are what stays owed on A, C and B, in that order. A payment that names a
  // report of another object, or one that doesn't exist, becomes credit on the payment's own
  // object.
  const cases: [string, PayoutLine[], number, number, number][] = [
    ['an advance goes to the oldest report of its object', payouts, 400, 300, 500],
    ['an excess goes on to the next one', [paid('X', 'A', 1100)], 0, 200, 500],
    ['credit never leaves its object', [paid('X', null, 9999)], 0, 0, 500],
    ['another object’s report is not paid', [paid('X', 'B', 100)], 900, 300, 500],
    ['an unknown report makes credit', [paid('Y', 'gone', 100)], 1000, 300, 400],
  ];
  it.each(cases)('%s', (_, made, a, c, b) => {
    expect(Object.fromEntries(reportsUnpaid(reports, made))).toEqual({A: a, C: c, B: b});
  });

  it('takes reports without a time first and equal times by id', () => {
    // The report without a time takes 10 of the 15, and the remaining 5 go to report 1, which
    // precedes 2 by id.
    const same = [report('2', 'X', 10, 'T'), report('1', 'X', 10, 'T'), report('3', 'X', 10, null)];
    expect(Object.fromEntries(reportsUnpaid(same, [paid('X', null, 15)]))).toEqual({
      3: 0,
      1: 5,
      2: 10,
    });
    // The advance goes to the object of the latest report, Y. Z has no time of acceptance and so
    // counts as the earliest.
    expect(defaultAdvanceObject([report('9', 'Z', 1, null), ...reports])).toBe('Y');
    expect(defaultAdvanceObject([])).toBeNull();
  });
});

test('the debt is what was accepted less what was paid', () => {
  expect(brigadeDebt(reports, payouts)).toBe(1200);
});

describe('a payout', () => {
  it('pays the oldest reports first and leaves the rest as an advance', () => {
    const first = [paid('X', 'A', 400), paid('X', 'C', 300)];
    // 1200 is owed in all: 400 on A, 300 on C and 500 on B. Of 1500, therefore, 300 is left as an
    // advance, on Y unless another object is named.
    expect(allocatePayout(1000, reports, payouts)).toEqual([...first, paid('Y', 'B', 300)]);
    expect(allocatePayout(1500, reports, payouts)).toEqual([
      ...first,
      paid('Y', 'B', 500),
      paid('Y', null, 300),
    ]);
    expect(allocatePayout(1500, reports, payouts, 'Z').at(-1)).toEqual(paid('Z', null, 300));
  });

  it('pays unbilled work after the reports, each on its object, and calls only the rest an advance', () => {
    const work = [
      {object_id: 'X', amount: 500},
      {object_id: 'Z', amount: 250},
    ];
    const pay = (amount: number, before: PayoutLine[], on?: string) =>
      allocatePayout(amount, reports, before, on, work);
    const due = [paid('X', 'A', 400), paid('X', 'C', 300), paid('Y', 'B', 500)];
    // After the 1200 for reports, 400 remains for the work on X, less than its 500. Of 2000 the
    // work takes 750 and the last 50 is an advance.
    expect(pay(1600, payouts)).toEqual([...due, paid('X', null, 400)]);
    expect(pay(2000, payouts)).toEqual([
      ...due,
      ...[paid('X', null, 500), paid('Z', null, 250), paid('Y', null, 50)],
    ]);
    // The 250 for work on Z and the advance of 50 on the same object are joined into one line of
    // 300.
    expect(pay(2000, payouts, 'Z').slice(3)).toEqual([paid('X', null, 500), paid('Z', null, 300)]);
    // Paid once, it is not paid again.
    expect(pay(100, [...payouts, ...pay(1950, payouts)])).toEqual([paid('Y', null, 100)]);
  });

  it('needs an object only for an advance', () => {
    const refusal = new RangeError('Выберите объект для аванса');
    // Exactly 1200 leaves no rest, so no object is needed; one kopeck more does need it. Without
    // reports there is no object to fall back on either.
    expect(allocatePayout(1200, reports, payouts, null)).toHaveLength(3);
    expect(() => allocatePayout(1201, reports, payouts, null)).toThrow(refusal);
    expect(() => allocatePayout(1, [], [])).toThrow(refusal);
  });

  it.each([0, -5, 10.5, NaN])('of %d is refused', amount => {
    expect(() => allocatePayout(amount, reports, [])).toThrow(
      new RangeError('Сумма выплаты должна быть больше нуля'),
    );
  });

  it('is spent to the last kopeck and never pays a report more than it is owed', () => {
    const object = fc.constantFrom('X', 'Y', 'Z');
    const accepted = fc.uniqueArray(
      fc.record({
        id: fc.constantFrom('1', '2', '3', '4', '5', '6'),
        object_id: object,
        total: fc.nat(1000),
        accepted_at: fc.constantFrom(null, '2025-03-01', '2025-03-02'),
      }),
      {selector: each => each.id},
    );
    // The earlier payouts may exceed a report, name one of another object, or name 7, which never
    // exists.
    const made = fc.array(
      fc.record({
        object_id: object,
        report_id: fc.constantFrom(null, '1', '2', '3', '7'),
        amount: fc.integer({min: 1, max: 1500}),
      }),
    );
    fc.assert(
      fc.property(accepted, made, fc.integer({min: 1, max: 5000}), (owed, before, amount) => {
        const unpaid = reportsUnpaid(owed, before);
        // An object for the advance is always given, so no random case is refused for lack of one.
        const lines = allocatePayout(amount, owed, before, 'Z');
        expect(lines.reduce((sum, line) => sum + line.amount, 0)).toBe(amount);
        for (const line of lines) {
          expect(line.amount).toBeGreaterThan(0);
          if (line.report_id) {
            expect(line.amount).toBeLessThanOrEqual(unpaid.get(line.report_id) ?? 0);
          }
        }
        // Advances are left out here, since as credit they could lower what other reports are owed
        // and spoil the exact comparison.
        const after = reportsUnpaid(owed, [...before, ...lines.filter(line => line.report_id)]);
        for (const line of lines) {
          if (!line.report_id) continue;
          const rest = (unpaid.get(line.report_id) ?? 0) - line.amount;
          expect(after.get(line.report_id)).toBe(rest);
        }
      }),
    );
  });
});

test('a crew member holds what they received, less what they wrote off and gave back', () => {
  // Unreadable and negative quantities count as nothing, as do cancelled handovers and the status
  // «constructor», a name every plain object inherits.
  const handovers = [
    {type: 'give', status: 'sent', qty: 7},
    {type: 'give', status: 'received', qty: '12.5'},
    {type: 'give', status: 'received', qty: 'много'},
    {type: 'give', status: 'received', qty: -3},
    {type: 'give', status: 'cancelled', qty: 100},
    {type: 'writeoff', status: 'pending', qty: 1},
    {type: 'writeoff', status: 'approved', qty: 2},
    {type: 'writeoff', status: 'applied', qty: 0.1},
    {type: 'writeoff', status: 'applied', qty: 0.2},
    {type: 'return', status: 'sent', qty: 0.5},
    {type: 'return', status: 'accepted', qty: 3},
    {type: 'return', status: 'constructor', qty: 100},
  ];
  // The balance is 12.5 - 1 - 2.3 - 0.5 - 3 = 5.7: pending write-offs and returns already count
  // against it, and the 7 still in transit don't add to it. Plain addition of 2, 0.1 and 0.2 gives
  // slightly more than 2.3, so the sums have to be rounded.
  expect(givenBalance(handovers)).toEqual({
    in_transit: 7,
    received: 12.5,
    written_pending: 1,
    written_accepted: 2.3,
    returned_pending: 0.5,
    returned: 3,
    balance: 5.7,
  });
});
