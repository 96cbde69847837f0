import type {ReportMapping} from '#/content/report-templates';
import {DomainError} from '#/db/domain-error';
import type {ReportModel} from '#/domain';
import {fileExists} from '#/platform/kept-files';
import type {Template} from '#/reports/blanks/templates';
import {shareXlsxBytes} from '#/reports/documents/workbook/share-workbook';
import {XLSX_TYPE} from '#/reports/documents/workbook/xlsx-type';
import type {FileRef} from '#/server/client/requests';
import {keloClient} from '#/server/clients';
import {cleanedName, fileBaseName} from './file-names';

/** The report as a spreadsheet in the server's own layout. */
export async function shareXlsx(model: ReportModel): Promise<void> {
  const bytes = await keloClient().renderStandardXlsx(model);
  await shareXlsxBytes(bytes, fileBaseName(model), 'Отчёт Excel');
}

/** The report in a customer's blank, which the server fills. */
export async function shareCustomXlsx(
  blank: FileRef,
  mapping: ReportMapping,
  model: ReportModel,
  blankName: string,
): Promise<void> {
  const bytes = await keloClient().renderTemplate(blank, mapping, model);
  await shareXlsxBytes(bytes, `${fileBaseName(model)}_${cleanedName(blankName, 30)}`, blankName);
}

/** The same with a blank that the phone keeps. */
export async function shareInBlank(
  {name, source_file_uri: uri, mapping}: Template,
  model: ReportModel,
): Promise<void> {
  if (!fileExists(uri)) {
    throw new DomainError('Файл бланка не найден - замените его в «Мои бланки отчётов».');
  }
  await shareCustomXlsx({uri, name: `${name}.xlsx`, type: XLSX_TYPE}, mapping, model, name);
}
