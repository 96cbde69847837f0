/*
 * Serves the recognition routes, which turn recordings, pictures, documents and typed text into
 * structured data. An entry joins a task with a way to read the request into parts for the model,
 * and may tidy the model's reading before it is sent. Tidying overrules the model where it has no
 * say: the price of a work, the source of a receipt, the presets on offer.
 */
import {DOCUMENT_ANSWER_MS} from '#/server/client/waits';
import {PriceImportContextSchema} from '#/server/formats/price-import';
import type {ReceiptContext} from '#/server/formats/receipts';
import {ReceiptContextSchema} from '#/server/formats/receipts';
import type {VoiceOutputContext} from '#/server/formats/voice';
import {
  SpecialtyContextSchema,
  VoiceOutputContextSchema,
  VoicePricesContextSchema,
} from '#/server/formats/voice';
import type {Family} from '../frame/family';
import type {Form} from '../frame/incoming';
import {readForm} from '../frame/incoming';
import {PRICE_IMPORT, readPriceFiles} from './price-files';
import type {Reading} from './recognise';
import {recognitionRoute} from './recognise';
import {
  contextOf,
  formWith,
  pdf,
  picture,
  roomFor,
  spoken,
  typedOrSpoken,
  uploads,
} from './uploads';

/**
 * Limits both the count of uploads and the size of the request, which is (8 + 1) × 10 MiB = 90
 * MiB. That maxBytes must stand after the spread of formWith, whose own value has room for one
 * file only.
 */
const RECEIPT_PAGES = 8;

export const recognition: Family = {
  routes: [
    recognitionRoute('/llm/voice-output', {
      task: 'voice_output',
      ...formWith(VoiceOutputContextSchema, spoken),
      tidy: (reading, {context}) => priced(reading, context),
    }),
    recognitionRoute('/llm/voice-prices', {
      task: 'voice_prices',
      ...formWith(VoicePricesContextSchema, spoken),
    }),
    recognitionRoute('/llm/voice-receipt', {
      task: 'voice_receipt',
      ...formWith(ReceiptContextSchema, spoken),
      tidy: reading => ({...reading, source: 'voice'}),
    }),
    recognitionRoute('/llm/receipt', {
      task: 'receipt',
      ...formWith(ReceiptContextSchema, receiptPages),
      maxBytes: roomFor(RECEIPT_PAGES),
      waitMs: DOCUMENT_ANSWER_MS,
      tidy: (reading, {context}) => photographed(reading, context),
    }),
    recognitionRoute('/llm/receipt-file', {
      task: 'receipt',
      ...formWith(ReceiptContextSchema, async form => (await uploads(form, 'file')).map(pdf)),
      waitMs: DOCUMENT_ANSWER_MS,
      tidy: (reading, {context}) => photographed(reading, context),
    }),
    recognitionRoute('/llm/price-import', {
      ...PRICE_IMPORT,
      // Stands after the spread, so it wins over a read from there.
      async read(incoming) {
        const form = await readForm(incoming);
        return readPriceFiles(form, contextOf(form, PriceImportContextSchema));
      },
    }),
    recognitionRoute('/llm/specialty', {
      task: 'specialty',
      ...formWith(SpecialtyContextSchema, typedOrSpoken),
      // Keys that the context didn't offer are dropped; the rest keep the model's order.
      tidy: (reading, {context}) => ({
        ...reading,
        presets: reading.presets.filter(key => context.presets.some(own => own.key === key)),
      }),
    }),
    recognitionRoute('/llm/assistant-voice', {
      task: 'assistant_voice',
      maxBytes: roomFor(1),
      // No context is read here, so the parts are all that the model gets from the request.
      read: async incoming => ({parts: await spoken(await readForm(incoming))}),
      // The chat reads a 409 as a broken conversation.
      statusWithoutModel: 503,
    }),
  ],
};

async function receiptPages(form: Form) {
  return (await uploads(form, 'images', RECEIPT_PAGES)).map(picture);
}

/** No price is the model's own. `amount` stays: it holds what was told for all of a work. */
function priced(reading: Reading<'voice_output'>, {works}: VoiceOutputContext) {
  // The listed price wins even when it is 0, for ?? passes on only null and undefined. A match to
  // an unknown work counts as none.
  const items = reading.items.map(item => ({
    ...item,
    price: works.find(({id}) => id === item.work_match)?.price ?? item.spoken_price ?? 0,
  }));
  return {...reading, items};
}

function photographed(reading: Reading<'receipt'>, {mode}: ReceiptContext) {
  const receipt = {...reading, source: 'photo'};
  if (mode !== 'package') return receipt;
  const items = reading.items.map(item => ({...item, price: 0, amount: 0}));
  // The total becomes null, not 0: a package states no sum.
  return {...receipt, total: null, items};
}
