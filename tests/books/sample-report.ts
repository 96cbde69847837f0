import type {ReportModel} from '#/domain';

/** A bill with all that one can hold: zones, a discount, material, and the customer's own. */
export const SAMPLE_REPORT: ReportModel = {
  performer: {name: 'Иван Петров', phone: '+7 900 000-00-01'},
  customer: {name: 'Анна', phone: null},
  foreman: {name: '', phone: null},
  object: {name: 'Квартира', address: 'Лесная, 5'},
  period: {from: '2025-03-01', to: '2025-03-31'},
  rows: [
    {name: 'Розетка', unit: 'шт', qty: 2, price: 350_50, amount: 701_00, zone: 'Кухня'},
    {name: 'Розетка', unit: 'шт', qty: 1, price: 350_50, amount: 350_50, zone: 'Спальня'},
    {name: '=Скидка', unit: 'усл', qty: 1, price: -100_00, amount: -100_00, zone: 'Без зоны'},
    {name: 'Кабель', unit: 'м', qty: 1.125, price: 80_00, amount: 90_00, section: 'material'},
  ],
  total: 1_041_50,
  photos: [],
  intro: 'Добрый день!\nРаботы за март.',
  generated_at: '2025-04-01T09:00:00.000Z',
  customer_materials: [{name: 'Рамка', unit: 'шт', qty: 3}],
};
