import type {Handoff} from '#/assistant/handoffs/handoffs';
import {receiptPrefill} from '#/assistant/handoffs/prefill';
import {localDay, parseFiscalQr, toIsoDate} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {
  capturedOn,
  fiscalCode,
  jobContext,
  jobDraft,
  jobFiles,
  jobResult,
  MAX_RECEIPT_PHOTOS,
  namedDay,
} from '#/ledger/jobs/jobs';
import type {ReceiptResult} from '#/server/formats/receipts';
import {isOfReturn, ReceiptResultSchema} from '#/server/formats/receipts';
import type {ReceiptFields} from './read-receipt';

/** What the confirmation starts from. */
export interface OpenedReceipt {
  result: ReceiptResult;
  /** The day that the date field opens with. */
  day: string;
  toldAt?: string;
  /** The day on which a paper was that a model has read. */
  photographed: string | null;
  /** What was read: "voice" is a dictation or the assistant's proposal. */
  from: 'document' | 'package' | 'pdf' | 'voice';
  objectId: string | null;
  /** The photos or the PDF; a recording is not among them. */
  files: readonly string[];
  /** The goods seem to have gone back to the shop. */
  isReturn: boolean;
  draft: ReceiptDraft | null;
}

/** What the user has corrected so far; the job keeps it until it is booked, discarded or read anew. */
interface ReceiptDraft {
  fields: ReceiptFields;
  savedAt: string;
}

const isReceiptFields = (stored: unknown): stored is ReceiptFields =>
  Array.isArray((stored as Partial<ReceiptFields>).lines);

/** Null unless the job holds a recognised purchase. */
export function openJobReceipt(job: Job | null): OpenedReceipt | null {
  const context = job && jobContext(job);
  if (!job || !context || context.kind === 'voice_output') return null;
  const {data: result} = ReceiptResultSchema.safeParse(jobResult(job));
  if (!result) return null;
  // Of one that was booked nothing is left to go on with.
  const fields = job.deleted_at ? null : jobDraft(job, isReceiptFields);
  const code = fiscalCode(job);
  const start = {
    result,
    isReturn: Boolean(code && parseFiscalQr(code)?.isReturn) || isOfReturn(result),
    // A till has the new day from midnight on.
    day: namedDay(result.doc_date ?? capturedOn(job), localDay(job.created_at)),
    toldAt: job.created_at,
    photographed: result.source === 'fns' || context.kind !== 'receipt' ? null : capturedOn(job),
    objectId: context.object_id,
    draft: fields && {fields, savedAt: job.updated_at},
  };
  if (context.kind === 'voice_receipt') return {...start, from: 'voice', files: []};
  const isPackage = (context.ctx as {mode?: unknown} | null)?.mode === 'package';
  const from = context.file ?? (isPackage ? 'package' : 'document');
  return {...start, from, files: jobFiles(job)};
}

export function openProposedReceipt(proposal: Handoff<'receipt'>): OpenedReceipt {
  const {objectId} = proposal;
  const result = receiptPrefill(proposal);
  const day = namedDay(result.doc_date, toIsoDate(new Date()));
  const none = {photographed: null, files: [], isReturn: false, draft: null};
  return {result, day, from: 'voice', objectId, ...none};
}

export function takesFurtherPhoto({from, result, files}: OpenedReceipt): boolean {
  const isPhotographed = (from === 'document' || from === 'package') && result.source !== 'fns';
  return isPhotographed && files.length < MAX_RECEIPT_PHOTOS;
}
