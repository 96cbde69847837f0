import {cache, fileIn, writeBytes} from '#/platform/files';
import {shareFile} from '#/platform/share';
import {XLSX_TYPE} from './xlsx-type';

/** Hands a workbook over as a file of that name; resolves once the sheet of apps has closed. */
export async function shareXlsxBytes(
  bytes: Uint8Array,
  baseName: string,
  title: string,
): Promise<void> {
  const file = fileIn(cache, `${baseName}.xlsx`);
  await writeBytes(file, bytes);
  await shareFile(file, {
    type: XLSX_TYPE,
    uti: 'org.openxmlformats.spreadsheetml.sheet',
    title,
  });
}
