/*
 * Checks which object a dictated day, and the money told along with it, belongs to when the words
 * point somewhere other than the chosen object. The tables at the start and near the end feed bare
 * phrases to the functions that draw a name, a customer or a site from them. The other tests fill
 * books of their own, so no state passes from one test to the next. There a finished dictation is
 * opened, moved and sometimes booked, or a told sum is looked up against objects, customers and
 * earlier entries. A move is stored in the books, so a test has to open the dictation again to see
 * its effect.
 */
import {expect, test} from 'vitest';
import {sitesCalled} from '#/domain';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {createCashOp} from '#/ledger/money/cash';
import {listObjects, setObjectStatus} from '#/ledger/objects/objects';
import {listOutputs} from '#/ledger/output/outputs';
import {siteOfTelling, siteTold} from '#/ledger/output/told-site';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';
import {openToldDays} from '../../../tests/books/told-days';
import {openWorkBooks} from '../../../tests/books/work-books';
import {postDictation} from './booking';
import {openDictation} from './dictation';
import type {ToldMoney, VoiceConfirmDraft} from './draft';
import {changedLine} from '#/ui/kit/line-key';
import {staleWriteoffs, withWorks} from './followed-writeoffs';
import {toldMoney} from './told-money';
import {
  customerTold,
  moveDictation,
  nameTold,
  newObjectTold,
  placeOfMoney,
  siteOfMoney,
} from './other-object';

/** A chase, a socket and a lamp, told on the house; the garage has no price for the lamp. */
function dictated(spent: readonly number[] = [], buys: readonly object[] = []) {
  // Both arguments are optional extras: each number in `spent` becomes one line of glue in kilos,
  // and `buys` goes into the result as it is. Without them the day tells of three works and
  // nothing else.
  const books = openWorkBooks();
  const {db, deps, object, workType, priced, material} = books;
  const [house, garage] = [object(), object('Гараж')];
  const [chase, socket, lamp] = ['Штроба', 'Розетка', 'Люстра'].map(workType);
  // The matches are those of the house's own price list, so a move to the garage has to find each
  // work anew there. Prices here are in hundredths, 450_00 being what a draft line shows as '450'.
  // The lines carry a price of 0, so what the tests read comes from a price list or from typing.
  const said = [
    {work_match: priced(house, 450_00, chase), qty: 2},
    {work_match: priced(house, 350_00, socket), qty: 1},
    {work_match: priced(house, 900_00, lamp), qty: 1},
  ].map(line => ({...line, work_name: 'работа', unit: 'м', price: 0, amount: 0, confidence: 1}));
  priced(garage, 500_00, chase);
  priced(garage, 300_00, socket);
  const context = {kind: 'voice_output', object_id: house, ctx: {}} as const;
  // The job is queued, taken and settled in that order, with the house as the object in its
  // context. What was recognised is stored as JSON, and `openDictation` gets it by the id of this
  // job.
  const id = enqueueJob(db, {payload_uri: null, context}, deps);
  takeJob(db, id, 0);
  const glue = {
    material_match: material({name: 'Клей', unit: 'кг'}),
    material_name: 'клея',
    reason: '',
  };
  const writeoffs = spent.map(qty => ({...glue, qty, unit: 'кг'}));
  const result = {transcript: '', items: said, writeoffs, buys, warnings: []};
  settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});

  // Reads from the books on every call. A `start` that was kept from before a move still has the
  // matches and prices of the old object, hence the repeated calls in the tests.
  const open = () => openDictation(db, id)!;
  // Names are looked up in the price list of the object where the day stands now. A line that
  // still had a match of the former object would come out with no name, so comparing the names
  // also proves that the matches were moved.
  const works = () => {
    const listed = listObjectPrice(db, open().object.id);
    const nameOf = (line: string | null) => listed.find(l => l.object_work_id === line)?.name;
    return open().start.items.map(({work_match, price}) => [nameOf(work_match), price]);
  };
  return {...books, house, garage, id, open, works};
}

