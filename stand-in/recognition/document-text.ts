import type {TableLines} from '#/recognition/prices/reading/document-tables';
import {documentTables} from '#/recognition/prices/reading/document-tables';
import type {Upload} from '../frame/incoming';
import {Refusal} from '../frame/refusal';

/** What a workbook, a text document or a plain text says; the cells of a row stand between tabs. */
export function documentText(file: Upload): string {
  return tablesIn(file)
    .map(lines => lines.join('\n'))
    .join('\n\n');
}

export function tablesIn({name, bytes}: Upload): TableLines[] {
  const tables = readable(name, () => documentTables(bytes));
  if (tables) return tables;
  const kinds = 'Excel (.xlsx), Word (.docx), PDF, CSV или фото';
  throw new Refusal(415, `Не получилось прочитать «${name}». Подойдёт ${kinds}.`);
}

function readable<T>(name: string, read: () => T): T {
  try {
    return read();
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    throw new Refusal(413, `В «${name}» слишком много данных. Загрузите его по частям.`);
  }
}
