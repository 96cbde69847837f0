/*
 * Drives the guarded adding of works with a scripted user in place of the dialog. Each test fills
 * the price list or the default works first, adds a work by name, unit and price, then compares
 * the questions asked with the lines that result. Prices are in hundredths of a rouble, so 50_000
 * is shown as 500 ₽.
 */
import {describe, expect, it, test} from 'vitest';
import type {WorkUnit} from '#/domain';
import {openBooks} from '../../../tests/books/books';
import type {Ask, DialogAnswer} from './new-work';
import {addDoneWorkGuarded, addObjectWorkGuarded} from './new-work';
import type {NewWork} from './object-price-list';
import {addObjectWork, listObjectPrice, removeObjectWork} from './object-price-list';
import {createWorkType, listWorkTypes} from './work-types';

interface Question {
  title: string;
  message: string;
  answers: DialogAnswer[];
}

/** A user who answers every question with the same button. */
function openPriceList(press?: string) {
  const {db, deps, object} = openBooks();
  const site = object();
  const asked: Question[] = [];
  const ask: Ask = (title, message, answers) => {
    asked.push({title, message, answers});
    // The text must equal that of a button. With no press given, any question finds no answer and
    // throws, which fails the test; this is how "without a question" is checked.
    answers.find(answer => answer.text === press)!.onPress();
  };
  const work = (name: string, price: number, unit: WorkUnit = 'шт'): NewWork => ({
    name,
    unit,
    price,
  });
  return {
    db,
    deps,
    site,
    asked,
    work,
    // Goes past the guard, to set up lines without a question.
    put: (added: NewWork) => addObjectWork(db, site, added, deps),
    add: (added: NewWork, onError?: (error: unknown) => void) =>
      addObjectWorkGuarded(ask, db, site, added, deps, onError),
    prices: () => listObjectPrice(db, site).map(line => [line.name, line.unit, line.price]),
  };
}

test('an unknown work is added without a question', async () => {
  const {db, site, asked, work, add, prices} = openPriceList();
  // With alsoDefault off the work stays on this object, so the list of default works remains
  // empty.
  const line = await add({...work('Штроба', 500), alsoDefault: false});
  expect(listObjectPrice(db, site)).toMatchObject([{object_work_id: line, price: 500}]);
  expect([asked, listWorkTypes(db), prices().length]).toEqual([[], [], 1]);
});

test('a work of the object is not added again, only shown', async () => {
  const {asked, work, put, add, prices} = openPriceList('Понятно');
  put(work('Монтаж розетки', 50_000));
  // A shortened word, a second space and another case still count as the same work. The typed
  // 90_000 is dropped.
  expect(await add(work('монт.  розетки', 90_000))).toBeNull();
  expect(asked).toMatchObject([
    {
      title: 'Такая работа уже есть: «Монтаж розетки»',
      message: '500\u00a0₽ за шт. Цену можно поменять в списке.',
      answers: [{text: 'Понятно'}],
    },
  ]);
  // Without the cancel style the notice can't be dismissed, only acknowledged.
  expect(asked[0]?.answers[0]?.style).toBeUndefined();
  expect(prices()).toEqual([['Монтаж розетки', 'шт', 50_000]]);
});