// Only a place with a house number gives a name: a floor, a numbered flat or a street alone gives
// an empty one. The person is cut off on either side of the address, while a number that opens a
// street's name stays. The words keep the case in which they were said.
test.each([
  ['Кирова 5', 'Кирова 5'],
  ['на Тургенева 15', 'Тургенева 15'],
  ['на Мира 8, кв. 12, у Сергея (Сергея)', 'Мира 8, кв. 12'],
  ['у Дениса на Петербургском шоссе 95', 'Петербургском шоссе 95'],
  ['у Наили на 10 лет Октября 8', '10 лет Октября 8'],
  ['на 2 этаже', ''],
  ['на Лесной', ''],
  ['в 12-й квартире', ''],
  ['у Оли (Ольги)', ''],
  ['на Кирова 5 у тёти Вали', 'Кирова 5'],
])('a new object that was told as «%s» is called «%s»', (said, name) => {
  expect(nameTold(said)).toBe(name);
});

// The name comes back in the nominative, with the patronymic if there is one. The full form in
// brackets wins over the short one before it, and a word of kinship is dropped. A street, or a
// word that only says that somebody is a customer, yields an empty string.
test.each([
  ['у Наили на 10 лет Октября 8', 'Наиля'],
  ['Мира 8, у Галины Петровны', 'Галина Петровна'],
  ['на Кирова 5 у Оли (Ольги)', 'Ольга'],
  ['у Андрея', 'Андрей'],
  ['у Николая на Зелёной 2', 'Николай'],
  ['у тёти Вали на Кирова', 'Валя'],
  ['у Павла на даче', 'Павел'],
  ['у Палыча', 'Палыч'],
  ['на Лесной', ''],
  ['у заказчика на даче', ''],
])('who told of «%s» works for «%s»', (said, name) => {
  expect(customerTold(said)).toBe(name);
});

// The last row names an address that neither object has. The answer is then undefined and not the
// chosen house, so the caller can tell an unknown place from a known one.
test.each([
  ['в гараже', 'Гараж'],
  ['дома', 'Дом'],
  ['на Гоголя 18', undefined],
])('a day told as «%s» speaks of %s, though the house is chosen', (site, name) => {
  const {db, house, garage, socket, dictate} = openToldDays();
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 5]], [], {site})();
  const names = new Map([[house, 'Дом'], [garage, 'Гараж']]); // prettier-ignore
  expect(day.object.id).toBe(house);
  // The same day is asked about twice. With `isPlaced` set, the object on which the day stands
  // holds against whatever site was told.
  const meant = (draft = day.start) => names.get(siteOfTelling(db, day, draft)?.id ?? '');
  expect([meant(), meant({...day.start, isPlaced: true})]).toEqual([name, 'Дом']);
});

test('a dictated day goes to another object at its prices, and back again as it was', () => {
  const {db, deps, house, garage, open, works} = dictated();
  // Lines are found by key, and keys count from 0, so 1 is the socket. Its typed 400 has to
  // outlive each move, though the garage asks 300 and the house 350, while the untyped prices
  // follow the object.
  const typed = {...open().start, items: changedLine(open().start.items, 1, {price: '400'})};
  moveDictation(db, open(), typed, garage, deps);
  expect(works()).toEqual([
    ['Штроба', '500'],
    ['Розетка', '400'],
    // By the default price list, as that of the garage lacks it.
    ['Люстра', '1'],
  ]);
  // The draft is opened anew here: the move back starts from what the first move stored, with the
  // garage's matches, and not from `typed`.
  moveDictation(db, open(), open().start, house, deps);
  expect(works()).toEqual([
    ['Штроба', '450'],
    ['Розетка', '400'],
    ['Люстра', '900'],
  ]);

  moveDictation(db, open(), open().start, garage, deps);
  const {start} = open();
  // The lamp is switched off before booking, which leaves 2 × 500 for the chase and 1 × 400 for
  // the socket: 1400, stored as 1400_00.
  const draft = {...start, items: changedLine(start.items, 2, {include: false})};
  postDictation(db, open(), draft, '2026-03-10', deps);
  expect(listOutputs(db)).toMatchObject([{object_id: garage, total: 1400_00}]);
});

