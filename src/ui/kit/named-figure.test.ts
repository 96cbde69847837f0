/*
 * Checks which field of a sample form a question leads to, judged by the figures in it and the
 * units after them.
 */
import {expect, test} from 'vitest';
import {figureNamed} from './named-figure';

const FIELDS = [
  {'aria-label': 'Упаковок', value: '2'},
  {'aria-label': 'Объём, м²', value: '12'},
  {'aria-label': 'Объём, м²', value: '2,5'},
  {'aria-label': 'Дата документа', value: '04.02.2026'},
  {'aria-label': 'Сумма, ₽', value: '90000'},
  {'aria-label': 'Комментарий', value: ''},
];

// Figures are compared whole: 9000 must not find 90000, nor 112 м² the field with 12. In the last
// row 12 is followed by «кг», not «м²», so no field answers.
test.each([
  ['«Лист 12 м²», 2,5 м²: вы сказали «лист». «Стена», 12 м²: вы сказали «лист».', '2,5'],
  ['Указано 04.02.2026, а сегодня 02.04.2026.', '04.02.2026'],
  ['Заказчик должен 9\u00a0000 ₽, а вписано 90\u00a0000 ₽.', '90000'],
  ['«Клей»: 12 кг, а больше 112 м² не выходило.', undefined],
])('«%s» leads to %s', (question, value) => {
  expect(figureNamed(question, FIELDS)?.value).toBe(value);
});