describe('a work that the object had, or that the default price list has', () => {
  it('is taken at the price typed', async () => {
    const {db, deps, asked, work, put, add, prices} = openPriceList('Взять её');
    const removed = put(work('Штроба', 50_000));
    removeObjectWork(db, removed, deps);
    createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 70_000}, deps);
    // The removed line returns under its old id at the new price. It was no longer on the object,
    // so the user could take it instead of just being told.
    expect(await add(work('штроба', 60_000))).toBe(removed);
    // This one has no line on the object yet; the match comes from the default works, and the
    // typed 800 ₽ wins over their 700 ₽.
    await add(work('розетка', 80_000));
    expect(asked).toMatchObject([
      {title: 'Такая работа уже есть: «Штроба»', message: '500\u00a0₽ за шт. Взять её?'},
      {
        title: 'Такая работа уже есть: «Розетка»',
        message: '700\u00a0₽ за шт. Взять её?',
        answers: [{text: 'Взять её'}, {text: 'Отмена', style: 'cancel'}],
      },
    ]);
    expect(prices()).toEqual([
      ['Розетка', 'шт', 80_000],
      ['Штроба', 'шт', 60_000],
    ]);
  });

  it('is told apart from the typed price where that has a digit too many', async () => {
    const {db, deps, asked, work, add, prices} = openPriceList('Отмена');
    createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 70_000}, deps);
    // Ten times the known 70_000, so the question names both prices. The 80_000 in the test above
    // was near enough to go unmentioned.
    await add(work('розетка', 700_000));
    const message = '700\u00a0₽ за шт, а у вас 7\u00a0000\u00a0₽. Взять её?';
    expect([asked, prices()]).toMatchObject([[{message}], []]);
  });

  // The last number counts the default works afterwards. Taking the match keeps its unit «шт»
  // though «м» was typed; a new work also joins the default list, which makes two.
  it.each([
    ['Да, взять её', [['Монтаж розетки', 'шт', 90_000]], 1],
    ['Нет, добавить новую', [['Монтаж розетки', 'м', 90_000]], 2],
    ['Отмена', [], 1],
  ])('when only alike, is asked about: «%s»', async (press, expected, works) => {
    const {db, deps, asked, work, add, prices} = openPriceList(press);
    createWorkType(db, {name: 'Монтаж розетки', unit: 'шт', default_price: 50_000}, deps);
    await add(work('Монтаж розетки', 90_000, 'м'));
    expect(asked).toMatchObject([
      {
        title: 'Похоже на «Монтаж розетки» - это она?',
        message: '500\u00a0₽ за шт - единица другая.',
        answers: [{}, {}, {text: 'Отмена', style: 'cancel'}],
      },
    ]);
    expect(prices()).toEqual(expected);
    expect(listWorkTypes(db)).toHaveLength(works);
  });
});

test('a work of the object that is recognised in what was done keeps its price', async () => {
  const {db, deps, site, work, put, prices} = openPriceList();
  const pipe = put(work('Труба', 300_00, 'м'));
  // Presses the first button, which takes the match in either form of the question that offers it.
  const recognise: Ask = (_, __, [take]) => take!.onPress();
  const done = work('Труба 25 мм', 500_00, 'м');
  // The 500 ₽ of the work done is not written to the line, which stays at 300 ₽; the plain guarded
  // add would have changed it.
  expect(await addDoneWorkGuarded(recognise, db, site, done, deps)).toBe(pipe);
  expect(prices()).toEqual([['Труба', 'м', 300_00]]);
});

// Names that differ only in a stage or a number are separate works, even with the same unit and
// price.
test.each([
  ['Электрика под ключ, первая половина', 'Электрика под ключ, вторая половина'],
  ['Электрика под ключ, аванс', 'Электрика под ключ, остаток'],
  ['Спальня 1 под ключ', 'Спальня 2 под ключ'],
])('after «%s», «%s» is added without a question', async (first, second) => {
  const {work, put, add, prices} = openPriceList();
  put(work(first, 45_000_00, 'компл'));
  await add(work(second, 45_000_00, 'компл'));
  // Sorted because the price list comes in order of name, not of adding.
  expect(prices().map(([name]) => name)).toEqual([first, second].sort());
});

test('a refused work goes to the error handler', async () => {
  const {work, add, prices} = openPriceList();
  const errors: unknown[] = [];
  // With a handler the error goes there and the result is null, the same as after a cancel.
  expect(await add(work('Штроба', -1), error => errors.push(error))).toBeNull();
  expect(errors).toMatchObject([{message: 'Цена не может быть отрицательной'}]);
  // Without one the error reaches the caller as a rejection.
  await expect(add(work('Штроба', -1))).rejects.toThrow('Цена не может быть отрицательной');
  expect(prices()).toEqual([]);
});
