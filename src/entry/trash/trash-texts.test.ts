/*
 * Pins the exact subtitle of a deleted record, with its order, separators and plural forms.
 */
import {expect, it} from 'vitest';
import {trashSubtitle} from './trash-texts';

const row = {
  id: 'line',
  kind: 'cash',
  label: 'Расход',
  record_date: '2026-03-01',
  amount: 100,
  object_id: 'house',
  object_name: 'Дом',
  // Already the next day on the phone.
  deleted_at: '2026-03-09T22:30:00.000Z',
  days_left: 30,
  accepted: null,
} as const;

it('says where a record belongs, when it was deleted and how long it stays', () => {
  expect(trashSubtitle(row)).toBe('01.03.2026 · Дом · удалено 10.03.2026 · ещё 30 дней');
  // Missing parts leave no stray separator, and 2 takes "дня" where 30 takes "дней".
  expect(trashSubtitle({...row, record_date: null, object_name: null, days_left: 2})).toBe(
    'удалено 10.03.2026 · ещё 2 дня',
  );
  // The acceptance stands between the object and the day of deletion.
  expect(trashSubtitle({...row, accepted: {entity: 'outputs', id: 'work'}})).toBe(
    '01.03.2026 · Дом · заказчик успел принять · удалено 10.03.2026 · ещё 30 дней',
  );
});