test('a work that only the right object has comes at its price, also where one was told', () => {
  const {db, deps, house, garage, open, works} = dictated();
  const [line] = open().start.items;
  // A line without a match, as for a work that the price list did not have: only the said name is
  // left to find it by. The spoken 950 differs from the house's 900 on purpose, to show that the
  // list's price is the one taken.
  const told = {...line!, work_match: null, said: 'Люстра', price: '0', spoken: 950_00};
  moveDictation(db, open(), {...open().start, items: [told]}, garage, deps);
  // `told` is handed over again instead of the reopened draft, so this move, too, starts from a
  // line without a match, now under another key.
  moveDictation(db, open(), {...open().start, items: [{...told, key: 3}]}, house, deps);
  expect(works()).toEqual([['Люстра', '900']]);
});

test('a wish that is put right is that of the object to which the day has gone', () => {
  const told = {name: 'гофра', material_match: null, qty: 5, unit: 'м', is_correction: true};
  const {db, deps, house, garage, open} = dictated([], [told]);
  // Both objects have the same open wish for 3 m. If the correction to 5 went by the object on
  // which the day was dictated, the house's wish would change instead of the garage's.
  for (const object_id of [house, garage]) {
    addBuyItem(db, {name: 'Гофра', qty: 3, unit: 'м', object_id, who: 'self'}, deps);
  }
  moveDictation(db, open(), open().start, garage, deps);
  const {start} = open();
  const draft = {...start, items: changedLine(start.items, 2, {include: false})};
  postDictation(db, open(), draft, '2026-03-10', deps);
  expect(listOpenBuy(db).map(({object_id, qty}) => [object_id, qty])).toEqual([
    [house, 3],
    [garage, 5],
  ]);
});

test('material is asked about only once no work of its volume is left', () => {
  // One kilo of glue beside volumes of 2, 1 and 1. Without the lamp the socket still has a volume
  // of 1; without both only the chase with its 2 is left, and then the glue is asked about.
  const {db, open} = dictated([1]);
  const {start} = open();
  // Each call switches lines off in the untouched `start`, so the two cases don't add up.
  // `withWorks` has to run first, as `staleWriteoffs` looks only at lines on which it has noted
  // the earlier volumes in `qtyFor`.
  const without = (...keys: number[]) => {
    const off = (line: VoiceConfirmDraft['items'][number]) =>
      keys.includes(line.key) ? {...line, include: false} : line;
    const left = withWorks(db, start, start.items.map(off));
    return staleWriteoffs(db, listMaterials(db), left).length;
  };
  expect([without(2), without(1, 2)]).toEqual([0, 1]);
});

test('money that is told in passing is of a finished object only while its customer owes some', () => {
  const {db, deps, object, priced, work} = openWorkBooks();
  const sauna = object('Баня', {customer_name: 'Ольга'});
  const [home, flat, fence] = [object('Дом', {customer_name: 'Анна'}), object(), object('Забор')];
  // Work for 5000 is booked on the fence and nothing is paid, so its customer owes money. The
  // sauna is finished as well but has no work, which is why a payment «за баню» stays on the
  // chosen home.
  work(fence, priced(fence, 5000_00));
  for (const id of [fence, sauna]) setObjectStatus(db, id, 'done', deps);
  const payer = (words: string, id = home) => siteOfMoney(db, 'paid', {words}, {id})?.id;
  expect(['отдали за забор', 'отдали за баню'].map(said => payer(said))).toEqual([fence, home]);
  // She has no other one that she could pay for, but for that of an unknown customer.
  const said = 'Ольга перевела две тысячи';
  // The payer's name leads to the finished sauna from the home, which has a customer of another
  // name. From the flat it doesn't: that one's customer is unknown, so the payer may well be its
  // own.
  expect([payer(said), payer(said, flat)]).toEqual([sauna, flat]);
  const spent = (words: string) =>
    siteOfMoney(db, 'paid', {words, is_expense: true}, {id: home})?.id;
  // Both sums are expenses that name the sauna's customer. Money given back goes to her object,
  // while money paid to her for a delivery stays on the home.
  expect(['Ольге лишнее вернул', 'Ольге за доставку отдал'].map(spent)).toEqual([sauna, home]);
  // Once she has an object that isn't finished, the same words lead there and no longer to the
  // sauna.
  const dacha = object('Дача', {customer_name: 'Ольга'});
  expect(payer(said)).toBe(dacha);
});

