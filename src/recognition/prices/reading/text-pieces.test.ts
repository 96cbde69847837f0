/*
 * Cuts tables into pieces and checks where each cut falls, which headings are repeated after it,
 * and that the priced rows come through once and in order.
 */
import {expect, test} from 'vitest';
import {textPieces} from './text-pieces';

const works = (place: string, count: number, line: (name: string) => string) =>
  Array.from({length: count}, (_, n) => line(`${place} ${n + 1}`));
const row = (name: string) => `1.2\t${name}\tм2\t\t100`;
const headOf = (piece: string | undefined, count: number) => piece?.split('\n').slice(0, count);

test('a short list is one piece, as it stands', () => {
  expect(textPieces([['Щит\t900'], ['Цены', 'Штроба\t90']])).toEqual([
    'Щит\t900\n\nЦены\nШтроба\t90',
  ]);
});

test('no row is lost or doubled, and each piece begins with what its rows stand under', () => {
  // This row has no number for a price, yet it must count as a row: the third piece must not
  // repeat it as a heading.
  const agreed = 'Разводка\tточка\tдоговорная';
  const table = [
    'ПРАЙС на 2026',
    '№\tНаименование\tЕд.\t\tЦена',
    '1\t2\t3\t4\t5',
    'Отделка',
    '1. Стены',
    ...works('Стена', 70, row),
    agreed,
    'Потолок',
    ...works('Потолок', 68, row),
  ];
  const pieces = textPieces([table, ['Щит\t900']]);
  expect(pieces).toHaveLength(3);
  const [title, columns] = table;
  // The title and the column names open every piece, but the row of column numbers is not
  // repeated. «Потолок» replaces both headings before it.
  expect(pieces.map(piece => headOf(piece, 5))).toEqual([
    table.slice(0, 5),
    [title, columns, 'Отделка', '1. Стены', row('Стена 45')],
    [title, columns, 'Потолок', row('Потолок 22'), row('Потолок 23')],
  ]);
  const said = pieces.join('\n').split('\n');
  // Repeated headings are filtered out by their endings, so the comparison sees rows alone.
  const rows = [...table, 'Щит\t900'].filter(line => /100$|900$|договорная$/.test(line));
  expect(said.filter(line => rows.includes(line))).toEqual(rows);
});

test('a text has headings as well', () => {
  const lines = ['Стены', ...works('Стена', 59, name => `${name} - 100 руб/м2`)];
  // Lines without tabs are cut sooner: 29 works fit under the heading, against 44 in the table
  // above.
  expect(headOf(textPieces([lines])[1], 2)).toEqual(['Стены', 'Стена 30 - 100 руб/м2']);
});
