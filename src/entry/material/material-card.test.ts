/*
 * Checks, on books filled anew in each test, what a material's card shows and which other cards it
 * is related to. Materials are created through the helpers, then the card is read back and given
 * to the function under test together with the current list. The relations covered are the same
 * name, the same way of counting, and the same material counted in another unit. Prices are in
 * kopecks, so 8_40 is 8,40 ₽.
 */
import {expect, it} from 'vitest';
import {getMaterialOrThrow, listMaterials} from '#/ledger/stock/materials';
import {createUse} from '#/ledger/stock/reusable';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {openBooks} from '../../../tests/books/books';
import {
  countedOtherwise,
  mergeTargets,
  namesakesOf,
  readMaterialCard,
  recountedPurchase,
  unitDoubts,
} from './material-card';

it('offers to merge into live materials of the same unit and kind, likely doubles first', () => {
  const {db, deps, material} = openBooks();
  const cable = material({name: 'Кабель'});
  // Created with the likeliest double last, so the expected order can't come from the order of
  // creation. The last name differs from the card's in case and a trailing space, which
  // normalizing removes.
  const [other, alike, namesake] = ['Брус', 'Кабель ВВГ', 'кабель '].map(name => material({name}));
  material({name: 'Гофра', unit: 'шт'});
  material({name: 'Трос', is_reusable: true});
  // With the two above, this makes three that must be left out: another unit, another kind, a
  // deleted one.
  deleteMaterial(db, material({name: 'Провод'}), deps);
  const {material: card} = readMaterialCard(db, cable)!;
  expect(mergeTargets(card, listMaterials(db)).map(({id}) => id)).toEqual([namesake, alike, other]);
  expect(namesakesOf(card, listMaterials(db)).map(({id}) => id)).toEqual([namesake]);
});

it('knows the card that counts the same material in kilos', () => {
  const {db, material} = openBooks();
  const sacks = material({name: 'Клей плиточный Ceresit CM11 25 кг', unit: 'шт'});
  for (const name of ['Клей обойный', 'Клей плиточный']) material({name, unit: 'кг'});
  const {material: card} = readMaterialCard(db, sacks)!;
  expect(countedOtherwise(card, listMaterials(db))?.name).toBe('Клей плиточный');
});

it('leads from either card of one material to the purchase that counts it in sacks', () => {
  const {db, material, buy} = openBooks();
  const sacks = material({name: 'Клей плиточный Ceresit CM11 25 кг', unit: 'шт'});
  const kilos = material({name: 'Клей плиточный', unit: 'кг'});
  buy(kilos, 25, 20_00);
  const wayFrom = (id: string) =>
    recountedPurchase(db, getMaterialOrThrow(db, id), listMaterials(db));
  // The purchase in kilos doesn't count: only one of the card in pieces leads anywhere.
  expect([sacks, kilos].map(wayFrom)).toEqual([null, null]);
  buy(sacks, 2, 500_00);
  // The feed is searched from its start, so this later purchase must be found and not the one of
  // two sacks.
  const last = buy(sacks, 4, 500_00, null, {doc_date: '2026-03-11'});
  for (const id of [sacks, kilos]) {
    expect(wayFrom(id)).toMatchObject({id: last, kept: {id: kilos}, other: {id: sacks}});
  }
});

it('says what another unit makes of the records, and nothing where there is none or it is but written otherwise', () => {
  const {db, material, buy} = openBooks();
  const clip = material({name: 'Крепёж', unit: 'шт'});
  // The texts hold no-break spaces, which would not equal the plain ones expected below.
  const doubts = (unit: string) =>
    unitDoubts(readMaterialCard(db, clip)!, unit).map(text => text.replaceAll('\u00a0', ' '));
  expect(doubts('уп')).toEqual([]);
  buy(clip, 100, 8_40);
  expect(doubts('уп')).toEqual([
    'Было 1 шт за 8,40 ₽, станет 1 уп за 8,40 ₽: количество и цена в записях не пересчитаются.',
  ]);
  // Another spelling of the same unit, so there is nothing to warn about even with movements.
  expect(doubts('штук')).toEqual([]);
});

it('follows the books: movements, and the wear of a reusable material', () => {
  const {db, deps, object, material, buy} = openBooks();
  const crown = material({name: 'Коронка', unit: 'шт', is_reusable: true, resource_objects: 1});
  // Read anew at each call, since a card once read doesn't follow the books.
  const card = () => readMaterialCard(db, crown)!;
  expect(card()).toMatchObject({hasMovements: false, feed: [], wear: {used: 0, worn: false}});

  buy(crown, 1, 200_000);
  // One use fills the resource of one object, so the crown is worn, yet it stays in stock: the
  // quantity below is still 1.
  createUse(db, {material_id: crown, object_id: object(), use_date: '2026-03-10'}, deps);
  expect(card()).toMatchObject({
    hasMovements: true,
    material: {stock_qty: 1, avg_price: 200_000},
    wear: {used: 1, capacity: 1, worn: true},
  });
  expect(card().feed.flatMap(day => day.events)).toHaveLength(2);
  expect(readMaterialCard(db, material())?.wear).toBeNull();
  expect(readMaterialCard(db, 'unknown')).toBeNull();
});
