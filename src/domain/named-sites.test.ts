/*
 * Checks how spoken words such as «на Садовой» or «у Марины» are matched with the user's objects
 * by name, customer and address. sitesCalled and sitesLike give lists, siteMeant gives an object
 * other than the chosen one, and siteOf gives the object that is spoken of, which may be the
 * chosen one. Many rows expect nothing: a wrong object is worse here than none. siteKey is tested
 * apart, as a comparison of two names.
 */
import {expect, test} from 'vitest';
import type {ObjectStatus} from './enumerations';
import {siteKey, siteMeant, siteOf, sitesCalled, sitesLike} from './named-sites';

/**
 * The name serves as the id, so names within one list have to differ.
 */
const site = (
  name: string,
  customer_name: string | null = null,
  status: ObjectStatus = 'active',
) => {
  return {id: name, name, customer_name, address: null, status};
};
const SITES = ['Мира 5', 'Садовая 12', 'Гараж'].map(name => {
  return site(name, name === 'Гараж' ? 'Марина' : null);
});
SITES.push(site('Дача', 'Семён'), site('Баня', 'Павел Крылов'), site('Чердак', 'Катя'));
SITES.push(
  site('Терраса', 'Тамара Ивановна'),
  site('Подвал', 'Александр'),
  site('Сарай', 'Екатерина Львовна'),
  site('Крыша', 'Ольга'),
  site('Посёлок', 'Кравец'),
);

// A room is no object: «в гостиной» adds nothing to «на Садовой».
test.each([
  ['на Мира, на Садовой', true],
  ['на Садовой и у Марины', true],
  ['на Садовой', false],
  ['на Садовой, в гостиной', false],
])('«%s» means more than one object: %s', (said, isSeveral) => {
  expect(sitesCalled(said, SITES).length > 1).toBe(isSeveral);
});

// Null means that the words point to no object but the chosen one. A strange customer rules out an
// object that has another customer, as with «на террасе», but not «Садовая 12», which has none.
// Names that merely begin alike don't match: «у Олега» is not «Ольга».
test.each([
  ['на Садовой', 'Мира 5', 'Садовая 12'],
  ['на Мира', 'Мира 5', null],
  ['на Мира 5', 'Гараж', 'Мира 5'],
  ['на Мира 8', 'Гараж', null],
  ['на 12', 'Гараж', 'Садовая 12'],
  ['у Петрова', 'Мира 5', null],
  ['Марина остаток отдала', 'Мира 5', 'Гараж'],
  ['на Гагарина семь', 'Мира 5', null],
  [null, 'Мира 5', null],
  ['у Павла', 'Мира 5', 'Баня'],
  // The answer has the short name as it was told, and the full one.
  ['у Кати (Екатерины)', 'Мира 5', 'Чердак'],
  ['у Паши (Павла)', 'Мира 5', 'Баня'],
  ['у Кравца', 'Мира 5', 'Посёлок'],
  ['в посёлке', 'Мира 5', 'Посёлок'],
  ['у Виктора Ивановича', 'Мира 5', null],
  ['у Алексея', 'Мира 5', null],
  ['у Олега', 'Мира 5', null],
  ['у Оли (Ольги)', 'Мира 5', 'Крыша'],
  ['на Гагарина у Павла', 'Мира 5', null],
  ['у Павла Сомова на Террасе', 'Мира 5', null],
  ['У Кирилла на террасе', 'Мира 5', null],
  ['у Кирилла на Садовой', 'Мира 5', 'Садовая 12'],
])('«%s» on «%s» means another object: %s', (said, chosen, meant) => {
  // The second column has to name an entry of SITES, or the assertion hides an undefined.
  const site = SITES.find(({name}) => name === chosen)!;
  expect(siteMeant(said, site, SITES)?.name ?? null).toBe(meant);
});

// A detail that is left out does no harm, one that contradicts does: «на Садовой 5» finds flat 17,
// but with «кв. 33» it finds nothing. In the same way a first name alone is enough, while another
// patronymic excludes.
test.each([
  ['у Сергея Ивановича, Чехова 9, квартира 2', []],
  ['у Сергея Ивановича', []],
  ['у Сергея Николаевича', ['Заречная 5, дом']],
  ['у Сергея', ['Заречная 5, дом']],
  ['у Сергея, Чехова 9', []],
  ['у тёти Вали на Заречной', []],
  ['на Садовой 5, кв. 33', []],
  ['на Садовой 5', ['Садовая 5, кв. 17']],
  ['в 17-й квартире', ['Садовая 5, кв. 17']],
  ['в квартире 17', ['Садовая 5, кв. 17']],
  ['в 18 квартире', []],
  ['на Москворецкой 5', ['Москворецкая 5']],
  ['Садовая 5, кв. 17, у Игоря Петровича', ['Садовая 5, кв. 17']],
])('«%s» may mean %j: neighbours and namesakes are other customers', (said, meant) => {
  const sites = [site('Заречная 5, дом', 'Сергей Николаевич'), site('Садовая 5, кв. 17', 'Игорь Петрович'), site('Москворецкая 5')]; // prettier-ignore
  expect(sitesLike(said, sites).map(({name}) => name)).toEqual(meant);
});

