/*
 * Two rows a kopeck apart show that only an exact match with the old price is checked, in
 * unchanged order.
 */
import {expect, test} from 'vitest';
import {objectOffer} from './object-offer';

test('objects that still charge the old price are offered checked', () => {
  const rows = [
    {object_work_id: '1', object_name: 'Дача', price: 500},
    {object_work_id: '2', object_name: 'Офис', price: 501},
  ];
  expect(objectOffer(500, rows)).toEqual([
    {...rows[0], checked: true},
    {...rows[1], checked: false},
  ]);
});
