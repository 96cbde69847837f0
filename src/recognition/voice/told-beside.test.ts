/*
 * Checks that work moved to its right object takes along what was told in the same breath, and
 * nothing else. A day is dictated and booked on the house with payments, expenses, a purchase and
 * wishes, then its first work goes to the garage and the question that follows is answered with
 * the first button. The tests compare the lines of that question and then the books of both
 * objects. The last test does the same for a visit that was already settled, where the bill must
 * leave with the work.
 */
import {expect, test} from 'vitest';
import {changeRow} from '#/db/change-row';
import {objects} from '#/db/schema/ledger';
import {listOpenBuy} from '#/ledger/buying/buy-list';
import {createCashOp, listCashOps} from '#/ledger/money/cash';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {getOutputForEdit, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {neverBilled} from '#/reports/lines/never-billed';
import {sentPeriods} from '#/reports/records/records';
import {paidBeyond, payLater} from '#/reports/sending/price-for-all';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {openToldDays} from '../../../tests/books/told-days';
import {askAboutToldBeside} from './told-beside';

const WISH = {material_match: null, qty: null, unit: null, who: 'self', due_date: null, note: null};

/** A day that was told on the house, with all that he entered of it, in so many rooms. */
function toldOnHouse(rooms: readonly string[] = ['']) {
  // All sums are in kopecks, written so that the last two digits stand apart: 25_000_00 is 25 000
  // ₽.
  const books = openToldDays();
  const {db, deps, house, socket, dictate, book, material, buy} = books;
  const glue = material({name: 'Клей', unit: 'кг'});
  const told = {
    paid: [
      {words: 'заказчик отдал двадцать пять', sum: 25_000_00},
      {words: 'за мусор отдал три', sum: 3000_00, is_expense: true},
      {words: 'хозяин дома отдал десять', sum: 10_000_00},
      {words: 'жена Палыча отдала пять', sum: 5000_00},
      {words: 'Паша семь отдал', sum: 7000_00, payer: 'Паша (Павел)'},
    ],
    bought: [
      {words: 'клей купил на две', sum: 2000_00},
      {words: 'доставка пятьсот', sum: 500_00},
    ],
    buys: ['Гофра ', 'Щит'].map(name => ({...WISH, name})),
  };
  // Each room gets a line of its own with two sockets, and so a record of its own that can stay
  // behind when the first one moves.
  const works = rooms.map((room): [string, number, object] => [socket, 2, {room}]);
  const day = dictate('2026-03-10T16:00:00.000Z', works, [[glue, 4, {unit: 'кг'}]], told)();
  deps.at('2026-03-10T16:05:00.000Z');
  book(day);
  const at = {object_id: house, op_date: '2026-03-10'};
  const payment = {...at, kind: 'in', category: 'customer_payment'} as const;
  // This is the one customer payment here whose words name nobody in particular, so it is the one
  // that has to move.
  createCashOp(db, {...payment, amount: 25_000_00}, deps);
  // Another one of the day.
  createCashOp(db, {...payment, amount: 10_000_00}, deps);
  // He has a dacha, too.
  books.object('Дача', {customer_name: 'Палыч'});
  // Both the dacha and the house now have a customer called Палыч. A payment in his name must
  // still stay on the house, although the words fit another object as well.
  changeRow(db, objects, house, {customer_name: 'Павел Палыч'});
  createCashOp(db, {...payment, amount: 5000_00}, deps);
  createCashOp(db, {...payment, amount: 7000_00}, deps);
  createCashOp(db, {...at, kind: 'out', category: 'other', amount: 3000_00, note: 'мусор'}, deps);
  const delivery = {
    ...at,
    kind: 'out',
    category: 'other',
    amount: 500_00,
    note: 'доставка',
  } as const;
  // Ten at 200 ₽ make the 2 000 ₽ of «клей купил на две», and the delivery is entered with the
  // purchase as its expense.
  buy(glue, 10, 200_00, house, {expenses: [delivery]});
  return {...books, glue, moveFirst: () => moveFirst(books)};
}

/** The first work goes to the garage, and all that he is asked about with it. */
function moveFirst({db, deps, house, garage}: ReturnType<typeof openToldDays>) {
  deps.at('2026-03-10T18:00:00.000Z');
  // With two rooms either may come first, which is why the test of the rooms accepts both names.
  const [first] = listOutputs(db).filter(({object_id}) => object_id === house);
  const {output, items, writeoffs} = getOutputForEdit(db, first!.id)!;
  const moves = planOutputMove(db, items, garage);
  updateOutput(db, output.id, {...output, object_id: garage, items, writeoffs}, deps, moves);
  // `output` was read before the update and still has the house as its object; that is how the
  // question knows where the work came from.
  askAboutToldBeside(db, output, garage, {
    deps,
    // The write runs directly, so an error in it fails the test.
    attempt: write => write(),
    done: () => {},
  });
  // If nothing was asked there is no dialog, and the empty message comes out as an empty list.
  const {id, message = '', buttons} = currentDialog() ?? {};
  // Sums are printed with no-break spaces, which are made plain for comparing. The first piece is
  // the sentence above the list and is dropped.
  const [, ...asked] = message.replaceAll('\u00a0', ' ').split('\n• ');
  if (id) closeDialog(id, buttons![0]);
  return asked;
}

test('what was told with work on the wrong object goes along to the right one', () => {
  const {db, house, garage, glue, at, moveFirst} = toldOnHouse();
  // Three payments are missing from the list: those of the house's owner, of Палыч's wife and of
  // Паша, whose words or payer point to the house itself.
  expect(moveFirst()).toEqual([
    'Оплата заказчика 25 000 ₽',
    'Прочее 3 000 ₽: мусор',
    'Прочее 500 ₽: доставка',
    'Закупка 2 000 ₽',
    'Купить: Гофра',
    'Купить: Щит',
  ]);
  // The house keeps 10 000 + 5 000 + 7 000 = 22 000 ₽, and the garage gets the 25 000 ₽.
  expect([house, garage].map(id => getObjectFinance(db, id).received)).toEqual([
    22_000_00, 25_000_00,
  ]);
  // Three payments stay. The garage has four entries: the payment, the rubbish, the delivery and
  // the money for the glue.
  expect([house, garage].map(id => listCashOps(db, {objectId: id}).length)).toEqual([3, 4]);
  // Of the ten kilos bought four were written off, so six are left, and they lie on the garage:
  // both the purchase and the write-off have moved.
  expect([house, garage, null].map(place => at(glue, place)[0])).toEqual([0, 6, 0]);
  expectPlacesMatchCards(db);
  expect(listOpenBuy(db).map(({object_id}) => object_id)).toEqual([garage, garage]);
});

test('the other rooms of that telling go along, with what was told beside them', () => {
  const {db, house, garage, moveFirst} = toldOnHouse(['Кухня', 'Ванная']);
  const asked = moveFirst();
  // The six lines of the test before, and the work of the other room ahead of them.
  expect(asked).toHaveLength(7);
  expect(asked[0]).toMatch(/^Работа «(Кухня|Ванная)» 600 ₽: Розетка$/);
  const works = listOutputs(db).map(({object_id, note}) => [object_id, note]);
  expect(works.sort()).toEqual([
    [garage, 'Ванная'],
    [garage, 'Кухня'],
  ]);
  expect(getObjectFinance(db, house).received).toBe(22_000_00);
  expectPlacesMatchCards(db);
});

// A room comes to 600 ₽, as two sockets. So 700 ₽ is 100 more than one room, 1 000 ₽ is 200 less
// than two, and 0 stands for a visit that is billed but not paid.
test.each([
  ['what was paid for it', 700_00, ['']],
  ['what was paid for its rooms', 1000_00, ['Кухня', 'Ванная']],
  ['its other room, to be paid later', 0, ['Кухня', 'Ванная']],
])('the bill of a visit without a paper goes with its work and %s', (_, amount, rooms) => {
  const books = openToldDays();
  const {db, deps, house, socket, dictate, book} = books;
  const works = rooms.map((room): [string, number, object] => [socket, 2, {room}]);
  const told = {paid: [{words: 'рассчитался', sum: amount}]};
  book(dictate('2026-03-10T16:00:00.000Z', works, [], told)());
  const [day, kind, category] = ['2026-03-10', 'in', 'customer_payment'] as const;
  const payment = {kind, category, amount, op_date: day, object_id: house};
  if (amount > 0) createCashOp(db, payment, deps);
  const never = neverBilled(db, house, day);
  // Where `paidBeyond` offers no way to settle, as it may when nothing was paid, the work is
  // billed to be paid later.
  const settle = paidBeyond(db, house, never, day)?.settle ?? payLater(db, house, never, day);
  settle[0]!.book(db, deps);
  expect(listOutputs(db)).toHaveLength(rooms.length);
  // There has to be a bill before the move, or the empty list at the end would prove nothing.
  expect(sentPeriods(db, house)).toHaveLength(1);
  moveFirst(books);
  // Zeros in all three show that neither the payment nor the billed sum is left on the house as a
  // debt or an advance.
  expect(getObjectFinance(db, house)).toMatchObject({received: 0, billed: 0, debt: 0});
  expect(sentPeriods(db, house)).toEqual([]);
});
