/*
 * Ties each task given to the language model to the Zod schema its answer must pass. The map of
 * schemas is the single source: the union of task names and the runtime list are both derived from
 * it, so a new entry extends all three. Most schemas come from the neighbouring format files; the
 * one for sorting feedback is built here.
 */
import {z} from 'zod';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {PriceImportLlmResultSchema} from './price-import';
import {ReceiptMatchResultSchema, ReceiptResultSchema, VoiceReceiptLlmSchema} from './receipts';
import {
  ReportCommandResultSchema,
  ReportTextResultSchema,
  TemplateMapResultSchema,
} from './reports';
import {AssistantVoiceResultSchema, SpecialtyResultSchema, VoicePricesResultSchema} from './voice';

/**
 * An item can't be of the kind "praise", though a letter in the results can.
 */
export const FeedbackTriageNewItemSchema = z.object({
  ref: z.string(),
  kind: z.enum(['bug', 'wish', 'question', 'other']),
  title: z.string(),
  summary: z.string(),
});

/** The users' letters, sorted into items old and new. */
export const FeedbackTriageResultSchema = z.object({
  new_items: z.array(FeedbackTriageNewItemSchema).max(50),
  results: z
    .array(
      z.object({
        n: z.int().min(1),
        kind: z.enum(['bug', 'wish', 'question', 'praise', 'other']),
        spam: z.boolean(),
        item_id: z.int().nullable(),
        new_item_ref: z.string().nullable(),
      }),
    )
    .max(50),
});

/** What the model must answer to each of its tasks. */
export const LLM_OUTPUT_SCHEMAS = {
  voice_output: VoiceOutputResultSchema,
  voice_prices: VoicePricesResultSchema,
  voice_receipt: VoiceReceiptLlmSchema,
  receipt: ReceiptResultSchema,
  receipt_match: ReceiptMatchResultSchema,
  report_text: ReportTextResultSchema,
  template_map: TemplateMapResultSchema,
  price_import: PriceImportLlmResultSchema,
  report_command: ReportCommandResultSchema,
  specialty: SpecialtyResultSchema,
  assistant_voice: AssistantVoiceResultSchema,
  feedback_triage: FeedbackTriageResultSchema,
};
export type LlmTask = keyof typeof LLM_OUTPUT_SCHEMAS;

/**
 * Object.keys is typed as plain strings, hence the cast. The order is that of the entries in the
 * map.
 */
export const LLM_TASKS = Object.keys(LLM_OUTPUT_SCHEMAS) as readonly LlmTask[];
