/*
 * Checks the questions that keep material from being written off twice, by hand and with work or
 * with two works. The books are filled first, then the lines of new work are compared with what
 * was written off by hand or with what recorded work took. The result is a list of issues, empty
 * where there is nothing to ask. The last test needs no books: it takes what is already spent off
 * the lines.
 */
import {expect, it, test} from 'vitest';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {mapById} from '#/domain';
import {listMaterials} from '#/ledger/stock/materials';
import {openWorkBooks} from '../../../tests/books/work-books';
import {
  beyondSpent,
  spentBeforeWork,
  spentWithoutWork,
  surelySpent,
  takenByWork,
  takenTwice,
} from './spent-without-work';

const DAY = '2026-03-10';

it('asks about material that was written off by hand for a day, until its work is entered', () => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const [house, other] = [object(), object()];
  const [pipe, drill] = [material({name: 'Труба'}), material({name: 'Бур', is_reusable: true})];
  // Object and day default to the ones asked about, so the last two calls below must stay out of
  // the answer.
  const spend = (material_id: string, qty: number, object_id = house, for_date = DAY) =>
    createManualWriteoff(db, {material_id, qty, object_id, for_date}, deps);
  spend(pipe, 20);
  spend(pipe, 4);
  spend(drill, 1);
  spend(pipe, 7, other);
  spend(pipe, 8, house, '2026-03-11');

  const cards = new Map([[pipe, {name: 'Труба', unit: 'м'}]]);
  const asked = (qty: number) => {
    const spent = spentWithoutWork(db, house, DAY);
    return takenTwice(spent, cards, [{material_id: pipe, qty}]).map(({text}) => text);
  };
  // 20 and 4 add up to 24. The reusable drill is left out, as are the other object and the next
  // day.
  expect(spentWithoutWork(db, house, DAY)).toEqual(new Map([[pipe, 24]]));
  expect(asked(24)).toEqual([
    '«Труба»: 24\u00a0м за этот день уже списано вручную. Не спишите второй раз.',
  ]);
  expect(asked(0)).toEqual([]);
  // New work takes 30 where 24 are spent, and only those 24 are surely spent.
  const again = takenTwice(new Map([[pipe, 24]]), cards, [{material_id: pipe, qty: 30}]);
  expect(surelySpent(again)).toMatchObject([{material_id: pipe, qty: 24}]);
  work(house, priced(house));
  expect(asked(24)).toEqual([]);
});

// The write-off is entered on the 13th for the 5th, the day of the last work. Paint for work of
// the 12th may be in it. The 5th has its work recorded already, and the 13th is the day of entry,
// so neither is asked about.
test.each([
  ['the days until then', '2026-03-12', '8\u00a0л после этого дня уже списано вручную'],
  ['the day that it names', '2026-03-05', undefined],
  ['the day on which it was entered', '2026-03-13', undefined],
])('paint written off for the last recorded work may be that of %s', (_, day, asked) => {
  const {db, deps, object, material, priced, work} = openWorkBooks('2026-03-13T09:00:00.000Z');
  const house = object();
  const paint = material({name: 'Краска', unit: 'л'});
  const painting = priced(house);
  work(house, painting, {work_date: '2026-03-05'});
  createManualWriteoff(
    db,
    {material_id: paint, qty: 8, object_id: house, for_date: '2026-03-05'},
    deps,
  );
  const lines = [{material_id: paint, qty: 8}];
  const again = () => spentBeforeWork(db, house, day, mapById(listMaterials(db)), lines);
  expect(again()).toMatchObject(
    asked ? [{qty: 8, text: expect.stringContaining(asked) as string}] : [],
  );
  work(house, painting, {work_date: day});
  expect(again()).toEqual([]);
});

test('a correction takes another cable than the one that was written off by hand for its day', () => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const house = object();
  const cable = material({name: 'Кабель 3×2,5', unit: 'м'});
  const laying = priced(house);
  const record = work(house, laying, {work_date: DAY});
  createManualWriteoff(db, {material_id: cable, qty: 63, object_id: house, for_date: DAY}, deps);
  const lines = [{material_id: cable, qty: 63}];
  const again = () => {
    // The corrected record is passed along so that it doesn't count as the day's work, which would
    // end the question by itself. The second record, entered further down, does count.
    const spent = spentWithoutWork(db, house, DAY, record);
    const cards = mapById(listMaterials(db));
    return spentBeforeWork(db, house, DAY, cards, lines, spent).map(({qty}) => qty);
  };
  expect(again()).toEqual([63]);
  work(house, laying, {work_date: DAY});
  expect(again()).toEqual([]);
});

// Pipe of another size may have been used for the one of the norm. Cable is no pipe, and a
// fastening counted in pieces only mentions it.
test.each([
  ['Труба ППР 20 мм', 'м', true],
  ['Кабель', 'м', false],
  ['Крепление трубы', 'шт', false],
])('asks about pipe written off by hand where the norm takes «%s»: %s, %s', (name, unit, asks) => {
  const cards = new Map([
    ['used', {name: 'Труба ППР 25 мм', unit: 'м'}],
    ['norm', {name, unit}],
  ]);
  const asked = takenTwice(new Map([['used', 18]]), cards, [{material_id: 'norm', qty: 17.85}]);
  const text =
    '«Труба ППР 25 мм»: 18\u00a0м за этот день уже списано вручную. Не спишите второй раз.';
  // The issue names the material of the norm but carries the 18 m that were spent, not the 17.85 m
  // of the line.
  const again = {material_id: 'norm', qty: 18, text, isOther: true};
  expect(asked).toEqual(asks ? [again] : []);
  // Both sizes may have been used.
  expect(surelySpent(asked)).toEqual([]);
});

