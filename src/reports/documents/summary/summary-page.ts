/*
 * Draws a summary as one HTML document for printing: a heading, a line with the date, then a
 * section for each table. Values pass through `cellText`, which formats by the kind of column, and
 * then through `markupText`, which escapes them, so names and notes from the books cannot break
 * the markup.
 */
import {formatQty, formatRub, rublesToKopecks} from '#/domain';
import {markupText} from '#/reports/documents/workbook/markup-text';
import type {ObjectSummary} from './object-summary';
import type {CellValue, ColumnKind, SummaryTable} from './summary-table';
import {momentDayText} from './summary-table';

const MARGIN = (12 * 72) / 25.4;

/** A4 on its side. */
export const SUMMARY_SHEET = {
  width: 842,
  height: 595,
  margins: {top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN},
};

const STYLE = `
@page { size: A4 landscape; margin: 12mm; }
body { margin: 0; color: #000; font: 10pt Arial, sans-serif; }
h1 { margin: 0; font-size: 16pt; overflow-wrap: anywhere; }
h2 { margin: 0 0 4pt; font-size: 12pt; break-after: avoid; }
table { width: 100%; margin-bottom: 12pt; border-collapse: collapse; }
tr { break-inside: avoid; }
th, td { padding: 4px; border: 1px solid #999; text-align: left; vertical-align: top; }
th { background: #fff; }
.long { overflow-wrap: anywhere; }
.number { width: 1%; text-align: right; white-space: nowrap; }
`;

export function renderObjectSummaryHtml({name, at, tables}: ObjectSummary): string {
  return `<!DOCTYPE html>
<html lang="ru">
<head>
<meta charset="utf-8">
<title>Полная сводка объекта</title>
<style>${STYLE}</style>
</head>
<body>
<h1>${markupText(name)} - полная сводка</h1>
<p>За всё время. Сформировано ${momentDayText(at)}. Внутренний документ: содержит себестоимость и маржу.</p>
${tables.map(tableHtml).join('\n')}
</body>
</html>`;
}

function tableHtml({name, headers, kinds, rows}: SummaryTable): string {
  const titles = headers.map((title, column) => cell('th', kinds[column]!, title)).join('');
  // An empty table has no rows to join, and the empty string lets this line take their place,
  // across the full width.
  const none = `<tr><td colspan="${headers.length}">Нет записей</td></tr>`;
  const cells = (row: readonly CellValue[]) =>
    row.map((value, column) => cell('td', kinds[column]!, value)).join('');
  return `<h2>${markupText(name)}</h2>
<table>
<thead><tr>${titles}</tr></thead>
<tbody>
${rows.map(row => `<tr>${cells(row)}</tr>`).join('\n') || none}
</tbody>
</table>`;
}

/** Only such a word may be broken: the others keep their columns wide enough, dates above all. */
const LONG_WORD = /\S{20}/;

/**
 * Titles come through here too, so the title of a number column is right-aligned like its figures.
 * The word length is tested before escaping; otherwise `&amp;` would count as five characters
 * instead of one.
 */
function cell(tag: 'th' | 'td', kind: ColumnKind, value: CellValue): string {
  const text = cellText(value, kind);
  const look = kind !== 'text' ? ' class="number"' : LONG_WORD.test(text) ? ' class="long"' : '';
  return `<${tag}${look}>${markupText(text)}</${tag}>`;
}

/**
 * Texts pass unchanged, titles of money columns included. A number under money is in rubles and
 * goes back to kopecks for `formatRub`: 1234.5 becomes 123450.
 */
function cellText(value: CellValue, kind: ColumnKind): string {
  if (typeof value !== 'number') return value ?? '';
  return kind === 'money' ? formatRub(rublesToKopecks(value)) : formatQty(value);
}
