import {describe, expect, it, test} from 'vitest';
import {buyItems} from '#/db/schema/ledger';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {BuyItemInput} from './buy-list';
import {
  addBuyItem,
  buyDueBy,
  closeBuyByPurchase,
  customerObjects,
  customerRequestText,
  deleteBuyItem,
  getBuyItem,
  listDoneBuy,
  listOpenBuy,
  lowNotInList,
  openBuyCount,
  selfListText,
  setBuyDone,
  updateBuyItem,
} from './buy-list';

function openList() {
  const books = openBooks();
  const {db, deps} = books;
  let minute = 10;
  return {
    ...books,
    add: (item: Partial<BuyItemInput>) => {
      deps.at(`2026-03-10T09:${++minute}:00.000Z`);
      return addBuyItem(db, {name: '', who: 'self', ...item}, deps);
    },
    open: () => listOpenBuy(db).map(item => item.name),
  };
}

describe('an item', () => {
  it('takes the unit of its material, and its name when it has none', () => {
    const {db, deps, material, object, add} = openList();
    const [cable, site] = [material(), object()];
    const id = add({material_id: cable, unit: 'шт', note: ' '});
    expect(getBuyItem(db, id)).toMatchObject({name: 'Кабель', unit: 'м', qty: null, note: null});
    setBuyDone(db, id, true, deps);
    const edited = {name: ' Щит ', unit: ' шт ', qty: 2, object_id: site, due_date: '2026-03-12'};
    updateBuyItem(db, id, {...edited, who: 'customer'}, deps);
    expect(getBuyItem(db, id)).toEqual({
      ...edited,
      id,
      name: 'Щит',
      unit: 'шт',
      who: 'customer',
      material_id: null,
      object_name: 'Дом',
      note: null,
      done_at: deps.now(),
    });
  });

  it.each<[Partial<BuyItemInput>, string]>([
    [{name: ' '}, 'Что купить? Выберите материал или напишите название'],
    [{name: 'Щит', qty: 0}, 'Количество должно быть больше нуля'],
    [{name: 'Щит', qty: NaN}, 'Количество должно быть больше нуля'],
    [{name: 'Щит', who: 'customer'}, 'Привезёт заказчик - выберите объект'],
    [{material_id: 'gone'}, 'Материал удалён'],
  ])('%j is refused', (item, message) => {
    const {db, deps, add} = openList();
    const id = add({name: 'Гофра'});
    expectRefused(db, () => add(item), message);
    expectRefused(db, () => updateBuyItem(db, id, {name: '', who: 'self', ...item}, deps), message);
  });

  it('is open until it is done or deleted, and can be opened again', () => {
    const {db, deps, add, open} = openList();
    const [a, b, c] = ['А', 'Б', 'В'].map(name => add({name})) as [string, string, string];
    setBuyDone(db, a, true, deps);
    deleteBuyItem(db, b, deps);
    expect([open(), openBuyCount(db), getBuyItem(db, b)]).toEqual([['В'], 1, null]);
    setBuyDone(db, a, false, deps);
    setBuyDone(db, c, true, deps);
    expect([open(), listDoneBuy(db).map(item => item.name)]).toEqual([['А'], ['В']]);
  });
});

test('the last ten done items are shown, the latest first', () => {
  const {db, deps, add} = openList();
  const names = Array.from({length: 12}, (_, i) => `Вещь ${i}`);
  for (const name of names) setBuyDone(db, add({name}), true, deps);
  expect(listDoneBuy(db).map(item => item.name)).toEqual(names.reverse().slice(0, 10));
});

