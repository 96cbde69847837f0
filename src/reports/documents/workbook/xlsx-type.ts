/**
 * The registered MIME type of .xlsx workbooks, kept as one constant.
 */
export const XLSX_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
