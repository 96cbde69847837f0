import type {Bytes} from '../frame/files';
import {Refusal} from '../frame/refusal';

export type Part =
  | {kind: 'text'; text: string}
  | {kind: 'picture' | 'audio' | 'file'; name: string; type: string; bytes: Bytes};

export interface ToolCall {
  /** Empty when the model gave none. */
  id: string;
  name: string;
  /** JSON text, as the model wrote it. */
  arguments: string;
}

/** A message as the model's server wrote it, with reasoning that the model may want to see again. */
export interface OwnMessage {
  content?: unknown;
  tool_calls?: object[] | null;
}

export type Message =
  | {role: 'system'; text: string}
  | {role: 'user'; parts: Part[]}
  | {role: 'assistant'; text: string; toolCalls?: ToolCall[]; own?: OwnMessage}
  | {role: 'tool'; callId: string; text: string};

export interface Tool {
  name: string;
  description: string;
  /** A JSON schema. */
  parameters: object;
}

export interface Question {
  task: string;
  /** The model that turns speech into words. */
  speechName?: string;
  /** How long whoever asks waits for the answer; as long as a phone usually does unless given. */
  waitMs?: number;
  messages: Message[];
  tools?: Tool[];
}

export interface Answer {
  text: string;
  toolCalls: ToolCall[];
  own?: OwnMessage;
}

/** A language model. The stand-in recognises nothing itself. */
export interface Model {
  /** Raises a `Refusal` when the model fails, declines or stays silent. */
  ask(question: Question): Promise<Answer>;
}

/** `raw` is what the model said in place of an answer. */
export function declined(raw: string): Refusal {
  const message =
    'Модель отказалась это разбирать - снимите или скажите иначе либо введите вручную.';
  return new Refusal(422, {code: 'llm_invalid_output', message, raw});
}
