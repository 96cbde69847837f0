import XlsxPopulate from 'xlsx-populate';
import type {ReportMapping} from '#/content/report-templates';
import {openBlank} from '../../stand-in/reports/blank-workbook';

/** Where a report goes in a customer's act with room for twelve rows. */
export const ACT_MAPPING: ReportMapping = {
  sheet: 'Акт',
  header: [
    {field: 'object_name', cell: 'C3'},
    {field: 'period', cell: 'C4'},
    {field: 'customer_name', cell: 'C5'},
    {field: 'report_date', cell: 'F1'},
  ],
  table: {
    first_row: 8,
    columns: {index: 'A', name: 'B', unit: 'C', qty: 'D', price: 'E', amount: 'F'},
    max_rows: 12,
  },
  total: {cell: 'F20'},
  notes: [],
};

/** The act as its customer hands it out, with the last contractor's rows still in it. */
export async function actBlank() {
  const workbook = await XlsxPopulate.fromBlankAsync();
  const sheet = workbook.sheet(0)!.name('Акт');
  const cells = {
    A1: 'Акт выполненных работ',
    A2: '500100732259',
    A3: 'Объект',
    A4: 'Период',
    A5: 'Заказчик',
    B7: 'Наименование',
    D7: 'Объём',
    B19: 'Старая работа',
    D19: 7,
    B20: 'Итого',
    B21: 'НДС',
  };
  for (const [address, value] of Object.entries(cells)) sheet.cell(address).value(value);
  sheet.cell('F21').formula('F20*0.2');
  sheet.range('B3:F3').merged(true);
  return workbook.outputAsync();
}

/** What the cells of a workbook's first sheet hold, by address. */
export async function cellsOf(bytes: Uint8Array) {
  const sheet = (await openBlank(bytes)).sheet(0)!;
  const held = (address: string) => {
    const formula = sheet.cell(address).formula();
    return formula ? {formula} : sheet.cell(address).value();
  };
  return (...addresses: string[]) => addresses.map(held);
}