/**
 * Two objects of one customer: the customer alone can't tell them apart, only the place can.
 */
const FENCE = site('Забор Иванов', 'Иванов');
const TERRACE = site('Терраса Иванов', 'Иванов');
/**
 * Finished, unlike the cottage below, so that «на даче» can show that the active one is preferred.
 */
const DACHA = site('Дача Сомовых', null, 'done');
const COTTAGE = site('Дача Ивановых');

// The customer's name outweighs the status: «на даче у Сомовых» means the finished one even beside
// the active cottage. An object's own name also outweighs a street that sounds like it, «Дачная
// ул.».
test.each([
  ['у Иванова на заборе', [TERRACE, FENCE], FENCE],
  ['на террасе у Иванова', [TERRACE, FENCE], null],
  ['у Иванова', [TERRACE, FENCE], null],
  ['на даче у Сомовых', [TERRACE, DACHA], DACHA],
  ['на даче у Сомовых', [TERRACE, DACHA, COTTAGE], DACHA],
  ['на даче', [TERRACE, DACHA, COTTAGE], COTTAGE],
  ['на Гагарина', [TERRACE, {...FENCE, address: 'ул. Гагарина, 3'}], FENCE],
  ['на даче', [TERRACE, DACHA, {...FENCE, address: 'Дачная ул., 3'}], DACHA],
  ['на даче', [TERRACE, COTTAGE, {...FENCE, address: 'Дачная ул., 3'}], COTTAGE],
])('«%s», told on the first of %j, means the one that has most of it', (said, sites, meant) => {
  // Compared by name, because some rows put a copy of the fence with an address into the list.
  expect(siteMeant(said, TERRACE, sites)?.name).toBe(meant?.name);
});

// «Олег» names no place, so a strange address doesn't contradict it. «Лесная 3» is a place, and
// «на Чичерина 30» rules it out although the customer fits.
test('an object that is called by its customer may be at any place that is told of him', () => {
  const sites = [site('Олег', 'Олег'), site('Лесная 3', 'Игорь')];
  const like = (said: string) => sitesLike(said, sites).map(({name}) => name);
  const said = ['у Олега на Чичерина 30', 'у Игоря на Чичерина 30', 'на Чичерина 30'];
  expect(said.map(like)).toEqual([['Олег'], [], []]);
});

// «Дача Палыча» ties the nickname to its customer, and through him «Садовая 3» is found as well. A
// place that is told narrows the two down to one.
test('the nickname by which one object of his is called means his others, too', () => {
  const palych = 'Виктор Павлович';
  const sites = [site('Садовая 3', palych), site('Дача Палыча', palych), site('Кафе', 'Вика')];
  const like = (said: string) => sitesLike(said, sites).map(({name}) => name);
  expect(
    ['Палыч (Павлович)', 'на Садовой у Палыча (Павловича)', 'у Палыча на даче'].map(like),
  ).toEqual([['Садовая 3', 'Дача Палыча'], ['Садовая 3'], ['Дача Палыча']]);
});

// Null means that it stays open which object is spoken of: the customer has two, and neither is
// chosen. Where one of them is chosen it stays, and so it does when the name is unknown or nothing
// was said.
test.each([
  ['у Иванова', DACHA, null],
  ['у Иванова', FENCE, FENCE],
  ['на террасе у Иванова', FENCE, TERRACE],
  ['у Петрова', FENCE, FENCE],
  [null, FENCE, FENCE],
])('«%s», told on %j, speaks of %j', (said, chosen, site) => {
  expect(siteOf(said, chosen, [TERRACE, FENCE, DACHA])).toBe(site);
});

// Both flats are finished and have the same customer, so neither can be picked. The chosen object
// stays unless it has a customer of its own and the words name another: then the answer is null.
test('the many flats of years ago are none where he works «на квартире»', () => {
  const flats = ['Квартира Петровых', 'Квартира Сомовых'].map(name => site(name, 'Ольга', 'done'));
  const [here, known] = [site('Мира 5'), site('Лесная 3', 'Анна')];
  const sites = [here, known, ...flats];
  expect(['на квартире', 'у Ольги'].map(said => siteOf(said, here, sites))).toEqual([here, here]);
  expect(['на квартире', 'у Ольги'].map(said => siteOf(said, known, sites))).toEqual([known, null]);
});

// Case, punctuation and words like «ул.» don't count, but the borders between numbers do: «1 25»
// is not «12 5». «Дом» is dropped between street and number, yet kept at the end or at the start,
// where it tells names apart.
test.each([
  ['Мира 8, кв. 12', 'мира 8 кв 12', true],
  ['Мира 8, 12', 'Мира 8-12', true],
  ['Мира 1 25', 'Мира 12 5', false],
  ['ул. Горная, д. 7', 'Горная 7', true],
  ['Горная улица дом 7', 'Горная 7', true],
  ['Горная 7, дом', 'Горная 7', false],
  ['Дом 7', '7', false],
])('«%s» and «%s» are called the same: %s', (one, other, isSame) => {
  // Only equality is checked, so the form of the key is free to change.
  expect(siteKey(one) === siteKey(other)).toBe(isSame);
});
