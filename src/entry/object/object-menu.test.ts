/*
 * Checks which actions an object's menu offers in each state, and the wording and answers of the
 * dialogs that follow. The functions get plain lists of stock, prices and objects, so nothing has
 * to be stored first. Flags such as `movesLeftovers` are compared along with the texts where they
 * decide what an answer does.
 */
import {describe, expect, it, test} from 'vitest';
import type {ObjectStatus} from '#/domain';
import {finishDialog, leftoverDialog, namesakeDialog, objectMenu} from './object-menu';

const line = (name: string, own: number, customer = 0) => ({
  material_id: name,
  name,
  unit: 'м',
  own,
  customer,
});

// An archived object that can't be deleted keeps just the way back into work, as it can't be
// archived twice.
test.each<[ObjectStatus, deletable: boolean, rows: string[]]>([
  ['active', true, ['Завершить объект', 'Удалить объект']],
  ['active', false, ['Завершить объект', 'Убрать в архив']],
  ['done', false, ['Вернуть в работу', 'Убрать в архив']],
  ['archived', true, ['Вернуть в работу', 'Удалить объект']],
  ['archived', false, ['Вернуть в работу']],
])('the menu of an object that is %s, deletable %s', (status, deletable, rows) => {
  const titles = objectMenu(status, deletable).map(({title}) => title);
  expect(titles).toEqual(['Изменить данные объекта', ...rows]);
});

describe('finishing an object', () => {
  it('names what is left there of the own material and offers to take it away', () => {
    // The 3 of the customer's cable must not appear in the message: it names own material only.
    const movable = [line('Кабель', 1200.5, 3), line('Труба', 2)];
    const {message, to, answers} = finishDialog('Дом', 'active', movable);
    expect(message).toBe('Дом\n\nНа объекте осталось: Кабель 1\u00a0200,5\u00a0м, Труба 2\u00a0м.');
    expect(to).toBe('done');
    expect(answers.map(({text}) => text)).toEqual([
      'Завершить и переместить остатки',
      'Завершить, материал оставить',
    ]);
  });

  // The cable in the second case is ignored, since stock matters only when an object is being
  // finished.
  test.each([
    ['active', [], 'Завершить объект?', 'done'],
    ['done', [line('Кабель', 5)], 'Вернуть в работу?', 'active'],
    ['archived', [], 'Вернуть в работу?', 'active'],
  ] as const)('only asks when %s', (status, stock, title, to) => {
    const answers = [{text: 'Да', movesLeftovers: false}];
    expect(finishDialog('Дом', status, stock)).toEqual({title, message: 'Дом', to, answers});
  });
});

it('says of an object that is taken up again which of its prices are lower than the default ones', () => {
  // Against a default of 400 ₽ only the 350 ₽ is lower; an equal price and a higher one don't
  // count, hence one work in the message.
  const prices = [400_00, 350_00, 500_00].map(price => ({price, default_price: 400_00}));
  const {message, answers} = finishDialog('Дом', 'done', [], prices);
  expect(message).toContain('выше цена у 1 работы');
  expect(answers.map(({opensPrices = false}) => opensPrices)).toEqual([false, true]);
});

// The active object has a price below the default of 600 ₽ too, yet gets no note on it. The done
// one has an equal price and gets none either, so only the archived one offers to check prices,
// and offers that first.
test.each<[ObjectStatus, price: number, message: RegExp, answers: string[]]>([
  ['active', 500_00, /это он\?$/, ['Да, взять его']],
  ['done', 600_00, /вернётся в работу\.$/, ['Да, взять его']],
  ['archived', 500_00, /выше цена у 1 работы/, ['Взять и проверить цены', 'Да, взять его']],
])('a new object that is one of these, %s, with work at %d', (status, price, message, answers) => {
  const dialog = namesakeDialog({name: 'Гараж', status}, [{price, default_price: 600_00}]);
  expect(dialog.message).toMatch(message);
  expect(dialog.answers.map(({text}) => text)).toEqual(answers);
});

it('offers the warehouse and the five newest objects for what is left', () => {
  // One more than the dialog has room for, so «Дача 6» has to drop out, while the warehouse stays
  // on top and isn't counted among the five.
  const objects = ['1', '2', '3', '4', '5', '6'].map(id => ({id, name: `Дача ${id}`}));
  const own = [line('Кабель', 5), line('Труба', 2)];
  const {message, destinations} = leftoverDialog(own, objects, false);
  const oneByOne = 'По одной позиции - плитка «Переместить».';
  expect(message.split('\n')).toEqual(['Кабель - 5\u00a0м', 'Труба - 2\u00a0м', '', oneByOne]);
  expect(leftoverDialog(own, objects, true).message).toContain(
    `Материал заказчика останется на объекте. ${oneByOne}`,
  );
  expect(destinations.map(({to}) => to)).toEqual([null, '1', '2', '3', '4', '5']);
  expect(leftoverDialog(own, [], false, true).destinations[0]?.text).toBe(
    'На склад этого устройства',
  );
  expect(destinations[1]?.text).toBe('На «Дача 1»');
});
