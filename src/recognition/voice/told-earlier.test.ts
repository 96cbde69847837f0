/*
 * Checks which earlier telling a dictation has to wait for, because its own figures depend on it.
 * The tests dictate several days, leave some of them unbooked, and ask `toldFirst`, `meantAgain`
 * or `sumToEnter` what comes first. Then they book the earlier one, or enter the same by hand, and
 * expect the waiting to end. Calling `dictate` only adds the job; calling what it returns reads
 * it, and `book` enters it, so a telling can be held at each of these stages.
 */
import {expect, test} from 'vitest';
import {addReadJob, listJobs} from '#/ledger/jobs/jobs';
import {createCashOp} from '#/ledger/money/cash';
import {listMaterials} from '#/ledger/stock/materials';
import {neverBilled} from '#/reports/lines/never-billed';
import {payLater} from '#/reports/sending/price-for-all';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {previewWriteoffs} from './booking';
import {openDictation} from './dictation';
import {placedMoney, sumToEnter} from './placed-money';
import {meantAgain, toldFirst} from './told-earlier';

// The second phrase has «вчера» in it, too, but doesn't say that the work was the same, so it
// leads to no records.
test.each([
  ['На Сосновой всё как вчера, только без ниши', ['Зал', 'Кухня']],
  ['Вчера купил клеммы', []],
])('«%s» leads to the records of the last day there: %j', (transcript, rooms) => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  // The two records of the 8th are expected with the later one first, and the 7th must not be
  // mixed in with them.
  for (const [day, room] of [
    ['07', 'Туалет'],
    ['08', 'Кухня'],
    ['08', 'Зал'],
  ] as const) {
    // prettier-ignore
    book(dictate(`2026-03-${day}T10:00:00.000Z`, [[socket, 5]], [], {room})());
  }
  // This is the latest day in the books, but on another object, so the house still goes back to
  // the 8th.
  book(dictate('2026-03-09T10:00:00.000Z', [[garageSocket, 12]], [], {}, garage)());
  const day = dictate('2026-03-10T17:00:00.000Z', [], [], {transcript})();
  expect(meantAgain(db, day).records.map(({note}) => note)).toEqual(rooms);
});

test('«всё как вчера» waits for yesterday, read or not, and is no older day', () => {
  const {db, socket, dictate, book} = openToldDays();
  const tell = (day: string, qty: number) =>
    dictate(`2026-03-${day}T10:00:00.000Z`, [[socket, qty]], []);
  // An older day that is booked, and would be taken if the waiting one were overlooked.
  book(tell('02', 5)());
  // Not called yet: the job of the 9th is in the list but hasn't been read.
  const read = tell('09', 12);
  const [unread] = listJobs(db);
  const again = dictate('2026-03-10T17:00:00.000Z', [], [], {transcript: 'Всё как вчера'})();
  const meant = () => [
    toldFirst(db, again, again.start)?.id,
    ...meantAgain(db, again).records.map(({work_date}) => work_date),
  ];
  // While yesterday waits there is only its job and no records: the 2nd isn't offered in its
  // place.
  expect(meant()).toEqual([unread!.id]);
  const yesterday = read();
  // Reading it changes nothing, as its work isn't in the books until it is booked.
  expect(meant()).toEqual([unread!.id]);
  book(yesterday);
  expect(meant()).toEqual([undefined, '2026-03-09']);
});

test.each(['поставил', 'назвал сам'])(
  'new lamps wait for the purchase told before: «%s»',
  reason => {
    const {db, deps, socket, cable, dictate} = openToldDays();
    const buy = (name: string) => {
      // The purchase is told for no object, so it can be found only by what was bought.
      const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
      const items = [receiptItem({name})];
      return addReadJob(db, {created_at: deps.now()}, context, {...RECEIPT, items}, deps);
    };
    deps.at('2026-03-10T08:00:00.000Z');
    buy('подрозетники');
    const purchase = buy('светильники');
    // There is no card for the lamp, only its name and unit, and so nothing but the name to
    // compare with what was bought.
    const used: Told = [['', 4, {material_name: 'Светильник', unit: 'шт', reason}]];
    const day = dictate('2026-03-10T15:00:00.000Z', [[socket, 4]], used)();
    // Two purchases wait, and the one with the lamps is meant, not simply the first.
    expect(toldFirst(db, day, day.start)?.id).toBe(purchase.id);
    // Once he has picked a card for the line himself, any card at all, it no longer depends on the
    // purchase.
    const put = day.start.writeoffs.map(line => ({...line, include: true, material_id: cable}));
    expect(toldFirst(db, day, {...day.start, writeoffs: put})).toBeUndefined();
  },
);

