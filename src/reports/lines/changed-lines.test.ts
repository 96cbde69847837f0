/*
 * Sets a bill as the customer was told it against one made anew, and checks the sentence that
 * names the differences. Each case gives both as short rows, which become report lines before they
 * are compared. A name is mentioned once, however many rooms it has.
 */
import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {factLines} from '#/domain';
import {changedLines} from './changed-lines';

type Row = [name: string, qty: number, price: number, zone?: string];

const bill = (rows: Row[]): ReportLine[] =>
  factLines(rows.map(([name, qty, price, zone = '']) => ({name, qty, price, zone, unit: 'шт'})));

const POINTS: Row[] = [
  ['Электроточка', 8, 600_00, 'Кухня'],
  ['Электроточка', 6, 600_00, 'Зал'],
];
const PARTS: Row[] = [
  ['Коробка', 9, 20_00],
  ['Розетка', 9, 190_00],
  ['Выключатель', 5, 180_00],
];

// The order in a text follows the money, not the quantity: in the first case 9 × 190 = 1 710 ₽
// comes before 5 × 180 = 900 ₽ and 9 × 20 = 180 ₽.
test.each<[string, Row[], Row[], string]>([
  [
    'its parts are gone',
    [...POINTS, ...PARTS],
    POINTS,
    'Меньше: «Розетка» на 9 шт, «Выключатель» на 5 шт, «Коробка» на 9 шт.',
  ],
  [
    'work was entered late, and a price put right',
    [...POINTS, ...PARTS],
    [POINTS[0]!, ['Электроточка', 7, 600_00, 'Зал'], ...PARTS.slice(1), ['Коробка', 9, 25_00]],
    'Больше: «Электроточка» на 1 шт. Другая цена: «Коробка».',
  ],
  [
    'a price was put right with the quantity',
    [['Электроточка', 14, 410_00], ...PARTS],
    [['Электроточка', 13, 380_00], ...PARTS],
    'Меньше: «Электроточка» на 1 шт и по другой цене.',
  ],
  ['the rooms were taken together', POINTS, [['Электроточка', 14, 600_00]], ''],
  [
    'almost nothing is left',
    [...POINTS, ...PARTS, ['Щит', 1, 5_000_00], ['Автомат', 8, 300_00]],
    [],
    'Меньше: «Электроточка» на 14 шт, «Щит» на 1 шт, «Автомат» на 8 шт, «Розетка» на 9 шт. Ещё строк: 2.',
  ],
])('names what a bill would charge otherwise where %s', (_, told, anew, text) => {
  // The expected texts are typed with plain spaces, so non-breaking ones are replaced first.
  expect(changedLines(bill(told), bill(anew)).replaceAll('\u00a0', ' ')).toBe(text);
});
