import {unzipSync} from 'fflate';
import {readXlsxSheets} from '#/domain';
import {unescapeXml} from '#/domain/xlsx-cells-xml';
import {isArchive} from '../frame/file-kinds';
import type {Upload} from '../frame/incoming';
import {MIB} from '../frame/incoming';
import {Refusal} from '../frame/refusal';

/** A small file can hold a document that fills the memory. */
const MAX_UNPACKED_BYTES = 30 * MIB;

const WORKBOOK_PART = /^xl\/(worksheets\/[^/]+|sharedStrings)\.xml$/;
/** The body of a Word document, and of an OpenDocument text or workbook. */
const BODIES = ['word/document.xml', 'content.xml'];

/** What a workbook, a text document or a plain text says; the cells of a row stand between tabs. */
export function documentText(file: Upload): string {
  const text = isArchive(file.bytes) ? packedText(file) : plainText(file.bytes);
  if (text !== null) return text;
  const kinds = 'Excel (.xlsx), Word (.docx), PDF, CSV или фото';
  throw new Refusal(415, `Не получилось прочитать «${file.name}». Подойдёт ${kinds}.`);
}

function plainText(bytes: Uint8Array): string | null {
  if (bytes.length === 0 || bytes.includes(0)) return null;
  try {
    return new TextDecoder('utf-8', {fatal: true}).decode(bytes);
  } catch {
    return new TextDecoder('windows-1251').decode(bytes);
  }
}

function packedText(file: Upload): string | null {
  const entries = unpacked(file);
  const body = BODIES.map(path => entries[path]).find(Boolean);
  if (body) return bodyText(new TextDecoder().decode(body));
  const sheets = sheetsIn(entries, file);
  return sheets.length > 0 ? sheets.map(sheetText).join('\n\n') : null;
}

function sheetsIn(entries: Record<string, Uint8Array>, {name}: Upload): string[][][] {
  try {
    return readXlsxSheets(entries);
  } catch (error) {
    throw error instanceof RangeError ? tooMuch(name) : error;
  }
}

function tooMuch(name: string): Refusal {
  return new Refusal(413, `В «${name}» слишком много данных. Загрузите его по частям.`);
}

/** No entry gets more room than it declares. A broken archive has no entries. */
function unpacked({name, bytes}: Upload): Record<string, Uint8Array> {
  let total = 0;
  try {
    return unzipSync(bytes, {
      filter(entry) {
        if (!WORKBOOK_PART.test(entry.name) && !BODIES.includes(entry.name)) return false;
        total += Math.max(entry.size, entry.originalSize);
        if (total <= MAX_UNPACKED_BYTES) return true;
        throw tooMuch(name);
      },
    });
  } catch (error) {
    if (error instanceof Refusal) throw error;
    return {};
  }
}

function sheetText(rows: string[][]): string {
  return rows
    .map(cells => cells.join('\t').trimEnd())
    .filter(Boolean)
    .join('\n');
}

function bodyText(xml: string): string {
  const text = xml
    .replace(/(<\/(w|text):p>)?<\/(w:tc|table:table-cell)>|<(w|text):tab\/>/g, '\t')
    .replace(/<\/(w:p|w:tr|text:p|text:h|table:table-row)>|<(w:br|text:line-break)\/>/g, '\n')
    .replace(/<[^<>]*>/g, '');
  return unescapeXml(text).trim();
}
