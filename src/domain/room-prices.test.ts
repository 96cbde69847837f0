/*
 * Pins down, in tables of Russian price names, how a name alone or with its room and unit decides
 * what a price stands for. Cases that depend on the recorded room first go through `factLines`,
 * because those predicates also read the billed quantity and price; the others pass the name, room
 * list or unit straight in.
 */
import {expect, test} from 'vitest';
import {factLines} from './report-lines';
import {isForOneCustomer, isPriceOfWork, isRoomPrice, roomNamed, roomOfPrice} from './room-prices';

// A second matching room makes the answer undefined: «Комната» fits both the big and the small
// one.
test.each([
  ['Спальня под ключ', 'Спальня'],
  ['За ремонт маленькой комнаты', 'Маленькая комната'],
  ['Комната под ключ', undefined],
  ['Детская и спальня', undefined],
  ['Балкон, половина сейчас', 'Балкон'],
  ['Балкон кухни', 'Балкон на кухне'],
  ['Кабинет 2 целиком', 'Кабинет 2'],
  ['Балкон под ключ, вторая половина', 'Балкон'],
  ['Доставка', undefined],
  ['Вынос мусора из спальни', undefined],
  ['Дверь в детскую', undefined],
  ['Детская, откосы', undefined],
  ['Доплата за балкон', undefined],
])('«%s» plainly means the room %s', (name, room) => {
  const rooms = [
    'Большая комната',
    'Маленькая комната',
    'Спальня',
    'Детская',
    'Балкон',
    'Балкон на кухне',
  ];
  // A room's digits must occur in the name, so «Кабинет 2 целиком» drops «Кабинет 1». «Балкон»
  // fits two rooms, and the one named in full wins.
  expect(roomNamed(name, [...rooms, 'Кабинет 1', 'Кабинет 2'])).toBe(room);
});

test.each([
  ['Санузел под ключ', 'Ванная', true],
  ['Туалет под ключ', 'Гостевой с/у', true],
  ['Туалет под ключ', 'Гостевой с.у.', true],
  ['Комната под ключ', 'Спальня 2', true],
  ['Комната под ключ', 'Зал', true],
  ['Гостиная под ключ', 'Зал', true],
  ['Спальня под ключ', 'Зал', false],
  ['Санузел под ключ', '2 этаж', false],
  ['Кухня под ключ', 'Квартира 12', false],
  ['Дверь под ключ', 'Спальня', false],
])('«%s» in «%s» is the price for all work there: %s', (name, zone, isPrice) => {
  // The price must be above zero, since `isBilledPrice` refuses a line that comes to nothing,
  // whatever its name.
  const [line] = factLines([{name, zone, unit: 'шт', qty: 1, price: 90_000_00}]);
  expect(isRoomPrice(line!)).toBe(isPrice);
});

// «Ремонт под ключ» leaves no place once the general words are cut, so it covers everything only
// where no room is recorded.
test.each([
  ['Ремонт квартиры под ключ', null, true],
  ['Капитальный ремонт 2-комнатной квартиры под ключ', null, true],
  ['Квартира 54 м² под ключ, аванс', 'Зал', true],
  ['Ремонт квартиры под ключ, первая половина', null, true],
  ['Ремонт квартиры под ключ, 2-й платёж', null, true],
  ['Ремонт дома по договору, 1 этап', null, true],
  ['Ремонт дома', null, true],
  ['Ремонт под ключ', null, true],
  ['Ремонт под ключ', 'Зал', false],
  ['Квартира под ключ', 'Квартира 12', false],
  ['Ремонт дома, крыша', null, false],
  ['Ремонт квартиры, доплата за срочность', null, false],
  ['Проводка в квартире под ключ', null, false],
  ['Ремонт крыши дома', null, false],
  ['Электроточка под ключ', null, false],
])('«%s» in «%s» is the price for all work on the object: %s', (name, zone, isPrice) => {
  const [line] = factLines([{name, zone, unit: 'шт', qty: 1, price: 90_000_00}]);
  expect(isPriceOfWork(line!)).toBe(isPrice);
});

test.each([
  ['Кухня под ключ, 1 этап', 'Кухня'],
  ['Кабинет 2 под ключ, последний платёж', 'Кабинет 2'],
])('«%s» is the price of «%s»', (name, room) => {
  expect(roomOfPrice(name)).toBe(room);
});

// The unit decides as well: by «шт» a trade needs a part, a flat or a room in its name, while
// «компл» also accepts «Вся электрика».
test.each([
  ['Электрика под ключ, вторая половина', 'компл', true],
  ['Электрика, первая половина', 'шт', true],
  ['Электрика под ключ', 'компл', true],
  ['Вся электрика', 'компл', true],
  ['Ванная под ключ', 'шт', true],
  ['Ремонт ванной', 'компл', true],
  ['Ремонт под ключ', 'шт', true],
  ['Электрика квартиры под ключ', 'шт', true],
  ['Розетка под ключ', 'шт', false],
  ['Квартира под ключ', 'м²', false],
  ['Штукатурка, 1 этап', 'м²', false],
  ['Монтаж частотного преобразователя', 'шт', false],
  ['Сборка щита', 'компл', false],
  ['Ванная под ключ', null, false],
])('«%s» in %s is a price for one customer alone: %s', (name, unit, isForOne) => {
  expect(isForOneCustomer({name, unit})).toBe(isForOne);
});
