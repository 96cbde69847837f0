import {z} from 'zod';
import {CalendarDate} from '#/content/value-formats';

export const ASSISTANT_MAX_MESSAGES = 60;
export const ASSISTANT_MAX_USER_CHARS = 4000;
export const ASSISTANT_MAX_TOOL_CHARS = 30_000;

const CallId = z.string().min(1).max(128);

export const AssistantToolCallSchema = z.object({
  id: CallId,
  name: z.string().min(1).max(64),
  /** A JSON object as text; a blank text stands for an empty one. */
  arguments: z.string().max(20_000),
});
export type AssistantToolCall = z.infer<typeof AssistantToolCallSchema>;

const ToolCalls = z.array(AssistantToolCallSchema).max(16);

export const AssistantMessageSchema = z.discriminatedUnion('role', [
  z.object({role: z.literal('user'), content: z.string().min(1).max(ASSISTANT_MAX_USER_CHARS)}),
  z.object({
    role: z.literal('assistant'),
    content: z.string().max(20_000).nullable(),
    tool_calls: ToolCalls.optional(),
  }),
  z.object({
    role: z.literal('tool'),
    tool_call_id: CallId,
    content: z.string().max(ASSISTANT_MAX_TOOL_CHARS),
  }),
]);
export type AssistantMessage = z.infer<typeof AssistantMessageSchema>;

export const AssistantRequestSchema = z.object({
  messages: z.array(AssistantMessageSchema).min(1).max(ASSISTANT_MAX_MESSAGES),
  /** Absent in the first request of a turn. */
  turn_token: z.string().max(512).optional(),
  today: CalendarDate,
});
export type AssistantRequest = z.infer<typeof AssistantRequestSchema>;

export const AssistantResponseSchema = z.object({
  turn_token: z.string().min(1).max(512),
  reply: z.discriminatedUnion('kind', [
    z.object({kind: z.literal('text'), text: z.string()}),
    z.object({kind: z.literal('tool_calls'), calls: ToolCalls.min(1), text: z.string().nullish()}),
  ]),
});
export type AssistantResponse = z.infer<typeof AssistantResponseSchema>;