test('who is a customer of nobody known has paid for none that has another one', () => {
  const {db, object} = openWorkBooks();
  const [shop, flat] = [object('Магазин', {customer_name: 'Рустам'}), object('Квартира на Мира')];
  const house = object('Дом', {customer_name: 'Ольга'});
  const garage = object('Гараж', {customer_name: 'Саша'});
  const barn = object('Сарай', {customer_name: 'Сергей Николаевич'});
  const [yard, attic] = ['Юрий', 'Света'].map(name => object(`У ${name}`, {customer_name: name}));
  // Each row holds the words, the recognised payer, the chosen object and the expected one, where
  // undefined means that none may be picked. A namesake with another patronymic is a stranger, and
  // a stranger's payment fits only the flat, which has no known customer. Words such as «заказчик»
  // mean whoever the chosen object belongs to. In the last two rows the same words name two
  // payers, so the payer field alone decides.
  const cases = [
    ['Сергей Иванович отдал 3500', 'Сергей Иванович', barn, undefined],
    ['Сергей Николаевич отдал', 'Сергей (Сергей Николаевич)', shop, barn],
    ['Марина аванс дала', 'Марина', shop, undefined],
    ['Марина аванс дала', 'Марина', flat, flat],
    ['Марина аванс дала за магазин', 'Марина', flat, undefined],
    ['Рустам аванс дал', 'Рустам', flat, shop],
    ['Юрий аванс дал', null, flat, yard],
    ['Света аванс дала', null, flat, attic],
    ['аванс дали', null, shop, shop],
    ['заказчик аванс дал', 'Заказчик', shop, shop],
    ['хозяйка аванс дала', 'хозяйка', shop, shop],
    ['Оля аванс дала', 'Ольга', house, house],
    ['Оля аванс дала', 'Ольга', shop, house],
    ['Саша аванс дал', 'Александр', garage, garage],
    ['десять перевёл не Рустам, а Шура', 'Саша', shop, garage],
    ['она сорок перевела', 'Ольга', shop, house],
    ['Ольга и Рустам перевели по пятнадцать', 'Ольга', shop, house],
    ['Ольга и Рустам перевели по пятнадцать', 'Рустам', house, shop],
  ] as const;
  const places = cases.map(([words, payer, id]) => siteOfMoney(db, 'paid', {words, payer}, {id}));
  expect(places.map(place => place?.id)).toEqual(cases.map(([, , , site]) => site));
});

test('who pays for a neighbour, too, has paid on her object what he says is for it', () => {
  const {db, object} = openWorkBooks();
  const [his, hers] = ['Елена', 'Людмила Петровна'].map(name => object(`У ${name}`, {customer_name: name})); // prettier-ignore
  const told = {words: 'Лена отдала и за соседку', payer: 'Лена (Елена)'};
  const site = 'за Людмилу Петровну';
  // Told without a site, the sum stays with the payer's own object, as «соседку» names nobody.
  // With the site it moves to the neighbour, though payer and words are the same.
  const places = [told, {...told, site}].map(sum => siteOfMoney(db, 'paid', sum, {id: his!})?.id);
  expect(places).toEqual([his, hers]);
});

test('who is called like the customer whose work stands here has paid for none of hers', () => {
  const {db, object, house, socket, dictate, book} = openToldDays();
  object('Лесная 9', {customer_name: 'Нина'});
  const site = 'у соседки Нины';
  const told = dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {site})();
  // `isPlaced` books the day on the house in spite of the site that was told. From then on these
  // same words stand for the house, and a customer of that name at another address doesn't draw
  // the payment away.
  book(told, {...told.start, isPlaced: true});
  const paid = {words: 'тысячу дала', site};
  expect(siteOfMoney(db, 'paid', paid, {id: house})?.id).toBe(house);
});

