import type {IncomingRow} from '#/domain';
import {mergeSources} from '#/domain';
import type {SharedFile} from '#/recognition/shared-files';
import {readPriceTemplate} from '#/reports/documents/prices/read-price-template';

/** A file that the user wants read as a price list. */
export interface PriceFile {
  uri: string;
  name: string;
  /** MIME type. */
  type: string;
}

export const PRICE_FILES_LIMIT = 10;
export const FILE_LIMIT_BYTES = 10 * 1024 * 1024;

const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
const UNKNOWN = 'application/octet-stream';

/** Some phones don't know what a spreadsheet is. */
export const PRICE_FILE_TYPES = [XLSX, UNKNOWN];

export function sharedPriceFile({uri, name, mime}: SharedFile): PriceFile {
  return {uri, name, type: mime || UNKNOWN};
}

function isSpreadsheet({name, type}: PriceFile): boolean {
  return name.toLowerCase().endsWith('.xlsx') || type.includes('spreadsheetml');
}

interface TemplateReading {
  /** The rows of all files together. */
  rows: IncomingRow[];
  /** The names of the files that are not the app's own price list. */
  foreign: string[];
}

/** Reads edited price lists on the phone, without the network. */
export async function readTemplates(
  files: readonly PriceFile[],
  readBytes: (uri: string) => Promise<Uint8Array>,
): Promise<TemplateReading> {
  const read = await Promise.all(
    files.map(async file => ({
      name: file.name,
      rows: isSpreadsheet(file) ? readPriceTemplate(await readBytes(file.uri)) : null,
    })),
  );
  const sources = read.flatMap(({rows}, index) => (rows ? {rows, order: index + 1} : []));
  const [first] = sources;
  return {
    rows: first && files.length === 1 ? first.rows : mergeSources(sources),
    foreign: read.flatMap(({name, rows}) => (rows ? [] : name)),
  };
}
