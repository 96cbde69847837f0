import {isImage, isPdfFile} from '#/recognition/file-kinds';
import type {PriceFile} from '#/recognition/prices/price-files';
import type {FileRef} from '#/server/client/requests';
import {documentTables} from './document-tables';
import {pdfPieces} from './pdf-pieces';
import type {PricePiece} from './price-reading';
import {textPieces} from './text-pieces';

/** The same for as long as the file is chosen: what was read of it is known by them. */
const partsOf = new WeakMap<PriceFile, readonly FileRef[]>();

type ReadBytes = (uri: string) => Promise<Uint8Array>;

/** What the requests for these files carry: each file by itself, and a long one in parts. */
export async function filePieces(
  files: readonly PriceFile[],
  readBytes: ReadBytes,
): Promise<PricePiece<FileRef>[]> {
  const pieces: PricePiece<FileRef>[] = [];
  for (const [index, file] of files.entries()) {
    const parts = partsOf.get(file) ?? (await takenApart(file, readBytes));
    partsOf.set(file, parts);
    pieces.push(...parts.map(content => ({source: index + 1, content})));
  }
  return pieces;
}

/** A short file goes as it is: the server knows more kinds of them than we do. */
async function takenApart(file: PriceFile, readBytes: ReadBytes): Promise<FileRef[]> {
  const named = {name: file.name, mime: file.type};
  if (isImage(named)) return [file];
  const bytes = await readBytes(file.uri);
  const isPdf = isPdfFile(named);
  const parts = isPdf ? await pdfPieces(bytes) : textPieces(tablesOf(bytes)).map(csv);
  if (parts.length < 2) return [file];
  const [ending, type] = isPdf ? ['pdf', 'application/pdf'] : ['csv', 'text/csv'];
  const name = file.name.replace(/\.[^.]*$/, '');
  return parts.map((part, index) => ({
    uri: file.uri,
    name: `${name}-${index + 1}.${ending}`,
    type,
    bytes: part as Uint8Array<ArrayBuffer>,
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
function csv(text: string): Uint8Array {
  const lines = text.replace(/[^\n]*\t[^\n]*/g, line => line.split('\t').map(quoted).join(';'));
  return new TextEncoder().encode(lines);
}

function quoted(cell: string): string {
  return /[;"]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell;
}
