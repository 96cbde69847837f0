/*
 * Runs `addTypedWork` on test books with a scripted user who presses a chosen button. The cases
 * check three results together: the returned line, the questions asked and the prices that the
 * object has afterwards.
 */
import {expect, it, test} from 'vitest';
import type {WorkUnit} from '#/domain';
import type {Ask} from '#/ledger/prices/new-work';
import {addObjectWork, listObjectPrice} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../../tests/books/books';
import {addTypedWork} from './add-work';

/** An object that has a metre of «Штроба» at 300 ₽, and a user who answers with the same button. */
function openPriceList(press?: string) {
  const {db, deps, object} = openBooks();
  const site = object();
  const line = addObjectWork(db, site, {name: 'Штроба', unit: 'м', price: 300_00}, deps);
  const asked: string[] = [];
  const ask: Ask = (_, message, answers) => {
    // Formatted sums contain no-break spaces. They are made plain here so that the expected
    // messages can be typed normally.
    asked.push(message.replaceAll('\u00a0', ' '));
    const [recognised] = answers;
    // A question that lacks the named button gets its first answer. That lets one `press` serve
    // two questions in a row: the first is confirmed as recognised, and the second gets the named
    // button.
    (answers.find(answer => answer.text === press) ?? recognised)!.onPress();
  };
  const fail = (error: unknown) => {
    // Rethrown so that an unexpected error fails the test instead of passing for a cancelled one.
    throw error;
  };
  return {
    ...{line, asked},
    // The default name differs from «Штроба» in case and outer spaces, so these cases also show
    // that neither prevents a match.
    add: (price: number, unit: WorkUnit = 'м', name = ' штроба ') =>
      addTypedWork(ask, db, site, {name, unit, price}, deps, fail),
    prices: () => listObjectPrice(db, site).map(({price}) => price),
  };
}

test.each([
  ['Обновить расценку объекта', true, 350_00],
  ['Взять по цене прайса', true, 300_00],
  ['Отмена', false, 300_00],
])('a work that the object has at another price: %s', async (press, isTaken, price) => {
  const {line, asked, add, prices} = openPriceList(press);
  expect(await add(350_00)).toBe(isTaken ? line : null);
  expect(asked).toEqual(['В прайсе 300 ₽ за м, вы ввели 350 ₽.']);
  expect(prices()).toEqual([price]);
});

it.each([
  ['Обновить расценку объекта', 350_00],
  ['Взять по цене прайса', 300_00],
])('asks the same of one that he has recognised as that: %s', async (press, price) => {
  const {line, add, prices} = openPriceList(press);
  expect(await add(350_00, 'м', 'Штроба 25 мм')).toBe(line);
  expect(prices()).toEqual([price]);
});

it('asks nothing where the price is the same', async () => {
  const {line, asked, add, prices} = openPriceList();
  expect(await add(300_00)).toBe(line);
  expect([asked, prices()]).toEqual([[], [300_00]]);
});

it('takes no work that is counted in another unit for the same', async () => {
  const {line, add, prices} = openPriceList('Нет, добавить новую');
  expect(await add(350_00, 'шт')).not.toBe(line);
  // The default sort compares as text, which gives the right order here because both amounts have
  // five digits.
  expect(prices().sort()).toEqual([300_00, 350_00]);
});
