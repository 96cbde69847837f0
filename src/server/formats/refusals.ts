import {z} from 'zod';
import {CalendarDate} from '#/content/value-formats';

export const QUOTA_CATEGORIES = [
  'voice',
  'receipt',
  'report_text',
  'template',
  'onboarding',
  'link',
  'excel',
  'import',
  'assistant',
] as const;

/** The body of a 402. */
export const QuotaExceededSchema = z.object({
  detail: z.object({
    code: z.enum(['quota_exceeded', 'daily_cost_cap']),
    category: z.enum(QUOTA_CATEGORIES).nullable(),
    remaining: z.int().min(0),
    resets_at: CalendarDate,
    message: z.string(),
  }),
});

/** The body of a 422 for an answer of the model that fails its schema. */
export const LlmInvalidOutputSchema = z.object({
  detail: z.object({code: z.literal('llm_invalid_output'), message: z.string(), raw: z.string()}),
});
