/*
 * Takes a sample report through the payload schema and the standard layout, then unpacks the
 * workbook and compares the rows of its sheet in order. Sums must come back as numbers, and a name
 * that starts with an equals sign must stay plain text.
 */
import {expect, test} from 'vitest';
import {SAMPLE_REPORT} from '../../tests/books/sample-report';
import {listOf, openStrictly} from '../../tests/workbooks/strict-workbook';
import {SentModelSchema} from './model';
import {standardSheet} from './standard-sheet';

test('the sheet holds the bill as it was sent, with its sums as numbers in rubles', () => {
  const parts = openStrictly(standardSheet(SentModelSchema.parse(SAMPLE_REPORT)));
  // Numbers sit directly in `v`, other text one level deeper. Empty cells leave nothing after
  // `flatMap`, so a total built from six cells shows up as just its title and sum.
  const rows = listOf(parts.get('xl/worksheets/sheet1.xml')!, 'sheetData').map(row =>
    row.children
      .flatMap(cell => cell.children)
      .map(value => (value.name === 'v' ? Number(value.text) : value.children[0]!.text)),
  );
  expect(rows).toEqual([
    ['Отчёт о выполненных работах'],
    ['Объект: Квартира, Лесная, 5'],
    ['Период: 01.03.2025 - 31.03.2025'],
    ['Исполнитель: Иван Петров, +7 900 000-00-01'],
    ['Заказчик: Анна'],
    ['Добрый день!'],
    ['Работы за март.'],
    ['№', 'Наименование', 'Ед.', 'Объём', 'Цена, ₽', 'Сумма, ₽'],
    ['Работы'],
    ['Кухня'],
    [1, 'Розетка', 'шт', 2, 350.5, 701],
    ['Итого: Кухня', 701],
    ['Спальня'],
    [2, 'Розетка', 'шт', 1, 350.5, 350.5],
    ['Итого: Спальня', 350.5],
    ['Без зоны'],
    [3, '=Скидка', 'усл', 1, -100, -100],
    ['Итого: Без зоны', -100],
    ['Итого по работам', 951.5],
    ['Материалы'],
    [4, 'Кабель', 'м', 1.125, 80, 90],
    ['Итого по материалам', 90],
    ['Итого', 1041.5],
    ['Материал заказчика'],
    ['В стоимость работ не входит.'],
    ['№', 'Наименование', 'Ед.', 'Расход'],
    [1, 'Рамка', 'шт', 3],
  ]);
});
