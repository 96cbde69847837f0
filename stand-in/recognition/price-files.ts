/*
 * Turns uploaded price lists into questions for the model. Files from a phone become one question
 * with all their parts, while those from a browser are split by readWholePrices into pieces, asked
 * one by one and joined by PriceReading. Both paths build their questions with askedPrices and
 * share the settings in PRICE_IMPORT.
 */
import {pdfPieces} from '#/recognition/prices/reading/pdf-pieces';
import {PriceReading} from '#/recognition/prices/reading/price-reading';
import {textPieces} from '#/recognition/prices/reading/text-pieces';
import {DOCUMENT_ANSWER_MS} from '#/server/client/waits';
import type {PriceImportContext, PriceImportResult} from '#/server/formats/price-import';
import {isPdf, pictureType} from '../frame/file-kinds';
import type {Form, Upload} from '../frame/incoming';
import type {Model, Part} from '../model/model';
import {tablesIn} from './document-text';
import type {Reading} from './recognise';
import {recogniser, words} from './recognise';
import {anyDocument, pdf, picture, roomFor, uploads} from './uploads';

const MOST_FILES = 10;

type AskedPrices = ReturnType<typeof askedPrices>;

/** What the files from a phone and those from a computer have in common. */
export const PRICE_IMPORT = {
  task: 'price_import',
  maxBytes: roomFor(MOST_FILES),
  waitMs: DOCUMENT_ANSWER_MS,
  // The model may name a file that wasn't sent: with two files, a `src` of [1, 3] becomes [1].
  tidy: (reading: Reading<'price_import'>, {files}: AskedPrices) => ({
    ...reading,
    works: reading.works.map(work => ({...work, src: work.src.filter(n => n <= files.length)})),
    files,
  }),
} as const;

const recognise = recogniser(PRICE_IMPORT);

export async function readPriceFiles(form: Form, context: PriceImportContext) {
  const sent = await uploads(form, 'files', MOST_FILES);
  return askedPrices(
    context,
    sent.map(file => ({name: file.name, part: anyDocument(file)})),
  );
}

function askedPrices(context: PriceImportContext, documents: {name: string; part: Part}[]) {
  return {
    context,
    files: documents.map(({name}, index) => ({n: index + 1, name})),
    parts: documents.flatMap(({name, part}, index) => [words(`Файл ${index + 1}: ${name}`), part]),
  };
}

/** A browser sends its files whole, so that they are taken to pieces here as phones do it. */
export async function readWholePrices(model: Model, form: Form, context: PriceImportContext) {
  const sent = await uploads(form, 'files', MOST_FILES);
  // All files are split before the first question, so one unreadable file refuses the whole upload
  // without asking the model.
  const parts = await Promise.all(sent.map(partsOf));
  // Each piece is asked about as if it were the only file, number 1; its real number travels in
  // `source`.
  const pieces = sent.flatMap(({name}, index) =>
    parts[index]!.map(part => ({
      source: index + 1,
      content: askedPrices(context, [{name, part}]),
    })),
  );
  const reading = new PriceReading(pieces);
  await reading.read({
    ask: asked => recognise(model, asked) as Promise<PriceImportResult>,
    // A piece that fails is asked about once more, and a second failure stops.
    after: (_error, {tries}) => (tries === 1 ? 'again' : 'stop'),
  });
  // Comes last in the spread, so the list names the files as uploaded, numbered from 1, and not
  // the pieces.
  return {...reading.result(), files: sent.map(({name}, index) => ({n: index + 1, name}))};
}

async function partsOf(file: Upload): Promise<Part[]> {
  // The bytes decide, not the name. What is neither a picture nor a PDF goes to tablesIn, which
  // refuses what it can't read.
  if (pictureType(file.bytes)) return [picture(file)];
  if (!isPdf(file.bytes)) return textPieces(tablesIn(file)).map(words);
  const pieces = await pdfPieces(file.bytes);
  return pieces.map(piece => pdf({...file, bytes: new Uint8Array(piece)}));
}
