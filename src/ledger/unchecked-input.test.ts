/*
 * Hands the ledger's booking functions values that the TypeScript types let through but that make
 * no sense: a day that does not exist, an endless or fractional number, a unit outside the list.
 * Each case first opens fresh books, then passes `expectRefused` the database, the call and the
 * message the user should read. Where a record can be both created and changed, both ways are
 * tried, so a valid record has to be made before the change.
 */
import {describe, it} from 'vitest';
import type {WorkUnit} from '#/domain';
import type {BuyItemInput} from '#/ledger/buying/buy-list';
import {addBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import {upsertNorm} from '#/ledger/prices/norms';
import {createWorkType} from '#/ledger/prices/work-types';
import type {MaterialCard} from '#/ledger/stock/materials';
import {createMaterial, updateMaterial} from '#/ledger/stock/materials';
import {createUse, updateUse} from '#/ledger/stock/reusable';
import {writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {setWorkTypeUnit} from '#/ledger/trash/deletion';
import {expectRefused, TOO_MUCH} from '../../tests/books/books';
import {openWorkBooks} from '../../tests/books/work-books';

const NO_DAY = 'Некорректная дата';
const NO_PRICE = 'Проверьте цену для заказчика';

describe('what no form would give is refused', () => {
  // The three are a day that February lacks, a day written in another order, and a full timestamp
  // where only the date belongs.
  it.each(['2026-02-30', '10.03.2026', '2026-03-10T09:00:00Z'])('as the day %s', day => {
    const {db, deps, object, material} = openWorkBooks();
    const [site, other] = [object(), object('Дача')];
    const writeoff = {material_id: material(), qty: 1, for_date: day};
    expectRefused(db, () => writeoffMaterial(db, writeoff, deps), NO_DAY);
    const use = {material_id: material({is_reusable: true}), object_id: site, use_date: day};
    expectRefused(db, () => createUse(db, use, deps), NO_DAY);
    // The refused calls leave no use to change, so a valid one is made with the same fields and a
    // real day.
    const {id} = createUse(db, {...use, use_date: '2026-03-10'}, deps);
    // The change is tried with the object kept and with the object moved, so the day is checked on
    // either path.
    for (const object_id of [site, other]) {
      expectRefused(db, () => updateUse(db, id, {object_id, use_date: day}, deps), NO_DAY);
    }
  });

  it.each<[Partial<BuyItemInput>, string]>([
    [{due_date: '2026-02-30'}, NO_DAY],
    [{qty: Infinity}, TOO_MUCH],
  ])('on the buy list: %o', (wrong, message) => {
    const {db, deps} = openWorkBooks();
    // This item is valid by itself; whatever is refused below comes from the one field that
    // `wrong` puts over it.
    const item: BuyItemInput = {name: 'Гипс', who: 'self'};
    const id = addBuyItem(db, item, deps);
    expectRefused(db, () => addBuyItem(db, {...item, ...wrong}, deps), message);
    expectRefused(db, () => updateBuyItem(db, id, {...item, ...wrong}, deps), message);
  });

  // The message depends on the field and the kind of number: Infinity is TOO_MUCH as a threshold
  // but NO_PRICE as a price, like the fraction 10.5, while the whole number 1e15 is TOO_MUCH.
  it.each<[Partial<MaterialCard>, string]>([
    [{low_stock_threshold: Infinity}, TOO_MUCH],
    [{low_stock_threshold: NaN}, TOO_MUCH],
    [{bill_price: 1e15}, TOO_MUCH],
    [{bill_price: Infinity}, NO_PRICE],
    [{bill_price: 10.5}, NO_PRICE],
  ])('on the card of a material: %o', (wrong, message) => {
    const {db, deps, material} = openWorkBooks();
    const id = material();
    const card = {name: 'Бур', unit: 'шт', is_consumable: false, ...wrong};
    expectRefused(db, () => createMaterial(db, card, deps), message);
    expectRefused(db, () => updateMaterial(db, id, card, deps), message);
  });

  it('as a norm', () => {
    const {db, deps, material, workType} = openWorkBooks();
    const norm = {work_type_id: workType(), material_id: material(), qty_per_unit: Infinity};
    expectRefused(db, () => upsertNorm(db, norm, deps), TOO_MUCH);
  });

  it('as the unit of a work, which may be an extra one', () => {
    const {db, deps} = openWorkBooks();
    const work = {name: 'Вывоз мусора', default_price: 100};
    const id = createWorkType(db, {...work, unit: 'рейс'}, deps);
    // The cast gets a unit that is not in the list past the compiler, so that the check at run
    // time is what refuses it.
    const unit = 'мешок' as WorkUnit;
    const message = 'Выберите единицу работы из списка';
    expectRefused(db, () => createWorkType(db, {...work, unit}, deps), message);
    expectRefused(db, () => setWorkTypeUnit(db, id, unit, deps), message);
  });
});
