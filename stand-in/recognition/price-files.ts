import type {PriceImportContext} from '#/server/formats/price-import';
import type {Form} from '../frame/incoming';
import type {Reading} from './recognise';
import {words} from './recognise';
import {anyDocument, roomFor, uploads} from './uploads';

const MOST_FILES = 10;

type AskedPrices = Awaited<ReturnType<typeof readPriceFiles>>;

/** What the files from a phone and those from a computer have in common. */
export const PRICE_IMPORT = {
  task: 'price_import',
  maxBytes: roomFor(MOST_FILES),
  tidy: (reading: Reading<'price_import'>, {files}: AskedPrices) => ({
    ...reading,
    works: reading.works.map(work => ({...work, src: work.src.filter(n => n <= files.length)})),
    files,
  }),
} as const;

export async function readPriceFiles(form: Form, context: PriceImportContext) {
  const sent = await uploads(form, 'files', MOST_FILES);
  return {
    context,
    files: sent.map(({name}, index) => ({n: index + 1, name})),
    parts: sent.flatMap((file, index) => [
      words(`Файл ${index + 1}: ${file.name}`),
      anyDocument(file),
    ]),
  };
}
