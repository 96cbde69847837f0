import {isImage, isPdfFile} from '#/recognition/file-kinds';
import type {PriceFile} from '#/recognition/prices/price-files';
import type {FileRef} from '#/server/client/requests';
import {documentTables} from './document-tables';
import type {PricePiece} from './price-reading';
import {textPieces} from './text-pieces';

/** The same for as long as the file is chosen: what was read of it is known by them. */
const partsOf = new WeakMap<PriceFile, readonly FileRef[]>();

/** What the requests for these files carry: each file by itself, and a long table in parts. */
export async function filePieces(
  files: readonly PriceFile[],
  readBytes: (uri: string) => Promise<Uint8Array>,
): Promise<PricePiece<FileRef>[]> {
  const pieces: PricePiece<FileRef>[] = [];
  for (const [index, file] of files.entries()) {
    const parts =
      partsOf.get(file) ?? (hasText(file) ? textParts(file, await readBytes(file.uri)) : [file]);
    partsOf.set(file, parts);
    pieces.push(...parts.map(content => ({source: index + 1, content})));
  }
  return pieces;
}

function hasText({name, type}: PriceFile): boolean {
  return ![isImage, isPdfFile].some(is => is({name, mime: type}));
}

/** The server knows more kinds of files than we do, and reads a short one as well as its text. */
function textParts(file: PriceFile, bytes: Uint8Array): FileRef[] {
  const texts = textPieces(tablesOf(bytes));
  if (texts.length < 2) return [file];
  const name = file.name.replace(/\.[^.]*$/, '');
  return texts.map((text, index) => ({
    uri: file.uri,
    name: `${name}-${index + 1}.csv`,
    type: 'text/csv',
    bytes: new TextEncoder().encode(separated(text)),
  }));
}

function tablesOf(bytes: Uint8Array) {
  try {
    return documentTables(bytes) ?? [];
  } catch {
    return [];
  }
}

/** With the separator of Russian tables: a comma stands in their prices. */
function separated(text: string): string {
  return text.replace(/[^\n]*\t[^\n]*/g, line => line.split('\t').map(quoted).join(';'));
}

function quoted(cell: string): string {
  return /[;"]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell;
}
