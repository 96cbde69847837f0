import type {IncomingRow} from '#/domain';
import {mergeSources} from '#/domain';
import type {PickedPhoto} from '#/platform/image-picker';
import {isImage} from '#/recognition/file-kinds';
import type {SharedFile} from '#/recognition/shared-files';
import {readPriceTemplate} from '#/reports/documents/prices/read-price-template';

/** A file that the user wants read as a price list. */
export interface PriceFile {
  uri: string;
  name: string;
  /** MIME type. */
  type: string;
  /** Photographed in the app, which keeps it. */
  isPage?: true;
}

export const PRICE_FILES_LIMIT = 10;
export const FILE_LIMIT_BYTES = 10 * 1024 * 1024;

const UNKNOWN = 'application/octet-stream';

export const PRICE_FILE_TYPES = [
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/pdf',
  'text/csv',
  'text/comma-separated-values',
  // Some phones don't know what a spreadsheet is.
  UNKNOWN,
];

export function sharedPriceFile({uri, name, mime}: SharedFile): PriceFile {
  return {uri, name, type: mime || UNKNOWN};
}

/** Photos without a name of their own; so many files stand before them. */
export function pageFiles(photos: readonly PickedPhoto[], before: number): PriceFile[] {
  return photos.map(({uri, type}, index) => ({
    uri,
    type,
    name: `стр-${before + index + 1}.jpg`,
    isPage: true,
  }));
}

/** A file of which only the place is left, after the phone has ended the app behind its camera. */
export function heldFile(uri: string, index: number): PriceFile {
  const name = uri.slice(uri.lastIndexOf('/') + 1);
  const [page] = pageFiles([{uri, type: 'image/jpeg'}], index);
  return isImage({name, mime: ''}) ? page! : {uri, name, type: UNKNOWN};
}

function isSpreadsheet({name, type}: PriceFile): boolean {
  return name.toLowerCase().endsWith('.xlsx') || type.includes('spreadsheetml');
}

/** Reads edited price lists on the phone, without the network; null unless every file is one. */
export async function readTemplates(
  files: readonly PriceFile[],
  readBytes: (uri: string) => Promise<Uint8Array>,
): Promise<IncomingRow[] | null> {
  if (files.length === 0 || !files.every(isSpreadsheet)) return null;
  const sources: {rows: IncomingRow[]; order: number}[] = [];
  for (const {uri} of files) {
    const rows = readPriceTemplate(await readBytes(uri));
    if (!rows) return null;
    sources.push({rows, order: sources.length + 1});
  }
  return sources.length === 1 ? sources[0]!.rows : mergeSources(sources);
}
