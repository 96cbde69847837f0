import {z} from 'zod';
import {Refusal} from '../frame/refusal';
import type {Answer, Message, Model, Part, Question} from './model';

/** The phone gives up after 90 seconds, and should hear from us before that. */
const TIMEOUT_MS = 80_000;

export interface ModelSettings {
  /** The address that "/chat/completions" follows. */
  url: string;
  name: string;
  key?: string;
  /** Holds over the one that a task names. */
  speechName?: string;
  timeoutMs?: number;
}

const ToolCallSchema = z.object({
  id: z.string().nullish(),
  function: z.object({name: z.string(), arguments: z.string()}),
});
const ChoiceSchema = z.object({
  message: z.object({content: z.string().nullish(), tool_calls: z.array(ToolCallSchema).nullish()}),
});
const CompletionSchema = z.object({choices: z.tuple([ChoiceSchema], z.unknown())});
const TranscriptionSchema = z.object({text: z.string()});

/** Null where the environment names no model. */
export function modelOfEnvironment(env: Record<string, string | undefined>): Model | null {
  const {MODEL_URL: url, MODEL_NAME: name, MODEL_KEY: key, MODEL_STT_NAME: speechName} = env;
  if (!url && !name) return null;
  if (!url || !name) throw new Error('A model needs both MODEL_URL and MODEL_NAME.');
  return chatCompletionsModel({url, name, key, speechName});
}

export function chatCompletionsModel(settings: ModelSettings): Model {
  return {ask: question => new Exchange(settingsFor(question, settings)).complete(question)};
}

function settingsFor({tuning}: Question, settings: ModelSettings): ModelSettings {
  return {...settings, speechName: settings.speechName || tuning?.speechName};
}

/** The calls that one question takes, under one deadline. */
class Exchange {
  private readonly deadline: AbortSignal;

  constructor(private readonly settings: ModelSettings) {
    this.deadline = AbortSignal.timeout(settings.timeoutMs ?? TIMEOUT_MS);
  }

  async complete({messages, tools, tuning}: Question): Promise<Answer> {
    const request = {
      model: this.settings.name,
      temperature: tuning?.temperature,
      max_tokens: tuning?.maxTokens,
      messages: await Promise.all(messages.map(message => this.wireMessage(message))),
      tools: tools?.length ? tools.map(tool => ({type: 'function', function: tool})) : undefined,
    };
    const {choices} = await this.post(
      '/chat/completions',
      JSON.stringify(request),
      CompletionSchema,
    );
    const {content, tool_calls} = choices[0].message;
    return {
      text: content ?? '',
      toolCalls: (tool_calls ?? []).map(call => ({id: call.id ?? '', ...call.function})),
    };
  }

  private async wireMessage(message: Message): Promise<object> {
    const {role} = message;
    switch (role) {
      case 'system':
        return {role, content: message.text};
      case 'user':
        return {role, content: await Promise.all(message.parts.map(part => this.wirePart(part)))};
      case 'assistant': {
        const calls = message.toolCalls?.map(({id, ...call}) => ({
          id,
          type: 'function',
          function: call,
        }));
        return {role, content: message.text, tool_calls: calls?.length ? calls : undefined};
      }
      case 'tool':
        return {role, tool_call_id: message.callId, content: message.text};
    }
  }

  private async wirePart(part: Part): Promise<object> {
    if (part.kind === 'text') return {type: 'text', text: part.text};
    const {kind, name, type, bytes} = part;
    if (kind === 'audio') {
      // Chat completions take none of the formats in which phones record.
      return {type: 'text', text: await this.transcribe(new File([bytes], name, {type}))};
    }
    const url = `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
    return kind === 'picture'
      ? {type: 'image_url', image_url: {url}}
      : {type: 'file', file: {filename: name, file_data: url}};
  }

  private async transcribe(clip: File): Promise<string> {
    const form = new FormData();
    form.append('model', this.settings.speechName || this.settings.name);
    form.append('file', clip);
    return (await this.post('/audio/transcriptions', form, TranscriptionSchema)).text;
  }

  /** Neither the provider's words nor an error's go any further: both can quote the key. */
  private async post<T>(path: string, body: string | FormData, schema: z.ZodType<T>): Promise<T> {
    const {url, key} = this.settings;
    let trouble = 'нет связи';
    try {
      const reply = await fetch(url.replace(/\/$/, '') + path, {
        method: 'POST',
        headers: {
          ...(typeof body === 'string' && {'Content-Type': 'application/json'}),
          ...(key && {Authorization: `Bearer ${key}`}),
        },
        body,
        signal: this.deadline,
      });
      trouble = reply.ok ? 'непонятный ответ' : `ошибка ${reply.status}`;
      const text = await reply.text();
      if (reply.ok) return schema.parse(JSON.parse(text));
    } catch {
      if (this.deadline.aborted) trouble = 'время вышло';
    }
    throw new Refusal(502, `Модель распознавания не ответила: ${trouble}.`);
  }
}
