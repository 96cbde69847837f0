/*
 * Draws a price list as a complete HTML page for printing on A4, with its styles inside. The page
 * size is exported separately for the print call, in points, while the styles state it in
 * millimetres. Names, units, the title and the note go through markupText before they enter the
 * markup.
 */
import {formatRub} from '#/domain';
import {markupText} from '#/reports/documents/workbook/markup-text';
import type {PriceListDoc} from './price-list';
import {priceListNote} from './price-list';

/**
 * Points in a millimetre: 72 to the inch of 25.4 mm, so a margin of 16 mm is about 45.4 points.
 */
const MM = 72 / 25.4;

/** A4 upright. */
export const PRICE_SHEET = {
  width: 595,
  height: 842,
  margins: {top: 16 * MM, right: 14 * MM, bottom: 16 * MM, left: 14 * MM},
};

/**
 * The margins repeat those of PRICE_SHEET and have to change with them. Rows aren't split between
 * pages, long names may break anywhere, and prices stay on one line.
 */
const STYLE = `
@page { size: A4; margin: 16mm 14mm; }
html { -webkit-print-color-adjust: exact; print-color-adjust: exact; }
body { margin: 0; color: #26231f; font: 11pt/1.35 system-ui, Roboto, Arial, sans-serif; }
h1 { margin: 0; font-size: 16pt; overflow-wrap: anywhere; }
p { margin: 1.5mm 0 5mm; color: #6c665e; overflow-wrap: anywhere; }
table { width: 100%; border-collapse: collapse; }
tr { break-inside: avoid; }
th, td { padding: 1.6mm 2mm; border: 0.2mm solid #cfc9c0; text-align: left; vertical-align: baseline; }
th { background: #f2ede5; font-weight: 600; }
.name { overflow-wrap: anywhere; }
th.middle, td.middle { text-align: center; }
th.price, td.price { text-align: right; white-space: nowrap; }
.foot { margin: 3mm 0 0; font-size: 9pt; }
`;

export function renderPriceHtml(doc: PriceListDoc): string {
  // Rows are numbered from 1 in the order of the document.
  const rows = doc.rows.map(
    ({name, unit, price}, index) =>
      `<tr><td class="middle">${index + 1}</td><td class="name">${markupText(name)}</td><td class="middle">${markupText(unit)}</td><td class="price">${formatRub(price)}</td></tr>`,
  );
  return `<!DOCTYPE html>
<html lang="ru">
<head>
<meta charset="utf-8">
<title>${markupText(doc.title)}</title>
<style>${STYLE}</style>
</head>
<body>
<h1>${markupText(doc.title)}</h1>
<p>${markupText(priceListNote(doc))}</p>
<table>
<thead><tr><th class="middle">№</th><th>Работа</th><th class="middle">Ед.</th><th class="price">Цена</th></tr></thead>
<tbody>
${rows.join('\n')}
</tbody>
</table>
<p class="foot">Цены за единицу работ, без материала.</p>
</body>
</html>`;
}
