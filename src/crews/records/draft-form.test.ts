/*
 * Checks how typed text becomes the body of a record, how a saved body is opened for editing
 * again, and which entries are refused. `work` and `purchase` run `enteredBody` on an otherwise
 * empty entry, so each test types just what it is about.
 */
import {expect, it} from 'vitest';
import {DraftBody} from '#/team/member/drafts/draft-format';
import {CABLE, PIPE, SOCKET} from '../../../tests/team/shared-object';
import type {DraftEntry, PurchaseLine} from './draft-form';
import {enteredBody, entryOf, newEntry, removedWorks} from './draft-form';

const DAY = '2026-03-10';
const entry = (typed: Partial<DraftEntry>) => ({...newEntry(), ...typed});
const line = (typed: Partial<PurchaseLine> = {}): PurchaseLine => ({
  key: 0,
  ref: PIPE.id,
  name: 'Гофра',
  unit: 'м',
  qty: '1',
  price: '',
  ...typed,
});
/**
 * `paidBy` is set to the member on purpose: work must still come out with the owner as the payer.
 */
const work = (volumes: DraftEntry['volumes']) =>
  enteredBody('work', DAY, entry({volumes, paidBy: 'member'}), [CABLE, SOCKET]);
const purchase = (typed: Partial<DraftEntry>) => enteredBody('purchase', DAY, entry(typed), []);

// The socket is typed first but comes out second, as the list of works sets the order. A sum is
// worked out, so '2+3' gives 5.
it('takes the typed volumes in the order of the price list', () => {
  expect(work({[SOCKET.id]: '2+3', [CABLE.id]: '1 234,5'})).toMatchObject({
    paid_by: 'owner',
    items: [
      {ref: CABLE.id, label: 'Прокладка кабеля (м)', qty: 1234.5},
      {ref: SOCKET.id, label: 'Розетка (шт)', qty: 5},
    ],
  });
});

// The pipe has a volume but isn't among the works, and the cable holds just a space, so no line is
// left and the form refuses.
it('names and drops a work that the owner has removed', () => {
  const gone = {ref: PIPE.id, label: 'Штроба (м)', qty: 3};
  expect(removedWorks([gone, {ref: CABLE.id, qty: 1}], [CABLE])).toEqual(['Штроба (м)']);
  expect(() => work({[gone.ref]: '3', [CABLE.id]: ' '})).toThrow('Укажите объём хотя бы по одной');
});

it('prices a purchase unless it is the customer’s, and opens it again as it was saved', () => {
  // '1,005' is 100.5 kopecks, which has to round up to 101, although 1.005 * 100 falls slightly
  // below 100.5 in floating point. The empty price of the first line is saved as 0.
  const lines = [line(), line({key: 1, ref: null, name: ' Дюбель ', unit: 'шт', price: '1,005'})];
  const saved = purchase({lines, paidBy: 'member'});
  expect(saved.paid_by).toBe('member');
  expect(saved.items).toEqual([
    {ref: PIPE.id, label: 'Гофра', qty: 1, price: 0},
    {ref: null, name: 'Дюбель', unit: 'шт', qty: 1, price: 101},
  ]);
  const body = DraftBody.parse({...saved, object_name: 'Дом'});
  expect(purchase(entryOf({kind: 'purchase', body}))).toEqual(saved);

  // The same lines bought at the customer's cost lose their prices, and the payer becomes the
  // owner.
  const given = purchase({lines, paidBy: 'member', customer: true});
  expect(given.paid_by).toBe('owner');
  expect(given.items.filter(item => 'price' in item)).toEqual([]);
});

// The quantity is rounded before it is checked, so '0,0004' is refused though it is above zero. 31
// lines are one over the limit.
it.each<[PurchaseLine[], string]>([
  [[], 'Добавьте позицию'],
  [[line({qty: ''})], 'Проверьте количество и цену'],
  [[line({qty: '0,0004'})], 'Проверьте количество и цену'],
  [[line({price: '-1'})], 'Проверьте количество и цену'],
  [[line({price: 'сто'})], 'Проверьте количество и цену'],
  [Array.from({length: 31}, () => line()), 'не больше 30 позиций'],
])('refuses the purchase no. %#', (lines, message) => {
  expect(() => purchase({lines})).toThrow(message);
});
