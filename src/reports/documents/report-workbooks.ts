import type {ReportMapping} from '#/content/report-templates';
import type {ReportModel} from '#/domain';
import {shareXlsxBytes} from '#/reports/documents/workbook/share-workbook';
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