describe('a purchase ticks off', () => {
  it('what it has enough of, undated items first', () => {
    const {db, deps, material, object, buy, add, open} = openList();
    const cable = material();
    const item = (name: string, qty: number | null, due_date?: string) =>
      add({name, material_id: cable, qty, due_date, object_id: object()});
    item('шесть к десятому', 6, '2026-03-10');
    item('два к девятому', 2, '2026-03-09');
    item('четыре', 4);
    item('сколько-нибудь', null);
    add({name: 'Гофра'});
    const purchase = buy(cable, 5.9999999995, 100, object('Дача'));
    expect(closeBuyByPurchase(db, purchase, deps)).toBe(3);
    expect(open()).toEqual(['шесть к десятому', 'Гофра']);
    expect(db.select().from(buyItems).all()[1]).toMatchObject({
      done_at: deps.now(),
      done_purchase_id: purchase,
    });
    expect(closeBuyByPurchase(db, buy(cable, 5.9999999995, 100), deps)).toBe(1);
    expect(closeBuyByPurchase(db, 'gone', deps)).toBe(0);
  });

  it('on behalf of a customer only what he was to bring to that object', () => {
    const {db, deps, material, object, buy, add, open} = openList();
    const [cable, site, other] = [material(), object(), object('Дача')];
    const item = {material_id: cable, qty: 1, who: 'customer'} as const;
    add({...item, name: 'сюда', object_id: site});
    add({...item, name: 'туда', object_id: other});
    add({...item, name: 'сам', who: 'self', object_id: site});
    const purchase = buy(cable, 10, 0, site, {is_customer_supplied: true});
    expect(closeBuyByPurchase(db, purchase, deps)).toBe(1);
    expect(open()).toEqual(['туда', 'сам']);
  });
});

test('material running low is proposed until somebody is to bring it', () => {
  const {db, deps, material, object, add} = openList();
  const cable = material({low_stock_threshold: 0});
  material({name: 'Гофра'});
  expect(lowNotInList(db)).toEqual([{id: cable, name: 'Кабель', unit: 'м'}]);
  const item = add({material_id: cable, who: 'customer', object_id: object()});
  expect(lowNotInList(db)).toEqual([]);
  setBuyDone(db, item, true, deps);
  expect(lowNotInList(db)).toHaveLength(1);
});

test('the lists to send name the dated items first', () => {
  const {db, object, add} = openList();
  const site = object();
  expect([selfListText(db), customerRequestText(db, site)]).toEqual([null, null]);
  add({name: 'Щит', qty: 1, unit: 'шт', note: 'на 12 модулей'});
  add({name: 'Гофра', qty: 1250.5, due_date: '2026-03-10', object_id: site});
  expect(selfListText(db)).toBe(
    'Купить:\n- Гофра - 1\u00a0250,5 → Дом\n- Щит - 1\u00a0шт (на 12 модулей)',
  );

  const customer = {who: 'customer', object_id: site} as const;
  add({...customer, name: 'Плитка', qty: 20, unit: 'м²'});
  expect(customerRequestText(db, site)).toBe(
    'Для объекта «Дом» нужно привезти:\n- Плитка - 20\u00a0м²\n\nСпасибо!',
  );
  add({...customer, name: 'Клей', due_date: '2026-03-12'});
  add({...customer, name: 'Затирка', due_date: '2026-03-09'});
  expect(customerRequestText(db, site)).toBe(
    'Для объекта «Дом» нужно привезти к 09.03.2026:\n- Затирка\n- Клей\n- Плитка - 20\u00a0м²\n\nСпасибо!',
  );
  expect(customerObjects(listOpenBuy(db))).toEqual([{object_id: site, object_name: 'Дом'}]);
});

test('an item is due by its day; without one it always is', () => {
  const {db, deps, object, add} = openList();
  add({name: 'когда-нибудь'});
  add({name: 'завтра', due_date: '2026-03-11'});
  add({name: 'потом', due_date: '2026-03-12'});
  setBuyDone(db, add({name: 'куплено'}), true, deps);
  add({name: 'привезут', who: 'customer', object_id: object(), due_date: '2026-03-01'});
  expect(buyDueBy(db, '2026-03-11')).toEqual({self: 2, customer: 1});
});
