import type {UnzipFileInfo} from 'fflate';
import {unzipSync} from 'fflate';
import {readXlsxSheets} from '#/domain';
import type {XmlElement} from '#/domain/xlsx-cells-xml';
import {attribute, elements, unescapeXml} from '#/domain/xlsx-cells-xml';

/** A small file can hold a document that fills the memory. */
const MAX_UNPACKED_BYTES = 30 * 1024 * 1024;
/** Price lists use a handful of columns, while a sheet claims thousands of empty ones. */
const MAX_COLUMNS = 256;

const WORKBOOK_PART =
  /^xl\/(worksheets\/[^/]+|sharedStrings|workbook|_rels\/workbook)\.xml(\.rels)?$/;
const WORD = 'word/document.xml';
/** Of a text as well as of a workbook. */
const OPEN_DOCUMENT = 'content.xml';

/** The lines of a table; the cells of a row stand between tabs. */
export type TableLines = string[];

/**
 * What a workbook, a text document or a plain text says, sheet by sheet; null for anything else.
 * Raises a `RangeError` when that is too much.
 */
export function documentTables(bytes: Uint8Array): TableLines[] | null {
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b;
  const tables = isArchive ? packedTables(unpacked(bytes)) : plainTables(bytes);
  return tables && tables.filter(lines => lines.length > 0);
}

function packedTables(entries: Record<string, Uint8Array>): TableLines[] | null {
  const text = (path: string) => new TextDecoder().decode(entries[path]);
  if (entries[WORD]) return [wordLines(text(WORD))];
  if (entries[OPEN_DOCUMENT]) return openDocumentTables(text(OPEN_DOCUMENT));
  const sheets = readXlsxSheets(entries);
  if (sheets.length === 0) return null;
  return underNames(sheets.map(({name, rows}) => ({name, lines: rows.map(tableLine)})));
}

/** «Лист1» says nothing of what is in it. */
const GIVEN_NAME = /^(лист|sheet|таблица)?\s*\d*$/i;

/** Where there are several, the name of a sheet is the heading of all that is in it. */
function underNames(sheets: readonly {name: string; lines: TableLines}[]): TableLines[] {
  const filled = sheets
    .map(({name, lines}) => ({name: name.trim(), lines: lines.filter(line => line.trim())}))
    .filter(({lines}) => lines.length > 0);
  return filled.map(({name, lines}) =>
    filled.length > 1 && !GIVEN_NAME.test(name) ? [name, ...lines] : lines,
  );
}

/** No entry gets more room than it declares. A broken archive has no entries. */
function unpacked(bytes: Uint8Array): Record<string, Uint8Array> {
  let total = 0;
  const filter = ({name, size, originalSize}: UnzipFileInfo) => {
    if (!WORKBOOK_PART.test(name) && name !== WORD && name !== OPEN_DOCUMENT) return false;
    total += Math.max(size, originalSize);
    if (total <= MAX_UNPACKED_BYTES) return true;
    throw new RangeError('The document is too large');
  };
  try {
    return unzipSync(bytes, {filter});
  } catch (error) {
    if (error instanceof RangeError) throw error;
    return {};
  }
}

/** A cell may hold several lines, and a row is one. */
function tableLine(cells: readonly string[]): string {
  return cells
    .map(text => text.replace(/\s+/g, ' ').trim())
    .join('\t')
    .trimEnd();
}

/** Between the tables of a text stand their headings, so all of it is one. */
function wordLines(xml: string): TableLines {
  const rows = xml.replace(/<w:tr[ >][^]*?<\/w:tr>/g, row =>
    markupLine(
      Array.from(elements(row, 'w:tc')).flatMap(cell => {
        const [span] = elements(cell.content, 'w:gridSpan');
        const covered = columnsOf(span && attribute(span, 'w:val')) - 1;
        return [cell.content, ...Array<string>(covered).fill('')];
      }),
    ),
  );
  return markupLines(rows);
}

function openDocumentTables(xml: string): TableLines[] {
  const rows = xml.replace(/<table:table-row[ >][^]*?<\/table:table-row>/g, row => {
    // What a merged cell covers has its place, too.
    const cells = elements(row.replaceAll('table:covered-table-cell', CELL), CELL);
    return markupLine(Array.from(cells).flatMap(repeated));
  });
  if (!rows.includes('<office:spreadsheet')) return [markupLines(rows)];
  return underNames(
    rows.split('</table:table>').map(sheet => {
      const [, name = ''] = /<table:table [^<>]*table:name="([^"]*)"/.exec(sheet) ?? [];
      return {name: unescapeXml(name), lines: markupLines(sheet)};
    }),
  );
}

const CELL = 'table:table-cell';

/** Equal neighbours are written once, most often the empty ones. */
function repeated(cell: XmlElement): string[] {
  const count = columnsOf(attribute(cell, 'table:number-columns-repeated'));
  return Array<string>(count).fill(cell.content);
}

function columnsOf(written: string | null | undefined): number {
  const count = Number(written ?? 1);
  return Number.isInteger(count) && count > 0 ? Math.min(count, MAX_COLUMNS) : 1;
}

/** Stays markup: the whole is unescaped at once. */
function markupLine(cells: readonly string[]): string {
  return `${tableLine(cells.slice(0, MAX_COLUMNS).map(cell => withoutTags(spaced(cell, ' '))))}\n`;
}

function markupLines(xml: string): TableLines {
  return withoutTags(spaced(xml, '\n'))
    .split('\n')
    .map(line => unescapeXml(line).trimEnd())
    .filter(line => line.trim());
}

/** Puts a space where a document has a tab, and `end` where a paragraph or a line ends. */
function spaced(xml: string, end: string): string {
  return xml
    .replace(/<office:annotation[ >][^]*?<\/office:annotation>/g, '')
    .replace(/<(w:tab|text:tab|text:s)( [^<>]*)?\/>/g, ' ')
    .replace(/<\/(w:p|text:p|text:h)>|<(w:br|text:line-break)( [^<>]*)?\/>/g, end);
}

function withoutTags(xml: string): string {
  return xml.replace(/<[^<>]*>/g, '');
}

/** A cell in quotes, which may hold line breaks; the mark of an inch opens none. */
const QUOTED = /(^|[;,\t])"(?:[^"]|"")*"(?=[;,\t\r\n]|$)/gm;

function plainTables(bytes: Uint8Array): TableLines[] | null {
  if (bytes.length === 0 || bytes.includes(0)) return null;
  const text = plainText(bytes).replace(
    QUOTED,
    (cell, before: string) => before + cell.slice(before.length).replace(/\s+/g, ' '),
  );
  return [text.split(/\r\n?|\n/).filter(line => line.trim())];
}

function plainText(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', {fatal: true}).decode(bytes);
  } catch {
    return Array.from(bytes, windowsLetter).join('');
  }
}

/** From 0x80 to 0xBF in Windows-1251, the code page of Russian tables; the phone's decoder lacks it. */
const WINDOWS_SIGNS = 'ЂЃ‚ѓ„…†‡€‰Љ‹ЊЌЋЏђ‘’“”•–— ™љ›њќћџ ЎўЈ¤Ґ¦§Ё©Є«¬\u00ad®Ї°±Ііґµ¶·ё№є»јЅѕї';

function windowsLetter(byte: number): string {
  if (byte >= 0xc0) return String.fromCharCode(byte - 0xc0 + 0x410);
  return byte < 0x80 ? String.fromCharCode(byte) : WINDOWS_SIGNS.charAt(byte - 0x80);
}
