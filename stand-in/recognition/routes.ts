import {ReceiptContextSchema, ReceiptResultSchema} from '#/server/formats/receipts';
import type {Family} from '../frame/family';
import {pictureType} from '../frame/file-kinds';
import type {Upload} from '../frame/incoming';
import {checked, MIB, parsedJson, readForm} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Part} from '../model/model';
import {recognitionRoute} from './recognise';

const FILE_BYTES = 10 * MIB;
const RECEIPT_PAGES = 8;

export const recognition: Family = {
  routes: [
    recognitionRoute('/llm/receipt', {
      task: 'receipt',
      schema: ReceiptResultSchema,
      maxBytes: (RECEIPT_PAGES + 1) * FILE_BYTES,
      async read(incoming) {
        const form = await readForm(incoming);
        const context = checked(ReceiptContextSchema, parsedJson(form.fields.context, 'context'));
        const pages = await form.uploads('images', {
          min: 1,
          max: RECEIPT_PAGES,
          maxBytes: FILE_BYTES,
        });
        return {context, parts: pages.map(picture)};
      },
      tidy: result => ({...result, source: 'photo'}),
    }),
  ],
};

function picture({name, bytes}: Upload): Part {
  const type = pictureType(bytes);
  if (!type) throw new Refusal(415, 'Фото должно быть в формате JPEG, PNG или WebP.');
  return {kind: 'picture', name, type, bytes};
}
