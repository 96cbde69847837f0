/*
 * Lays out a report model as rows of styled cells and packs them into a workbook with a single
 * sheet. The rows run from the heading and the parties through the intro and the priced table to
 * the materials of the customer. The small helpers return rows or parts of rows, and the main
 * function spreads them into one list, so an absent section simply adds nothing.
 */
import type {CustomerMaterial, Money, ReportModel, ReportParty} from '#/domain';
import {formatPeriod} from '#/domain';
import type {TableLine} from '#/reports/documents/report-table';
import {reportTable} from '#/reports/documents/report-table';
import {REPORT_STYLE as STYLE} from '#/reports/documents/workbook/cell-styles';
import type {Cell} from '#/reports/documents/workbook/sheet-xml';
import {XlsxPackage} from '#/reports/documents/workbook/xlsx-package';

type Row = Cell[];

/**
 * Six widths for the six titles of the priced table; the second is the wide one that `paragraph`
 * writes into.
 */
const COLUMNS = [5, 54, 8, 11, 15, 17].map(width => ({width}));

const cells = (style: number, ...values: Cell['value'][]): Row =>
  values.map(value => ({value, style}));

/**
 * Money counts hundredths of a ruble: 35050 becomes 350.5.
 */
const rubles = (sum: Money) => sum / 100;

/** Running text stands in the wide column, where its row grows with it. */
const paragraph = (value: string, style: number = STYLE.paragraph): Row => [
  {value: null},
  {value, style},
];

/** The report in the layout that needs no blank; the bytes of an .xlsx file. */
export function standardSheet(model: ReportModel): Uint8Array {
  // An empty array is a blank row between sections. The one after the intro belongs to its branch,
  // so a report without an intro gets no double gap.
  const rows = [
    paragraph('Отчёт о выполненных работах', STYLE.heading),
    ...details(model).map(line => paragraph(line)),
    [],
    ...(model.intro ? [...model.intro.split('\n').map(line => paragraph(line)), []] : []),
    cells(STYLE.columnTitle, '№', 'Наименование', 'Ед.', 'Объём', 'Цена, ₽', 'Сумма, ₽'),
    ...reportTable(model).map(tableRow),
    ...customerMaterials(model.customer_materials),
  ];
  const sheet = {name: 'Отчёт', columns: COLUMNS, rows};
  return XlsxPackage({kind: 'report', sheets: [sheet]});
}

function details({object, period, performer, customer, foreman}: ReportModel): string[] {
  // Empty parts drop out, and a label with no parts left gives no line. A name without a phone
  // yields "Заказчик: Анна", with no trailing comma.
  const line = (label: string, ...parts: (string | null)[]) =>
    parts.some(Boolean) ? [`${label}: ${parts.filter(Boolean).join(', ')}`] : [];
  const party = (label: string, {name, phone}: ReportParty) => line(label, name, phone);
  return [
    ...line('Объект', object.name, object.address),
    ...line('Период', formatPeriod(period)),
    ...party('Исполнитель', performer),
    ...party('Заказчик', customer),
    ...party('Прораб', foreman),
  ];
}

function tableRow(line: TableLine): Row {
  if (line.kind === 'item') {
    const {price, amount} = line.row;
    return [
      ...measured(line.number, line.row),
      ...cells(STYLE.money, rubles(price), rubles(amount)),
    ];
  }
  const titled = (style: number) => cells(style, null, line.title, null, null, null);
  // Lines with a sum are told by the field, not by their kind. Title and sum together fill all six
  // columns, so the style covers the whole row.
  if ('sum' in line) return [...titled(STYLE.strong), ...cells(STYLE.sum, rubles(line.sum))];
  const style = line.kind === 'none' ? STYLE.text : STYLE.strong;
  return [...titled(style), ...cells(style, null)];
}

/**
 * The four columns that both tables share; priced items add price and amount after them.
 */
function measured(number: number, {name, unit, qty}: CustomerMaterial): Row {
  return [
    ...cells(STYLE.centered, number),
    ...cells(STYLE.text, name),
    ...cells(STYLE.centered, unit),
    ...cells(STYLE.qty, qty),
  ];
}

/**
 * Numbering starts again from 1 here, apart from the numbers of the priced table. No materials
 * means no section, not even its blank row.
 */
function customerMaterials(materials: readonly CustomerMaterial[]): Row[] {
  if (materials.length === 0) return [];
  return [
    [],
    paragraph('Материал заказчика', STYLE.heading),
    paragraph('В стоимость работ не входит.'),
    cells(STYLE.columnTitle, '№', 'Наименование', 'Ед.', 'Расход'),
    ...materials.map((material, index) => measured(index + 1, material)),
  ];
}