// The names only look alike: a street and a first name, or two first names with the same
// beginning. Having booked a day under the one must not make the house answer to the other.
test.each([
  ['на Ленина', 'Елена', 'у Лены (Елены)', true],
  ['у Андрея', null, 'у Ани (Анны)', false],
])('work told «%s» makes its object none of %s, told «%s»', (site, customer, said, isKnown) => {
  const {db, object, house, socket, dictate, book} = openToldDays();
  const hers = customer && object('Мира 4', {customer_name: customer});
  const told = dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {site})();
  book(told, {...told.start, isPlaced: true});
  expect(siteTold(db, said, {id: house})?.id).toBe(isKnown ? hers : undefined);
  // The very words that the day was booked with do lead to the house, so the case before fails to
  // match because of the name and not because nothing was remembered.
  expect(siteTold(db, site, {id: house})?.id).toBe(house);
});

test.each([
  ['за квартиру', 0],
  ['за дачу', 1],
])('who has a flat and a dacha pays «%s» for that', (site, at) => {
  // The chosen object is a flat as well, but another customer's. «За квартиру» therefore has to be
  // sought among the payer's own two, where «кв.» in the address marks the flat.
  const {db, object} = openWorkBooks();
  const hers = ['Лесная 14, кв. 8', 'Дача'].map(name => object(name, {customer_name: 'Светлана'}));
  const other = object('Чехова 5, кв. 31', {customer_name: 'Марина'});
  const told = {words: `Светлана ${site} отдала`, payer: 'Светлана'};
  expect(siteOfMoney(db, 'paid', told, {id: other})?.id).toBe(hers[at]);
});

test('the wife of a customer is known by what she has paid before', () => {
  const {db, deps, object} = openWorkBooks();
  const [house, garage] = ['Дом', 'Гараж'].map(name => object(name, {customer_name: 'Рустам'}));
  const payment = {kind: 'in', category: 'customer_payment', amount: 10_000_00} as const;
  const note = 'Марина аванс дала';
  // The earlier payment ties the payer's name, found in its note, to the house alone. The garage
  // has the same customer but no such payment, so there she remains a stranger and no object is
  // picked.
  createCashOp(db, {...payment, op_date: '2026-03-10', object_id: house, note}, deps);
  const told = {words: 'Марина остаток отдала', payer: 'Марина'};
  const places = [house, garage].map(id => siteOfMoney(db, 'paid', told, {id: id!})?.id);
  expect(places).toEqual([house, undefined]);
});

// The street and the customer's name are ordinary words, too. A capital at the start of the
// sentence proves nothing, nor does «новую» before a noun; «на новую» with no noun after it means
// the street, and the name counts only in a form that the common noun doesn't have.
test.each([
  ['канистру новую взяла за восемьсот', false],
  ['Новую краску взяла', false],
  ['взяла за новую комнату', false],
  ['взяла лампу для света', false],
  ['взяла краску на новую', true],
  ['взяла краску Свете', true],
])('«%s» is for the customer of Новая улица: %s', (words, isHers) => {
  const {db, object} = openWorkBooks();
  const home = object('Лесная 14');
  const other = object('Новая 12', {customer_name: 'Света'});
  expect(siteOfMoney(db, 'bought', {words}, {id: home})?.id).toBe(isHers ? other : home);
});

