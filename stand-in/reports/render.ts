/*
 * Two routes take forms with spreadsheets. One reads the JSON payload and answers with the bytes
 * of a finished workbook, made either in the fixed layout or by filling the blank uploaded with
 * the form. The other opens an uploaded blank, passes its text to a recognition task and checks
 * the sheet named in the mapping that comes back.
 */
import {z} from 'zod';
import {ReportMappingSchema} from '#/content/report-templates';
import {XLSX_TYPE} from '#/reports/documents/workbook/xlsx-type';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import type {Form} from '../frame/incoming';
import {checked, parsedJson, readForm} from '../frame/incoming';
import {recognitionRoute, words} from '../recognition/recognise';
import {roomFor, uploads} from '../recognition/uploads';
import {filledBlank} from './blank-filling';
import {blankText, openBlank} from './blank-workbook';
import {SentModelSchema} from './model';
import {standardSheet} from './standard-sheet';

const StandardPayload = z.object({model: SentModelSchema});
const BlankPayload = StandardPayload.extend({mapping: ReportMappingSchema});

/** Reports as spreadsheets. Neither a report nor a blank is kept. */
export const reportSheets: Family = {
  routes: [
    route('POST /report/render', {
      access: 'device',
      maxBytes: roomFor(1),
      // The workbook is made while the form is read, so a bad payload fails here and `answer` just
      // wraps finished bytes.
      read: async incoming => new Uint8Array(await rendered(await readForm(incoming))),
      answer: (_call, bytes) => new Response(bytes, {headers: {'Content-Type': XLSX_TYPE}}),
    }),
    recognitionRoute('/llm/template-map', {
      task: 'template_map',
      maxBytes: roomFor(1),
      async read(incoming) {
        const workbook = await openBlank(await uploadedBlank(await readForm(incoming)));
        // The open workbook goes along with the parts, so `tidy` can look up its sheets without
        // opening the blank again.
        return {parts: [words(blankText(workbook))], workbook};
      },
      tidy(reading, {workbook}) {
        if (!workbook.sheet(reading.mapping.sheet)) throw new Error('The blank has no such sheet.');
        return reading;
      },
    }),
  ],
};

async function rendered(form: Form): Promise<Uint8Array> {
  const payload = parsedJson(form.fields.payload, 'payload');
  // Any key but 'standard', or none at all, needs a mapping in the payload and a file under
  // 'template'.
  if (form.fields.template_key === 'standard') {
    return standardSheet(checked(StandardPayload, payload).model);
  }
  const {model, mapping} = checked(BlankPayload, payload);
  return filledBlank(await uploadedBlank(form), mapping, model);
}

async function uploadedBlank(form: Form): Promise<Uint8Array> {
  const [blank] = await uploads(form, 'template');
  return blank!.bytes;
}