it('asks about material that the work of the day has taken, too', () => {
  const {db, object, material, priced, work} = openWorkBooks();
  const [house, other] = [object(), object()];
  const fitting = material({name: 'Фитинг', unit: 'шт'});
  const line = priced(house);
  const writeoffs = [{material_id: fitting, qty: 9}];
  // Only this record answers for the day: the next one took no material, and the other two are of
  // another day or object.
  const record = work(house, line, {work_date: DAY, writeoffs});
  work(house, line, {work_date: DAY});
  work(house, line, {work_date: '2026-03-11', writeoffs});
  work(other, priced(other), {work_date: DAY, writeoffs});

  const cards = new Map([[fitting, {name: 'Фитинг', unit: 'шт'}]]);
  expect(takenByWork(db, house, DAY, cards, [{material_id: fitting, qty: 2}])).toEqual([
    {
      material_id: fitting,
      text: '«Фитинг»: 9\u00a0шт за этот день уже списано с работой. Не спишите второй раз. Здесь - 2\u00a0шт.',
      record,
    },
  ]);
  // The 14th has no work, so the question turns to earlier work. The 9 pieces of 11 March equal
  // the new amount and are asked about, while 2 pieces are not.
  const later = (qty: number) =>
    takenByWork(db, house, '2026-03-14', cards, [{material_id: fitting, qty}]);
  expect(later(9)).toMatchObject([
    {text: expect.stringContaining('9\u00a0шт за 11 марта уже списано с работой') as string},
  ]);
  expect(later(2)).toEqual([]);
});

// The work took 31.5 m of the thin cable. 32 m of the thick one is close enough to have replaced
// it, 8 m is not.
test.each([
  ['as much', 32, 'вместо него взяли «Кабель 3×2,5»'],
  ['a few metres', 8, undefined],
])('asks whether %s of another cable was laid in place of the one of the norm', (_, qty, asks) => {
  const {db, object, material, priced, work} = openWorkBooks();
  const house = object();
  const [thin, thick] = ['Кабель 3×1,5', 'Кабель 3×2,5'].map(name => material({name, unit: 'м'}));
  const record = work(house, priced(house), {
    work_date: DAY,
    writeoffs: [{material_id: thin!, qty: 31.5}],
  });
  const cards = new Map([
    [thin!, {name: 'Кабель 3×1,5', unit: 'м'}],
    [thick!, {name: 'Кабель 3×2,5', unit: 'м'}],
  ]);
  const issues = takenByWork(db, house, DAY, cards, [{material_id: thick!, qty}]);
  expect(issues).toEqual(
    asks ? [{material_id: thick, text: expect.stringContaining(asks) as string, record}] : [],
  );
});

test('asks whether the cable that lies on the object was laid in place of what all work since took', () => {
  const {db, deps, object, material, priced, work, buy} = openWorkBooks();
  const house = object();
  const [thin, thick] = ['Кабель 3×1,5', 'Кабель 3×2,5'].map(name => material({name, unit: 'м'}));
  const lay = (qty: number, work_date: string, material_id = thin!) =>
    work(house, priced(house), {work_date, writeoffs: [{material_id, qty}]});
  // The clock is moved before each entry, so that the purchase of the thick cable falls between
  // the works: 40 m of the thin one before it, 20 m and 22 m after.
  deps.at('2026-03-01T18:00:00.000Z');
  lay(40, '2026-03-01');
  deps.at('2026-03-05T08:00:00.000Z');
  buy(thick!, 100, 98_00, house);
  deps.at('2026-03-05T18:00:00.000Z');
  lay(20, '2026-03-05');
  deps.at('2026-03-06T18:00:00.000Z');
  const record = lay(22, '2026-03-06');
  const cards = mapById(listMaterials(db));
  const asked = (qty: number) =>
    takenByWork(db, house, null, cards, [{material_id: thick!, qty}]).map(issue => issue.record);
  // With no day given, 42 m matches the 20 + 22 laid since the purchase, and the issue points to
  // the latest of those works. 82 m would need the 40 m from before it, and 10 m matches nothing.
  expect([asked(42), asked(82), asked(10)]).toEqual([[record], [], []]);
  // He has named it for one of them.
  lay(60, '2026-03-07', thick);
  expect([asked(42), asked(60)]).toEqual([[record], []]);
});

// The two spent pieces are used up line after line: of 1 and 5, the first line takes one and is
// dropped, the second takes the other and keeps 4. A line never goes below zero, and other
// material passes unchanged.
test.each([
  ['the same', [2], []],
  ['less', [1.5], []],
  ['more', [52], [50]],
  ['more, in two lines', [1, 5], [4]],
])('of two pieces written off by hand, work that takes %s takes the rest', (_, qty, rest) => {
  const other = {material_id: 'other', qty: 3};
  const lines = qty.map(qty => ({material_id: 'valve', qty}));
  const taken = beyondSpent([...lines, other], [{material_id: 'valve', qty: 2}]);
  expect(taken).toEqual([...rest.map(qty => ({material_id: 'valve', qty})), other]);
});
