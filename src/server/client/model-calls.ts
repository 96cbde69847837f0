/*
 * Sends audio, photos, files and text to the routes served by the model and returns checked
 * results. Calls with form fields or files go through `upload`, and plain JSON ones through
 * `post`. Both ask for consent before doing anything else, so a new call should be built on one of
 * them.
 */
import type {z} from 'zod';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import type {AssistantRequest} from '#/server/formats/assistant';
import {AssistantResponseSchema} from '#/server/formats/assistant';
import type {PriceImportContext} from '#/server/formats/price-import';
import {PriceImportResultSchema} from '#/server/formats/price-import';
import type {ReceiptContext} from '#/server/formats/receipts';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import type {ReportCommandContext, ReportTextRequest} from '#/server/formats/reports';
import {
  ReportCommandResultSchema,
  ReportTextResultSchema,
  TemplateMapResultSchema,
} from '#/server/formats/reports';
import type {
  SpecialtyContext,
  VoiceOutputContext,
  VoicePricesContext,
} from '#/server/formats/voice';
import {
  AssistantVoiceResultSchema,
  SpecialtyResultSchema,
  VoicePricesResultSchema,
} from '#/server/formats/voice';
import type {FileParts, Pipeline} from './pipeline';
import {partsNamed} from './pipeline';
import {parsed} from './replies';
import type {FileRef} from './requests';
import {postJson} from './requests';

export interface JobOptions {
  /** The team object that the job belongs to: "{space}:{owner's object id}". */
  razuObject?: string;
}

export type TypedOrSpoken = {text: string} | {audio: FileRef};

/**
 * What may go into one multipart request. Parts that are left out are not sent.
 */
interface Upload {
  context?: object;
  text?: string;
  files?: FileParts;
  job?: JobOptions;
  timeoutMs?: number;
}

/** The calls that go to the AI model: without the user's consent none of them sends anything. */
export function modelCalls({ask, postMultipart, requireConsent, docTimeoutMs}: Pipeline) {
  // Being `async`, it reports a missing consent as a rejected promise and not as a throw at the
  // call site.
  async function upload<T>(schema: z.ZodType<T>, path: string, sent: Upload) {
    // Must stay first: without consent, the files are not handed on and no request begins.
    requireConsent();
    const {context, text, files = [], job, timeoutMs} = sent;
    // The context travels as JSON text in a single form field. `text` is compared with undefined,
    // so an empty string is still sent as a field.
    const fields = {
      ...(context && {context: JSON.stringify(context)}),
      ...(text !== undefined && {text}),
    };
    const reply = await postMultipart(path, fields, files, timeoutMs, jobHeader(job));
    return parsed(schema, await reply.json());
  }

  // The JSON counterpart of `upload`: `ask` sends the record and checks the reply, with the job's
  // header added to those of `postJson`.
  async function post<T>(schema: z.ZodType<T>, path: string, record: object, job?: JobOptions) {
    requireConsent();
    return ask(schema, path, postJson(record, jobHeader(job)));
  }

  return {
    voiceOutput: (audio: FileRef, context: VoiceOutputContext, job?: JobOptions) =>
      upload(VoiceOutputResultSchema, '/llm/voice-output', {context, files: {audio}, job}),

    voicePrices: (audio: FileRef, context: VoicePricesContext) =>
      upload(VoicePricesResultSchema, '/llm/voice-prices', {context, files: {audio}}),

    voiceReceipt: (audio: FileRef, context: ReceiptContext, job?: JobOptions) =>
      upload(ReceiptResultSchema, '/llm/voice-receipt', {context, files: {audio}, job}),

    // One photo or a list is accepted: `[photos].flat()` makes `[a]` from `a` and `[b, a]` from
    // `[b, a]`. All of them go under the field name `images`, in the given order, with the longer
    // time limit for documents.
    receipt: (photos: FileRef | readonly FileRef[], context: ReceiptContext, job?: JobOptions) =>
      upload(ReceiptResultSchema, '/llm/receipt', {
        context,
        files: partsNamed('images', [photos].flat()),
        job,
        timeoutMs: docTimeoutMs,
      }),

    receiptFile: (file: FileRef, context: ReceiptContext, job?: JobOptions) =>
      upload(ReceiptResultSchema, '/llm/receipt-file', {
        context,
        files: {file},
        job,
        timeoutMs: docTimeoutMs,
      }),

    // The code's text goes as JSON and no picture is uploaded, so the document time limit is not
    // asked for.
    receiptQr: (qr: string, context: ReceiptContext, job?: JobOptions) =>
      post(ReceiptResultSchema, '/llm/receipt-qr', {qr, context}, job),

    priceImport: (files: readonly FileRef[], context: PriceImportContext) =>
      upload(PriceImportResultSchema, '/llm/price-import', {
        context,
        files: partsNamed('files', files),
        timeoutMs: docTimeoutMs,
      }),

    // Unwraps the reply, so the caller gets the introduction as a plain string.
    reportText: async (request: ReportTextRequest) =>
      (await post(ReportTextResultSchema, '/llm/report-text', request)).intro,

    reportCommand: (input: TypedOrSpoken, context: ReportCommandContext) =>
      upload(ReportCommandResultSchema, '/llm/report-command', {context, ...said(input)}),

    specialty: (input: TypedOrSpoken, context: SpecialtyContext) =>
      upload(SpecialtyResultSchema, '/llm/specialty', {context, ...said(input)}),

    // The recognised text is trimmed: " Сколько?\n" comes back as "Сколько?".
    assistantVoice: async (audio: FileRef) =>
      (
        await upload(AssistantVoiceResultSchema, '/llm/assistant-voice', {files: {audio}})
      ).text.trim(),

    templateMap: (template: FileRef) =>
      upload(TemplateMapResultSchema, '/llm/template-map', {files: {template}}),

    assistant: (request: AssistantRequest) => post(AssistantResponseSchema, '/assistant', request),
  };
}

/**
 * Gives the part of an upload that holds the user's input. The result is spread next to `context`,
 * so a command carries either a `text` field or an `audio` file.
 */
function said(input: TypedOrSpoken): Upload {
  return 'audio' in input ? {files: {audio: input.audio}} : {text: input.text};
}

/**
 * A job without a team object, or with an empty one, adds no header at all.
 */
function jobHeader(job?: JobOptions): Record<string, string> {
  return job?.razuObject ? {'X-Kelo-Razu-Object': job.razuObject} : {};
}
