import {expect, test} from 'vitest';
import {isService, speaksOfService} from './paid-services';

test.each([
  ['Доставка по городу', true, true],
  ['Услуги по доставке', true, true],
  ['Подъем на этаж', true, true],
  ['Разгрузка', true, true],
  ['Грузчики', true, true],
  ['Контейнер под мусор', true, true],
  ['Вынос мусора', true, true],
  ['Аренда штробореза', true, true],
  ['оплатил грузчиков', false, true],
  ['Демонтаж и вывоз мусора', false, true],
  ['Мешки для мусора', false, true],
  ['Мусорные мешки', false, true],
  ['Подъёмник', false, true],
  ['Руслану за день', false, false],
])('«%s» is the name of a service: %s, speaks of one: %s', (words, ...expected) => {
  expect([isService(words), speaksOfService(words)]).toEqual(expected);
});