// For a purchase, «в магазине» is where it was bought, and only «для» or «на» makes the shop its
// object. For money received the same «в магазине» does mean the customer's shop, hence the kind
// in the last row.
test.each<[string, boolean, ToldMoney?]>([
  ['В магазине щит взял', false],
  ['взял щит в строительном магазине', false],
  ['бухту вернул в магазин', false],
  ['взял щит для магазина', true],
  ['взял щит на Магазин', true],
  ['в магазине дали двадцать тысяч', true, 'paid'],
])('«%s» is for the customer’s shop: %s', (words, isShops, told = 'bought') => {
  const {db, object} = openWorkBooks();
  const [home, shop] = [object('Дом в Сосновке'), object('Магазин на Мира')];
  expect(siteOfMoney(db, told, {words}, {id: home})?.id).toBe(isShops ? shop : home);
});

test('what was spent stays on the object, whoever is called like him that got it', () => {
  const {db, deps, object} = openWorkBooks();
  const home = object('Дом', {customer_name: 'Анна'});
  setObjectStatus(db, object('Баня', {customer_name: 'Сергей'}), 'done', deps);
  // Two objects share one customer, though only the first is kept in a variable. His name alone
  // can't decide between them, so the last sum below gets undefined; naming the dacha settles it.
  const [dacha] = ['Дача', 'Гараж'].map(name => object(name, {customer_name: 'Краснов'}));
  const spent = {words: 'Сергею за доставку', is_expense: true};
  const places = [
    siteOfMoney(db, 'paid', spent, {id: home}),
    siteOfMoney(db, 'bought', {words: 'взял краску'}, {id: home}),
    siteOfMoney(db, 'bought', {words: 'взял краску', site: 'на даче'}, {id: home}),
    siteOfMoney(db, 'bought', {words: 'взял в Леруа краску на дачу'}, {id: home}),
    siteOfMoney(db, 'paid', {words: 'На Сбер перевели за дачу'}, {id: home}),
    siteOfMoney(db, 'paid', {words: 'Краснов перевёл'}, {id: home}),
  ];
  expect(places.map(place => place?.id)).toEqual([home, home, dacha, dacha, dacha, undefined]);
});

test.each<[string, object, object, string | null]>([
  ['an expense for a finished one', {}, {is_expense: true, site: 'на Заречной 4'}, 'Заречная 4'],
  ['a purchase for a finished one', {}, {site: 'на Заречной 4'}, 'Заречная 4'],
  ['an expense for one that is unknown', {}, {is_expense: true, site: 'у Галины'}, null],
  ['a payment for one that is unknown', {}, {site: 'у Галины'}, null],
  ['an expense, told with his work', {site: 'у Галины'}, {is_expense: true}, null],
  ['a payment, told with his work', {site: 'у Галины'}, {}, null],
  ['a purchase, told with his work', {site: 'у Галины'}, {}, null],
  ['an expense that names none', {}, {is_expense: true}, 'Ленина 12'],
])('where all are finished, %s is not the chosen one’s', (what, telling, sum, name) => {
  const {db, object} = openWorkBooks();
  const [chosen] = ['Ленина 12', 'Заречная 4'].map(name => object(name, {status: 'done'}));
  // `telling` is spread into the result, where a site is that of the whole day; a site in `sum`
  // belongs to that sum alone. A sum without one falls back on the day's site, and on the chosen
  // object only if neither names any.
  const dictation = {
    object: {id: chosen!, name: ''},
    result: {transcript: '', items: [], writeoffs: [], buys: [], warnings: [], ...telling},
  };
  // The kind is read from the row's title, so a new row for a purchase has to begin with «a
  // purchase», or it is checked as a payment.
  const told = what.startsWith('a purchase') ? 'bought' : 'paid';
  const {objectId, site} = placeOfMoney(db, dictation, {}, told, {words: 'триста', ...sum});
  const known = listObjects(db, ['done']).find(({id}) => id === objectId)?.name;
  // Either an object is found and no site is returned, or the object is undefined and the told
  // site comes back as it was said.
  expect([known, site]).toEqual(name ? [name, undefined] : [undefined, 'у Галины']);
});

