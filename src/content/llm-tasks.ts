/*
 * Validates the config that assigns a model and a prompt file to each task. The shape is checked
 * first, and the prompt files are looked up only once the shape holds, through a callback from the
 * caller. Either stage throws one ContentValidationError that carries its list of problems.
 */
import {z} from 'zod';
import {ContentValidationError} from './content-validation-error';
import {issueTexts} from './pack-formats';
import {VersionSchema} from './preset-format';

/**
 * Both patterns cover the whole string. `vendor/model-1.5:free` passes, while an upper-case letter
 * or a second slash fails. A prompt sits directly in `prompts/`, so `prompts/a/b.md` is refused.
 */
export const LlmTaskConfigSchema = z.object({
  model: z.string().regex(/^[a-z0-9-]+\/[a-z0-9._:-]+$/, 'имя модели OpenRouter вида vendor/model'),
  prompt: z.string().regex(/^prompts\/[a-z0-9_-]+\.md$/),
  temperature: z.number().min(0).max(2).optional(),
  max_tokens: z.int().min(64).max(32_000).optional(),
  stt_model: z.string().optional(),
  reasoning: z.boolean().optional(),
});

export const LlmTasksSchema = z.object({
  version: VersionSchema,
  tasks: z.object({
    voice_output: LlmTaskConfigSchema,
    voice_prices: LlmTaskConfigSchema,
    voice_receipt: LlmTaskConfigSchema,
    receipt: LlmTaskConfigSchema,
    receipt_match: LlmTaskConfigSchema,
    report_text: LlmTaskConfigSchema,
    template_map: LlmTaskConfigSchema,
    price_import: LlmTaskConfigSchema,
    assistant: LlmTaskConfigSchema.optional(),
    report_command: LlmTaskConfigSchema.optional(),
    specialty: LlmTaskConfigSchema.optional(),
    assistant_voice: LlmTaskConfigSchema.optional(),
    feedback_triage: LlmTaskConfigSchema.optional(),
  }),
});
type LlmTasks = z.infer<typeof LlmTasksSchema>;

/** Checks which model and prompt serve each recognition task, and that the prompts exist. */
export function parseLlmTasks(config: unknown, fileExists: (path: string) => boolean): LlmTasks {
  const parsed = LlmTasksSchema.safeParse(config);
  if (!parsed.success) {
    throw new ContentValidationError(issueTexts(parsed.error).map(issue => `llm_tasks ${issue}`));
  }
  // Missing files are gathered before throwing, so one run names them all. An optional task left
  // out of the config has no entry here and needs no prompt.
  const problems = Object.entries(parsed.data.tasks)
    .filter(([, task]) => !fileExists(task.prompt))
    .map(([name, task]) => `llm_tasks ${name}: нет файла ${task.prompt}`);
  if (problems.length > 0) throw new ContentValidationError(problems);
  return parsed.data;
}
