/*
 * Checks how a row of an incoming price list moves between waiting, accepted and left out as the
 * user answers. Rows start in buildReview, matched against one known work, and go through the
 * setters, whose results are read back by isSettled, missingIn, countChanges and the text
 * functions. The setters return rows instead of changing them, so one row can serve several
 * branches of a test. The user's wish travels in isWanted, which outlives a moment when the row
 * can't be accepted.
 */
import {describe, expect, it, test} from 'vitest';
import type {IncomingRow, ReviewRow} from '#/domain';
import {buildReview, isSettled, missingIn, openRows} from '#/domain';
import {
  answerSimilar,
  asOtherWork,
  countChanges,
  leaveOut,
  setRowName,
  setRowPrice,
  setRowUnit,
  toggleAccept,
} from './review-row';
import {priceLabel, priceLine} from './review-texts';
import {columnTaken, priceColumns, takeColumn} from './shared-answers';

/**
 * Prices are in hundredths of a rouble: 1000 here is shown as "10 ₽" further down. The doubts
 * about big changes are measured from this price too.
 */
const SOCKET = {id: 'socket', name: 'Монтаж розетки', unit: 'шт', price: 1000};

/**
 * With `id` null a row can meet the known work by its name and unit alone. The defaults match
 * nothing, so a test overrides just what it is about.
 */
function review(incoming: Partial<IncomingRow>): ReviewRow {
  const row = {key: 't1', id: null, name: 'Штроба', unit: 'м', price: 300, ...incoming};
  return buildReview([row], [SOCKET], 'file')[0]!;
}

/**
 * Adds new works and new prices together, for tests that ask whether anything would be saved and
 * not which kind.
 */
const pendingCount = (rows: readonly ReviewRow[]) => {
  const {added, replaced} = countChanges(rows);
  return added + replaced;
};

/**
 * The name is the known one but the unit is "м" and not "шт", which is enough to make the match a
 * question.
 */
const similar = (incoming: Partial<IncomingRow> = {}) =>
  review({name: 'Монтаж розетки', unit: 'м', ...incoming});

describe('a typed price', () => {
  // A typed price accepts a row unless something else is missing, the user has refused it, or it
  // is still unsaid which work it is.
  test.each([
    ['the first price of a new work', review({price: null}), 500, true],
    ['one that reads badly', review({price: null, confidence: 0.5}), 500, true],
    ['one without a unit', review({price: null, unit: 'пара'}), 500, false],
    ['a row the user has refused', toggleAccept(review({})), 500, false],
    ['an accepted row', review({}), 500, true],
    ['none', review({}), 0, false],
    ['a similar row', similar({price: null}), 500, false],
  ])('%s', (_, row, price, accept) => {
    expect(setRowPrice(row, price)).toMatchObject({price, accept});
  });

  it('is accepted in place of an accepted one, though it is typed anew from its first digit', () => {
    const row = review({name: SOCKET.name, unit: 'шт', price: 1100});
    // The field passes through 0 on the way, which sets `no_price` and makes the row unacceptable
    // for a moment. isWanted stays true meanwhile, so 1200 is accepted again, and each step drops
    // the price flags before judging anew.
    const typed = [0, 1, 12, 120, 1200].reduce(setRowPrice, row);
    expect(typed).toMatchObject({price: 1200, accept: true, flags: []});
    // Here isWanted is false from the start, and typing a price keeps it so.
    expect([0, 1, 1200].reduce(setRowPrice, toggleAccept(row)).accept).toBe(false);
  });

  it('is doubted from more than half the known price on', () => {
    const row = review({name: SOCKET.name, unit: 'шт', price: 1100});
    // Half of 1000 is 500, so 1500 just passes and 1501 is doubted. The measure is the known
    // price, not the 1100 that the row came with.
    expect(setRowPrice(row, 1500).flags).toEqual([]);
    const doubted = setRowPrice(row, 1501);
    expect(doubted.flags).toEqual(['big_change']);
    expect(setRowPrice(doubted, 1200).flags).toEqual([]);
    expect(toggleAccept(setRowPrice(row, 0)).accept).toBe(false);
  });
});