test.each(['paid', 'bought'] as const)('what was %s stands where he has put the day', told => {
  const {db, deps, object, socket, dictate} = openToldDays();
  const there = object('Мира 3', {customer_name: 'Пётр'});
  const site = 'у Леонида на Мира 3';
  const sum = {words: 'восемьсот', sum: 800_00, site};
  const day = dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {site, [told]: [sum]})();
  // Opens the dictation again each time, so that both the object and the draft are those after the
  // move. The sum names the street of one object but a person who isn't its customer, so until the
  // day is moved there no object is given.
  const place = () => {
    const now = openDictation(db, day.job.id)!;
    const at = {day: '2026-03-09', objectId: now.object.id};
    const [entry] = toldMoney(db, now.result, told, at, now.start);
    return placeOfMoney(db, now, now.start, told, entry!).objectId;
  };
  expect(place()).toBeUndefined();
  moveDictation(db, day, day.start, there, deps);
  expect(place()).toBe(there);
});

// An address with a house number is the name by itself; a street without one gets the customer's
// name before it, if that is known. A payer who is told only by a role, such as «сын» or
// «хозяйка», gives no name, and the site's person is taken if there is one. Two places at once, or
// a mere floor or flat, leave the name empty.
test.each([
  ['у Галины на Чехова 10', 'Галя (Галина)', 'Чехова 10', 'Галина'],
  ['на Восточной 5', 'Артём', 'Восточная 5', 'Артём'],
  [null, 'Лена (Елена)', 'Елена', 'Елена'],
  ['у Галины', 'сын', 'Галина', 'Галина'],
  ['на Парковой у Олега', null, 'Олег на Парковой', 'Олег'],
  ['у Оли (Ольги) на Лесной', null, 'Ольга на Лесной', 'Ольга'],
  ['На Парковой', 'Артём', 'Артём на Парковой', 'Артём'],
  ['на Парковой', null, 'На Парковой', ''],
  ['в офисе на Мира', null, 'В офисе на Мира', ''],
  ['у соседа сверху', null, 'У соседа сверху', ''],
  ['на 2 этаже', null, '', ''],
  ['в 12-й квартире', null, '', ''],
  ['у заказчика', null, '', ''],
  ['на Парковой, на Садовой', null, '', ''],
  ['на Восточной 5', 'хозяйка', 'Восточная 5', ''],
  [null, null, '', ''],
])(
  'a new object, told as «%s» and paid for by %s, is «%s» of «%s»',
  (site, payer, name, customer) => {
    expect(newObjectTold(site, payer)).toEqual({name, customer});
  },
);

test('a new object is known by the street that it was first told with', () => {
  const {db, object} = openWorkBooks();
  object('Ленина 14', {customer_name: 'Мария'});
  const {name, customer} = newObjectTold('на Парковой у Олега');
  const made = object(name, {customer_name: customer});
  // The name made from street and person has to answer to either part, to both, and to the street
  // with a house number that was added later. The check below adds the limit: the same person on
  // another street is not this object.
  const called = ['на Парковой', 'у Олега', 'на Парковой у Олега', 'на Парковой 7'].map(said =>
    sitesCalled(said, listObjects(db)).map(({id}) => id),
  );
  expect(called).toEqual([[made], [made], [made], [made]]);
  expect(sitesCalled('на Садовой у Олега', listObjects(db))).toEqual([]);
});

test.each([
  ['на Гагарина', ['на Гагарина', 'на Гагарина 7'], ['на Садовой']],
  ['в офисе на Мира', ['в офисе', 'на Мира'], ['в офисе на Садовой']],
  ['на даче', ['на даче'], ['у Олега']],
])('a new object that was told by its place, «%s», is known by it', (site, known, others) => {
  const {db, object} = openWorkBooks();
  object('Ленина 14', {customer_name: 'Мария'});
  const made = object(newObjectTold(site).name);
  // Gives every match, and the lists are compared whole, so a phrase that also found the other
  // object in the books would fail. The phrases in `others` must find neither, even where they
  // share a word with the name, as «в офисе на Садовой» does.
  const called = (said: string) => sitesCalled(said, listObjects(db)).map(({id}) => id);
  expect(known.map(called)).toEqual(known.map(() => [made]));
  expect(others.flatMap(called)).toEqual([]);
});
