import type {ReportMapping} from '#/content/report-templates';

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
