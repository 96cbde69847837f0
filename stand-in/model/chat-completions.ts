import {setTimeout as sleep} from 'node:timers/promises';
import {z} from 'zod';
import {ANSWER_MS} from '#/server/client/waits';
import {Refusal} from '../frame/refusal';
import type {Answer, Model, Question} from './model';
import {declined} from './model';
import {wireMessages, wireTool} from './wire';

/** The phone should hear from us before it gives up. */
const HEAD_START_MS = 10_000;
const LONGEST_TOLD = 1000;
/** Refusals that pass by themselves. All others with a 4 mean that the model isn't set up for the call. */
const PASSING = [408, 425, 429];

export interface ModelSettings {
  /** The address that "/chat/completions" follows. */
  url: string;
  name: string;
  key?: string;
  /** Holds over the one that a task names. */
  speechName?: string;
  /** Shows whoever runs the server why the model gave no answer. */
  tell: (text: string) => void;
}

const ToolCallSchema = z.looseObject({
  id: z.string().nullish(),
  function: z.object({name: z.string(), arguments: z.string()}),
});
const ContentSchema = z.union([z.string(), z.array(z.looseObject({type: z.string()}))]);
const ChoiceSchema = z.object({
  finish_reason: z.string().nullish(),
  message: z.looseObject({
    content: ContentSchema.nullish(),
    refusal: z.string().nullish(),
    tool_calls: z.array(ToolCallSchema).nullish(),
  }),
});
const CompletionSchema = z.object({choices: z.tuple([ChoiceSchema], z.unknown())});
const TranscriptionSchema = z.object({text: z.string()});

/** Null where the environment names no model. */
export function modelOfEnvironment(
  env: Record<string, string | undefined>,
  tell: ModelSettings['tell'],
): Model | null {
  const {MODEL_URL: url, MODEL_NAME: name, MODEL_KEY: key, MODEL_STT_NAME: speechName} = env;
  if (!url && !name) return null;
  if (!url || !name) throw new Error('A model needs both MODEL_URL and MODEL_NAME.');
  return chatCompletionsModel({url, name, key, speechName, tell});
}

export function chatCompletionsModel(settings: ModelSettings): Model {
  return {ask: question => new Exchange(settings, question).complete()};
}

/** The calls that one question takes, under one deadline. */
class Exchange {
  private readonly endsAt: number;
  private readonly deadline: AbortSignal;

  constructor(
    private readonly settings: ModelSettings,
    private readonly question: Question,
  ) {
    const timeoutMs = (question.waitMs ?? ANSWER_MS) - HEAD_START_MS;
    this.endsAt = Date.now() + timeoutMs;
    this.deadline = AbortSignal.timeout(timeoutMs);
  }

  /** No limit and no temperature go along: reasoning models refuse them. */
  async complete(): Promise<Answer> {
    const {messages, tools} = this.question;
    const request = {
      model: this.settings.name,
      messages: await wireMessages(messages, this.transcribe),
      tools: tools?.length ? tools.map(wireTool) : undefined,
    };
    const {choices} = await this.post(
      '/chat/completions',
      JSON.stringify(request),
      CompletionSchema,
    );
    const {message: own, finish_reason} = choices[0];
    if (own.refusal || finish_reason === 'content_filter') throw declined(own.refusal ?? '');
    return {
      text: withoutThoughts(own.content ?? ''),
      toolCalls: (own.tool_calls ?? []).map(call => ({id: call.id ?? '', ...call.function})),
      own,
    };
  }

  private readonly transcribe = async (clip: File): Promise<string> => {
    const form = new FormData();
    form.append(
      'model',
      this.settings.speechName || this.question.speechName || this.settings.name,
    );
    form.append('file', clip);
    const {text} = await this.post('/audio/transcriptions', form, TranscriptionSchema);
    if (!text.trim()) throw new Refusal(422, 'В записи не слышно слов. Надиктуйте ещё раз.');
    return text;
  };

  private async post<T>(path: string, body: string | FormData, schema: z.ZodType<T>): Promise<T> {
    const {status, waitMs, text} = await this.send(path, body);
    if (status === 429 && Date.now() + waitMs < this.endsAt) {
      await sleep(waitMs);
      return this.post(path, body, schema);
    }
    const isDone = status >= 200 && status < 300;
    const answer = isDone ? schema.safeParse(parsedOr(null, text)).data : undefined;
    if (answer !== undefined) return answer;

    this.settings.tell(`The model answered ${path} with ${status}: ${this.tellable(text)}`);
    if (status >= 400 && status < 500 && !PASSING.includes(status)) {
      const message = `Модель на сервере настроена неверно: она отклонила запрос (${status}).`;
      // Neither 401 nor 409, which say something of the phone itself.
      throw new Refusal(424, message);
    }
    throw silence(isDone ? 'непонятный ответ' : `ошибка ${status}`);
  }

  private async send(path: string, body: string | FormData) {
    const {url, key} = this.settings;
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
      const waitMs = waitNamed(reply.headers.get('Retry-After'));
      return {status: reply.status, waitMs, text: await reply.text()};
    } catch {
      throw silence(this.deadline.aborted ? 'время вышло' : 'нет связи');
    }
  }

  /** Read first, so that no escaped letter hides the key. */
  private tellable(text: string): string {
    const {key} = this.settings;
    const words = JSON.stringify(parsedOr(text, text));
    return (key ? words.replaceAll(key, '…') : words).slice(0, LONGEST_TOLD);
  }
}

function silence(trouble: string): Refusal {
  return new Refusal(502, `Модель распознавания не ответила: ${trouble}.`);
}

function parsedOr(otherwise: unknown, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return otherwise;
  }
}

/** Seconds or a moment; for ever where there is none. */
function waitNamed(header: string | null): number {
  const seconds = Number(header ?? NaN);
  const waitMs = Number.isNaN(seconds) ? Date.parse(header ?? '') - Date.now() : seconds * 1000;
  return Number.isNaN(waitMs) ? Infinity : Math.max(waitMs, 1000);
}

/** They stand in parts of their own, or between marks, of which the server may have said the first. */
function withoutThoughts(content: z.infer<typeof ContentSchema>): string {
  const text =
    typeof content === 'string'
      ? content
      : content
          .map(({type, text}) => (type === 'text' && typeof text === 'string' ? text : ''))
          .join('');
  return text.replace(/<think>[^]*?<\/think>/g, '').replace(/^[^]*<\/think>/, '');
}