test.each([
  ['that morning', '08', true],
  ['with the work', '15', false],
])('material that is lacking comes with the purchase that he told %s', (_, hour, isFirst) => {
  const {db, deps, house, socket, material, buy, dictate} = openToldDays();
  const pipe = material({name: 'Труба PEX 16'});
  const items = [{name: 'труба', material_match: pipe, qty: 30, unit: 'м', amount: 0}];
  const bought = [{words: 'взял трубы тридцать метров', sum: null, items}];
  const used: Told = [[pipe, 10]];
  // In the second case there is no earlier telling, and the purchase is part of the day itself.
  const morning = isFirst && dictate(`2026-03-10T${hour}:00:00.000Z`, [], [], {bought})();
  const told = isFirst ? {} : {bought};
  const day = dictate('2026-03-10T15:00:00.000Z', [[socket, 4]], used, told)();
  // A function, as the same draft is previewed again after the purchase is entered.
  const asked = () => {
    const {issues} = previewWriteoffs(
      db,
      house,
      listMaterials(db),
      day.start,
      '2026-03-10',
      day.job,
    );
    // Only the advice is taken out of each text: to book the purchase that was told, or to enter a
    // receipt. The first is expected in both cases, as he did tell of the pipe.
    return issues.map(({text}) => /проведите её|внесите чек/.exec(text)?.[0]);
  };
  expect(toldFirst(db, day, day.start)?.id).toBe(morning ? morning.job.id : undefined);
  expect(asked()).toEqual(['проведите её']);
  deps.at('2026-03-10T16:00:00.000Z');
  buy(pipe, 30, 60_00, house, {doc_date: '2026-03-10'});
  // Thirty metres are in stock now and the ten that were used are covered, so the issue and the
  // waiting end together.
  expect([asked(), toldFirst(db, day, day.start)]).toEqual([[], undefined]);
});

test('work that was told on the wrong object is looked for where it waits', () => {
  const {db, garage, socket, garageSocket, priced, dictate, book} = openToldDays();
  // The fifteen sockets wait on the garage, while the corrections below are told on the house.
  const noon = dictate('2026-03-10T12:00:00.000Z', [[garageSocket, 15]], [], {}, garage)();
  const first = (qty: number, was_qty?: number) => {
    const wrong: Told = [[socket, qty, {is_correction: true, was_qty}]];
    const evening = dictate('2026-03-10T17:00:00.000Z', wrong, [])();
    return toldFirst(db, evening, evening.start)?.id;
  };
  // The waiting fifteen are recognised in three ways: the work is taken back to nothing, the wrong
  // figure is named as 15, or the same 15 is told again.
  expect([first(0), first(12, 15), first(15)]).toEqual([1, 2, 3].map(() => noon.job.id));
  // A 12 with no former figure, or with 14 as the former one, doesn't point to the fifteen.
  expect([first(12), first(12, 14)]).toEqual([undefined, undefined]);
  book(noon);
  // What waits on the garage now is a different work, which a correction of sockets can't mean.
  dictate('2026-03-10T13:00:00.000Z', [[priced(garage), 2]], [], {}, garage)();
  expect(first(0)).toBeUndefined();
});

test('«ещё столько же» of another object may have the figure that he corrects', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-08T17:00:00.000Z', [[garageSocket, 20]], [], {}, garage)());
  const further: Told = [[garageSocket, 0, {is_further: true}]];
  // It has no volume of its own, but after the 20 of the day before it may well stand for 20,
  // which is the figure that is corrected to 22.
  const waiting = dictate('2026-03-09T17:00:00.000Z', further, [], {}, garage)();
  const corrected: Told = [[socket, 22, {is_correction: true, was_qty: 20}]];
  // Dictated on the house, but the words name the garage, so that is where the figure is looked
  // for.
  const day = dictate('2026-03-10T17:00:00.000Z', corrected, [], {site: 'в гараже'})();
  expect(toldFirst(db, day, day.start)?.id).toBe(waiting.job.id);
});

