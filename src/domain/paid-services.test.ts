/*
 * Pins down how wording alone decides what counts as a paid service. One table sets a receipt's
 * line, which as a rule must begin with the service, against a comment, which may mention it
 * anywhere. The other checks what the customer reads in place of such a comment.
 */
import {expect, test} from 'vitest';
import {asCustomerReads, isService, speaksOfService} from './paid-services';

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

// `null` means that the words come back unchanged: two services or a comma leave them whole, and
// so does a service without «за» right before it.
test.each([
  ['за парковку у Леонида заплатил', 'Парковка'],
  ['Ольге за доставку отдал', 'Доставка'],
  ['За мусор отдала', 'Вывоз мусора'],
  ['за вывоз мусора', 'Вывоз мусора'],
  ['за вывоз грунта', 'Вывоз'],
  ['за контейнер под мусор', 'Контейнер'],
  ['за аренду контейнера', 'Аренда'],
  ['за вывоз мусора и за грузчиков отдал', null],
  ['за мусорные мешки', null],
  ['за доставку, обед', null],
  ['За контейнер две отдал, потом: Контейнер был не две, а две с половиной', 'Контейнер'],
  ['Такси, потом: не 600, а 700, потом: нет, 650', 'Такси'],
  ['Доставка дверей', null],
  ['Доставка за город', null],
  ['за уборку', null],
])('the customer reads «%s» as «%s»', (words, read) => {
  expect(asCustomerReads(words)).toBe(read ?? words);
});
