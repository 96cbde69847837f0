import {expect, it, vi} from 'vitest';
import {priceLines} from './price-lines';

it('leads back to the default price only where the object has its own', () => {
  const row = {work_type_id: 'w', name: 'Штроба', unit: 'м' as const, default_price: 9_000};
  const setPrice = vi.fn();
  const [same, own] = priceLines(
    [
      {...row, object_work_id: 'same', price: 9_000},
      {...row, object_work_id: 'own', price: 0},
    ],
    setPrice,
  );
  expect(same).toEqual({id: 'same', name: 'Штроба', unit: 'м', price: 9_000});
  expect(own?.hint).toBe('по умолчанию 90\u00a0₽');
  own?.action?.onPress();
  expect(setPrice.mock.calls).toEqual([['own', 9_000]]);
});