test('a wish that he corrects is added first', () => {
  const {db, dictate, book} = openToldDays();
  const tell = (hour: string, qty: number, more = {}) => {
    const wish = {name: 'Автомат', material_match: null, unit: 'шт', who: 'self', due_date: null};
    return dictate(`2026-03-10T${hour}:00:00.000Z`, [], [], {buys: [{...wish, qty, ...more}]});
  };
  const before = tell('09', 10)();
  const day = tell('18', 6, {is_correction: true, was_qty: 10})();
  expect(toldFirst(db, day, day.start)?.id).toBe(before.job.id);
  book(before);
  // Opened again, as `day` was read while the wish wasn't on the list and so has nothing that it
  // could correct.
  const then = openDictation(db, day.job.id)!;
  expect(toldFirst(db, then, then.start)).toBeUndefined();
  // The new figure is 6, and the 10 that it replaces is kept beside it.
  expect(then.start.buys).toMatchObject([{qty: '6', corrects: {qty: 10}}]);
});

test('a total of payments waits for the payment that he told the day before', () => {
  const {db, dictate, book} = openToldDays();
  const tell = (day: string, sum: number, more = {}) =>
    dictate(`2026-03-${day}T17:00:00.000Z`, [], [], {paid: [{words: 'отдал', sum, ...more}]})();
  const before = tell('09', 5_000_00);
  const day = tell('10', 75_000_00, {is_total: true});
  const [total] = placedMoney(db, day, day.start, 'paid');
  // Of the 75 000 ₽ in all, the 5 000 ₽ of the day before may be a part, so what is still to be
  // entered isn't known until they are in the books.
  expect(sumToEnter(db, day, total!).ahead?.id).toBe(before.job.id);
  book(before);
  expect(sumToEnter(db, day, total!).ahead).toBeUndefined();
});

// The last figure is what remains after the 20 000 ₽ told before: 15 000 of a bill of 35 000, and
// 10 000 of the 30 000 paid in all.
test.each([
  ['остальное перевёл', {is_bill: true}, 15_000_00],
  ['всего уже тридцать отдал', {is_total: true, sum: 30_000_00}, 10_000_00],
])('«%s» waits for the part that he told before', (words, told, left) => {
  const {db, deps, house, garage, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-06T16:00:00.000Z', [[garageSocket, 100]], [], {}, garage)());
  const billed = payLater(db, garage, neverBilled(db, garage, '2026-03-06'), '2026-03-06');
  billed[0]!.book(db, deps);
  const tell = (day: string, paid: object, object_id: string) =>
    dictate(`2026-03-${day}T17:00:00.000Z`, [], [], {paid: [paid]}, object_id)();
  const before = {words: 'за гараж двадцать отдал', sum: 20_000_00, site: 'Гараж'};
  // Told on the house, but the payment itself names the garage, so it has to be found from there.
  const part = tell('08', before, house);
  // An expense that waits on the garage, and later than the part. It is no payment of the customer
  // and mustn't be the one waited for.
  tell('09', {words: 'за мусор отдал', sum: 300_00, is_expense: true}, garage);
  const rest = tell('10', {words, ...told}, garage);
  const opensWith = () =>
    placedMoney(db, rest, rest.start, 'paid').map(one => sumToEnter(db, rest, one));
  // No sum is offered yet: the full rest would count the 20 000 ₽ twice once they are entered.
  expect(opensWith()).toEqual([{sum: null, ahead: part.job}]);
  const payment = {kind: 'in', category: 'customer_payment', object_id: garage} as const;
  const {words: note, sum: amount} = before;
  // Entered by hand and not by booking the telling: the same sum on its day and object is enough
  // to end the waiting.
  createCashOp(db, {...payment, amount, note, op_date: '2026-03-08'}, deps);
  expect(opensWith()).toEqual([{sum: left}]);
});