describe('a work like a known one', () => {
  it('is saved only once the user has said which it is', () => {
    const row = similar({price: 1200});
    expect([isSettled(row), pendingCount([row])]).toEqual([false, 0]);

    // The answer "known" takes the unit from the list, and from then on the name is fixed; as a
    // new work the row goes back to its own "м".
    const known = answerSimilar(row, false);
    expect(known).toMatchObject({accept: true, unit: 'шт'});
    expect(setRowName(known, 'Другая').name).toBe(SOCKET.name);
    expect(pendingCount([known])).toBe(1);

    const fresh = answerSimilar(row, true);
    expect(fresh).toMatchObject({accept: true, unit: 'м'});
    expect(setRowName(fresh, 'Другая').name).toBe('Другая');
    expect(answerSimilar(fresh, null)).toMatchObject({accept: false, asNew: false});
  });

  it('waits for a unit, and is new once it has one', () => {
    // "пара" is no unit that the app knows, so the answer is kept but the row can't be accepted
    // until one is chosen.
    const row = answerSimilar(similar({unit: 'пара'}), true);
    expect([row.accept, missingIn(row)]).toEqual([false, ['unit']]);
    expect(setRowUnit(row, 'компл')).toMatchObject({accept: true, asNew: true, unit: 'компл'});
  });

  it('keeps the answer while the price is still missing', () => {
    // The answer is remembered in isWanted, so the price alone completes the row. An unanswered
    // similar row stays unaccepted after the same typing.
    const known = answerSimilar(similar({price: null}), false);
    expect([known.accept, isSettled(known), pendingCount([known])]).toEqual([false, false, 0]);
    expect(setRowPrice(known, 1200)).toMatchObject({accept: true, asNew: false});
  });
});

test.each<[string, Partial<IncomingRow>, (row: ReviewRow) => ReviewRow]>([
  ['its price', {price: null}, row => setRowPrice(row, 500)],
  ['its name', {name: ''}, row => setRowName(row, 'Грунтовка')],
  ['its unit', {unit: 'пара'}, row => setRowUnit(row, 'компл')],
  [
    'which of two prices is meant',
    {variants: [300, 400].map(price => ({price, src: [1], count: 1}))},
    row => setRowPrice(row, 400),
  ],
])('a new work waits until the user has said %s', (_, incoming, say) => {
  const row = review(incoming);
  expect([row.accept, isSettled(row)]).toEqual([false, false]);
  expect([say(row).accept, isSettled(say(row))]).toEqual([true, true]);
});

test('two answers for one work are both kept, and neither price is saved until one is left', () => {
  // Both rows now point to the known work, at 1100 and 1101, so saving either would contradict the
  // other.
  const [first, second] = ['a', 'b'].map((key, n) =>
    answerSimilar({...similar({price: 1100 + n}), key}, false),
  );
  const both = [first!, second!];
  expect([openRows(both).size, pendingCount(both)]).toEqual([2, 0]);
  // An answered row keeps its status `similar`, which is why it can be answered again.
  const left = [first!, answerSimilar(second!, true)];
  expect([openRows(left).size, pendingCount(left)]).toEqual([0, 2]);
});

test.each<[string, Partial<IncomingRow>]>([
  ['a new work', {}],
  ['a known one', {name: SOCKET.name, unit: 'шт', price: 1100}],
  ['one without a price', {price: null}],
  ['one that resembles another', {name: SOCKET.name}],
])('%s that the user leaves out is no question, and is not saved', (_, incoming) => {
  // Leaving a row out sets isWanted to false, and that settles it whatever it still lacks.
  const left = leaveOut(review({...incoming, confidence: 0.5}));
  expect([isSettled(left), pendingCount([left])]).toEqual([true, 0]);
});

