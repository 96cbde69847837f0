/*
 * Checks how audit findings are hidden, shown again and opened. The first tests feed the stored
 * list of hidden ids and the two functions of `findings.ts` by hand. The later ones book
 * purchases, write-offs and payments, run the audit on those books and split its findings by what
 * is stored as hidden. There `told` reads both anew whenever it is called, so an expectation sees
 * the books as the step before it left them.
 */
import {expect, it} from 'vitest';
import {setSetting} from '#/db/settings';
import type {AuditFinding} from '#/domain';
import {
  acceptRepeated,
  dismissalOf,
  dismissalsOf,
  hideFinding,
  readDismissed,
  restoreFinding,
} from '#/ledger/dismissed-findings';
import {createCashOp} from '#/ledger/money/cash';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openBooks} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {auditFindings} from './audit-data';
import type {ListedFinding} from './findings';
import {splitFindings, targetRoute} from './findings';

// Broken JSON and JSON that is no array read as an empty list instead of throwing, and entries
// that are not strings are dropped: of four stored values, two remain.
it.each([
  ['{"torn', []],
  ['{"a":1}', []],
  ['["a",1,null,"b"]', ['a', 'b']],
])('reads the hidden findings %s as %j', (stored, ids) => {
  const {db, deps} = openBooks();
  setSetting(db, 'audit_dismissed', stored, deps);
  expect(readDismissed(db)).toEqual(ids);
});

it('keeps the 200 findings hidden last', () => {
  const {db, deps} = openBooks();
  const ids = Array.from({length: 200}, (_, i) => `neg:${i}`);
  // Hiding `neg:0` again moves it to the end instead of adding it twice, so `new` pushes out
  // `neg:1`, by then the oldest. That leaves 198 old ids plus these two.
  for (const id of [...ids, 'neg:0', 'new']) hideFinding(db, id, deps);
  expect(readDismissed(db)).toEqual([...ids.slice(2), 'neg:0', 'new']);
  restoreFinding(db, 'neg:0', deps);
  expect(readDismissed(db)).toEqual([...ids.slice(2), 'new']);
});

it('hides findings of one id together, and tells them apart in the list', () => {
  const findings = ['a', 'b', 'a', 'c'].map(id => ({id}) as AuditFinding);
  // `gone` belongs to no finding and has no effect. Both findings with the id `a` are hidden by
  // the one entry, yet need different keys.
  const {visible, hidden} = splitFindings(findings, ['a', 'gone']);
  expect(visible.map(({finding}) => finding.id)).toEqual(['b', 'c']);
  expect(new Set(hidden.map(({key}) => key)).size).toBe(2);
});

it('opens a purchase for the warehouse without an object', () => {
  const paramsOf = (object_id: string | null) =>
    targetRoute({screen: 'purchase', id: 'p', object_id}).params;
  // The strict comparison also fails on a key that is present but undefined, so `objectId` has to
  // be left out altogether.
  expect(paramsOf(null)).toStrictEqual({editId: 'p'});
  expect(paramsOf('house')).toStrictEqual({editId: 'p', objectId: 'house'});
});

it('hides a minus in the warehouse only as it stood', () => {
  const {db, deps, material, buy} = openWorkBooks();
  const material_id = material();
  buy(material_id, 10, 100);
  const told = () => splitFindings(auditFindings(db), readDismissed(db)).visible;
  const use = (qty: number) => createManualWriteoff(db, {material_id, qty}, deps);
  // 10 bought and 20 used leave -10, which is hidden. Buying 50 and using 150 then leaves -110:
  // the id is the same, but the dismissal was for the earlier amount, so the finding is told
  // again.
  use(20);
  const [{finding}] = told() as [ListedFinding];
  hideFinding(db, dismissalOf(finding), deps);
  expect(told()).toEqual([]);
  buy(material_id, 50, 100);
  use(150);
  expect(told()).toMatchObject([{finding: {id: finding.id, amount: -110}}]);
});

it.each([4_100_00, 15_000_00])(
  'keeps two different prices hidden once a third of %d tells which is unusual, and names the next slip',
  third => {
    const {db, deps, material, buy} = openWorkBooks();
    const mixer = material({name: 'Смеситель', unit: 'шт'});
    // One price is four times the other, and two prices alone can't tell which is wrong. A third
    // near the lower or near the upper one settles that, and the answer must not bring the finding
    // back.
    for (const price of [3_900_00, 15_600_00]) buy(mixer, 1, price);
    const told = () => splitFindings(auditFindings(db), readDismissed(db)).visible;
    const [{finding}] = told() as [ListedFinding];
    // A finding may have several dismissals, and hiding it for good takes the whole list, not just
    // the one that `dismissalOf` gives.
    for (const id of dismissalsOf(finding)) hideFinding(db, id, deps);
    expect(told()).toEqual([]);
    buy(mixer, 1, third);
    expect(told()).toEqual([]);
    buy(mixer, 1, 410_000_00);
    expect(told()).toHaveLength(1);
  },
);

it('hides what the user has said to be really paid twice, until it stands there once more', () => {
  const {db, deps, object} = openBooks();
  const object_id = object('Дача');
  const date = '2026-03-10';
  const pay = (amount: number) =>
    createCashOp(
      db,
      {kind: 'in', category: 'customer_payment', amount, op_date: date, object_id},
      deps,
    );
  for (const amount of [500, 500, 700, 700]) pay(amount);
  const told = () => {
    const {visible} = splitFindings(auditFindings(db), readDismissed(db));
    return visible.map(({finding}) => finding.title);
  };
  // Sums are in kopecks, so 500 is 5 ₽. Accepting covers this date, object and amount as recorded
  // twice; the pair of 700 is still told, and a third 500 makes a count that nobody has accepted.
  acceptRepeated(db, {date, object_id, amount: 500}, deps);
  expect(told()).toEqual(['Записано 2 раза: Оплата заказчика 7 ₽ · Дача, 10.03.2026']);
  pay(500);
  expect(told()).toContain('Записано 3 раза: Оплата заказчика 5 ₽ · Дача, 10.03.2026');
});
