/*
 * Turns the summary's tables into sheets of styled cells and packs them into the bytes of a
 * workbook. Numbers stay numbers here, and the style gives them their format.
 */
import {SUMMARY_STYLE} from '#/reports/documents/workbook/cell-styles';
import type {Sheet} from '#/reports/documents/workbook/sheet-xml';
import {XlsxPackage} from '#/reports/documents/workbook/xlsx-package';
import type {ObjectSummary} from './object-summary';
import {momentDayText} from './summary-table';

/** A sheet for each table. */
export function buildObjectSummaryXlsx({name, at, tables}: ObjectSummary): Uint8Array {
  const made = `За всё время; сформировано ${momentDayText(at)}. Внутренняя сводка.`;
  // Exactly three rows, the empty one included: the column titles then land on row 4, where
  // `sheetXml` freezes the view and starts the filter.
  const head = [
    [{value: name, style: SUMMARY_STYLE.title}],
    [{value: made, style: SUMMARY_STYLE.text}],
    [],
  ];
  const sheets = tables.map((table, index): Sheet => {
    // In the overview the sums are totals and appear bold; later tables have plain money cells.
    const isOverview = index === 0;
    const styles = table.kinds.map(kind =>
      isOverview && kind === 'money' ? SUMMARY_STYLE.total : SUMMARY_STYLE[kind],
    );
    return {
      name: table.name,
      columns: table.kinds.map(kind => ({width: kind === 'text' ? 30 : 18})),
      rows: [
        ...head,
        table.headers.map(value => ({value, style: SUMMARY_STYLE.title})),
        ...table.rows.map(row => row.map((value, column) => ({value, style: styles[column]}))),
      ],
    };
  });
  return XlsxPackage({kind: 'summary', sheets});
}