test('one answer says which price column is meant, and no typed price is lost by it', () => {
  const columns = ['Эконом', 'Премиум'];
  const variants = columns.map((column, n) => ({
    ...{price: 300 + 100 * n, src: [1], count: 1},
    columns: [column],
  }));
  const rows = ['Штроба', 'Ниша'].map(name => review({key: name, name, variants}));
  expect([priceColumns(rows), columnTaken(rows)]).toEqual([columns, null]);
  const [first, second] = rows.map(row => takeColumn(row, 'Эконом'));
  // 350 is neither 300 nor 400, so it counts as typed: takeColumn leaves it alone, and columnTaken
  // passes over it when it looks for the column in use.
  const typed = [first!, setRowPrice(second!, 350)];
  const changed = typed.map(row => takeColumn(row, 'Премиум'));
  expect(changed.map(({price, accept}) => [price, accept])).toEqual([
    [400, true],
    [350, true],
  ]);
  expect([columnTaken(typed), columnTaken(changed)]).toEqual(columns);
});

test.each<[string, ReviewRow, string, string]>([
  [
    'a work like a known one',
    similar({name: 'Монтаж розетки двойной', unit: ''}),
    '3 ₽',
    'Цена, ₽',
  ],
  ['a new one', review({unit: ''}), '3 ₽', 'Цена, ₽'],
  [
    'the known one',
    answerSimilar(similar({name: 'Монтаж розетки двойной', unit: ''}), false),
    '10 ₽ → 3 ₽ за шт',
    'Цена за шт, ₽',
  ],
])('%s without a unit shows none that nobody said', (_, row, line, label) => {
  // formatRub puts no-break spaces in its result, so they are replaced to compare with plain text.
  expect([priceLine(row).replaceAll('\u00a0', ' '), priceLabel(row)]).toEqual([line, label]);
});

test('another work of a known name takes its heading along, or waits for a name of its own', () => {
  const priced = {name: SOCKET.name, unit: 'шт', price: 1200};
  // The heading goes into the name without its number: "2. Кухня" gives "(Кухня)".
  expect(asOtherWork(review({...priced, section: '2. Кухня'}))).toMatchObject({
    ...{name: 'Монтаж розетки (Кухня)', price: 1200, accept: true},
  });
  // Without a section nothing tells the two works apart, so the name counts as missing until the
  // user types another.
  const nameless = asOtherWork(review(priced));
  expect([missingIn(nameless), isSettled(nameless)]).toEqual([['name'], false]);
  const named = setRowName(nameless, 'Монтаж двойной розетки');
  expect([isSettled(named), countChanges([named])]).toEqual([true, {added: 1, replaced: 0}]);
  // The known work was kept as the candidate, so the answer can still be turned round: one
  // replaced price and no new work.
  expect(countChanges([answerSimilar(named, false)])).toEqual({added: 0, replaced: 1});
});

// A name that is one of several joined by a slash stands by itself. One that is merely contained
// in the known name, as "Точка" is, takes the heading along.
test.each([
  ['Точка канализации', 'Точка водоснабжения / канализации', 'Точка канализации'],
  ['Подключение духовки', 'Подключение плиты / духовки / варочной панели', 'Подключение духовки'],
  ['Точка', 'Точка водоснабжения / канализации', 'Точка (Разводка)'],
  ['Точка воды', 'Точка воды в штробе', 'Точка воды (Разводка)'],
])('a new «%s» beside «%s» is called «%s»', (name, known, called) => {
  const row = {key: 't1', id: null, name, unit: 'шт', price: 1000, section: 'Разводка'};
  const [asked] = buildReview([row], [{...SOCKET, name: known}], 'file');
  expect(answerSimilar(asked!, true)).toMatchObject({name: called, accept: true});
});
