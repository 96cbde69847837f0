/*
 * Runs a chat-completions and transcription server on a local port and checks each request
 * strictly before answering. A request must carry the test's key, match the schemas below, keep
 * its messages in order and return the model's earlier reasoning unchanged. Only then is it
 * recorded and given the next scripted saying. Tests queue sayings and read the recorded requests
 * on the returned model, and hand the environment to the code that calls it.
 */
import {createServer} from 'node:http';
import {getRequestListener} from '@hono/node-server';
import {onTestFinished} from 'vitest';
import {z} from 'zod';
import {listen} from '../../stand-in/http/origin';

export const MODEL_KEY = 'key-of-the-test';
export const MODEL_NAME = 'reader';
const SPEECH_NAME = 'listener';

const Text = z.string().trim().min(1);
const FunctionName = z.string().regex(/^[\w-]{1,64}$/);
/**
 * Matches a whole data URL of one of the given types. The payload needs at least one character,
 * and nothing may follow the padding.
 */
const dataOf = (types: string) =>
  z.string().regex(new RegExp(`^data:(${types});base64,[\\w+/]+=*$`));

const UserPart = z.discriminatedUnion('type', [
  z.strictObject({type: z.literal('text'), text: Text}),
  z.strictObject({
    type: z.literal('image_url'),
    image_url: z.strictObject({url: dataOf('image/(png|jpeg|webp)')}),
  }),
  z.strictObject({
    type: z.literal('file'),
    file: z.strictObject({filename: Text, file_data: dataOf('application/pdf')}),
  }),
]);

/**
 * The arguments travel as a string that holds a JSON object: `{}` passes as text, while `[]` or an
 * empty text is refused.
 */
const ToolCall = z.strictObject({
  id: Text,
  type: z.literal('function'),
  function: z.strictObject({name: FunctionName, arguments: z.string().refine(isJsonRecord)}),
  extra_content: z.record(z.string(), z.unknown()).optional(),
});
type ToolCall = z.infer<typeof ToolCall>;

/**
 * An assistant message may leave out its content or send null, but then it must have tool calls;
 * with neither, the refinement yields undefined and fails.
 */
const Message = z.discriminatedUnion('role', [
  z.strictObject({role: z.literal('system'), content: Text}),
  z.strictObject({role: z.literal('user'), content: z.union([Text, z.array(UserPart).min(1)])}),
  z
    .strictObject({
      role: z.literal('assistant'),
      content: z.union([Text, z.array(z.looseObject({type: Text})).min(1)]).nullish(),
      reasoning_content: Text.optional(),
      tool_calls: z.array(ToolCall).min(1).optional(),
    })
    .refine(({content, tool_calls}) => content ?? tool_calls),
  z.strictObject({role: z.literal('tool'), tool_call_id: Text, content: Text}),
]);
type Message = z.infer<typeof Message>;

/** The words of JSON Schema that every server knows. */
const PlainSchema = z.strictObject({
  type: z.enum(['object', 'array', 'string', 'number', 'integer', 'boolean', 'null']).optional(),
  description: z.string().optional(),
  enum: z.array(z.string()).optional(),
  required: z.array(z.string()).optional(),
  pattern: z.string().optional(),
  ...Object.fromEntries(
    ['minimum', 'maximum', 'minLength', 'maxLength', 'minItems', 'maxItems'].map(limit => [
      limit,
      z.number().optional(),
    ]),
  ),
  // The schema contains itself, so these three are getters: a plain property would read
  // `PlainSchema` before it is initialised. The written return type keeps TypeScript from
  // inferring the type in a circle.
  get properties(): z.ZodType {
    return z.record(z.string(), PlainSchema).optional();
  },
  get items(): z.ZodType {
    return PlainSchema.optional();
  },
  get anyOf(): z.ZodType {
    return z.array(PlainSchema).optional();
  },
});

const Tool = z.strictObject({
  type: z.literal('function'),
  function: z.strictObject({name: FunctionName, description: Text, parameters: PlainSchema}),
});

/** What every model takes: a reasoning model refuses `temperature`, and `max_tokens` is out of date. */
const ChatRequest = z.strictObject({
  model: z.literal(MODEL_NAME),
  messages: z.array(Message).refine(isInOrder, 'The roles of the messages are out of order.'),
  tools: z.array(Tool).min(1).optional(),
});
type ChatRequest = z.infer<typeof ChatRequest>;

/**
 * The file's name must end in a known extension in lower case, so `clip.m4a` passes and `clip.M4A`
 * does not. An empty file is refused, and so is any further field.
 */
const Speech = z.strictObject({
  model: z.literal(SPEECH_NAME),
  file: z.file().refine(({name, size}) => size > 0 && /\.(m4a|mp3|mp4|ogg|wav|webm)$/.test(name)),
});

/** A message of the model. */
interface Said {
  content?: unknown;
  reasoning_content?: string;
  tool_calls?: {function: object; extra_content?: object}[];
}
/** What the model says: its content, a whole message, or a reply of another kind. */
type Saying = string | Said | (() => Response | Promise<Response>);

/** A small server of the chat-completions interface that refuses whatever a published one refuses. */
export async function strictModel() {
  const model = new StrictModel();
  // By default the adapter replaces the global Request and Response, which the rest of the test
  // process uses too.
  const answer = getRequestListener(request => model.receive(request), {
    overrideGlobalObjects: false,
  });
  const {url, stop} = await listen(
    createServer((request, response) => void answer(request, response)),
    0,
  );
  onTestFinished(stop);
  const environment = {
    MODEL_URL: `${url}/v1/`,
    MODEL_NAME,
    MODEL_KEY,
    MODEL_STT_NAME: SPEECH_NAME,
  };
  return {model, environment};
}

class StrictModel {
  /** Those that were well-formed. */
  readonly requests: ChatRequest[] = [];
  /**
   * The transcription returned for each accepted recording until a test assigns another.
   */
  heard = 'два метра';
  private readonly sayings: Saying[] = [];
  /**
   * Fingerprints of the reasoning in what was said so far, against which returned assistant
   * messages are checked.
   */
  private readonly thoughts = new Set<string>();

  /** One for each of the next well-formed requests. */
  says(...sayings: Saying[]): void {
    this.sayings.push(...sayings);
  }

  /**
   * The key is checked first, so a wrong one gets 401 even at an unknown address. Transcriptions
   * neither use up a saying nor appear in `requests`.
   */
  async receive(request: Request): Promise<Response> {
    const given = request.headers.get('Authorization');
    if (given !== `Bearer ${MODEL_KEY}`)
      return refusal(401, `Incorrect API key provided: ${given}`);
    switch (`${request.method} ${new URL(request.url).pathname}`) {
      case 'POST /v1/audio/transcriptions': {
        const form = (await request.formData()) as unknown as Iterable<[string, unknown]>;
        const {error} = Speech.safeParse(Object.fromEntries(form));
        return error ? refusal(400, z.prettifyError(error)) : Response.json({text: this.heard});
      }
      case 'POST /v1/chat/completions': {
        const {data, error} = ChatRequest.safeParse(await request.json());
        if (error) return refusal(400, z.prettifyError(error));
        // Each assistant message must have a fingerprint that this server has already given out.
        // Plain text leaves an empty one, so its wording isn't compared, but it passes only after
        // some answer without reasoning.
        const own = data.messages.filter(message => message.role === 'assistant');
        return own.every(message => this.thoughts.has(thoughtsOf(message)))
          ? this.complete(data)
          : refusal(400, "The model's reasoning must be passed back as it came.");
      }
      default:
        return refusal(404, 'Unknown request URL');
    }
  }

  private complete(request: ChatRequest): Response | Promise<Response> {
    this.requests.push(request);
    // Sayings are used up in order; once they run out, this stock sentence answers.
    const saying = this.sayings.shift() ?? 'Нечего сказать.';
    // A function makes the whole response itself, for instance a refusal, so nothing of it is
    // remembered as reasoning.
    if (typeof saying === 'function') return saying();
    const said = typeof saying === 'string' ? {content: saying} : saying;
    this.thoughts.add(thoughtsOf(said));
    const message = {role: 'assistant', refusal: null, ...said};
    // The presence of the key decides, so a message with both content and calls finishes with
    // `tool_calls`.
    const finish_reason = 'tool_calls' in said ? 'tool_calls' : 'stop';
    return Response.json({
      id: 'completion-1',
      object: 'chat.completion',
      created: 1_767_225_600,
      model: MODEL_NAME,
      choices: [{index: 0, message, logprobs: null, finish_reason}],
    });
  }
}

export function refusal(
  status: number,
  message: string,
  headers?: Record<string, string>,
): Response {
  return Response.json({error: {message, type: 'invalid_request_error'}}, {status, headers});
}

/** Models differ in where they keep them: beside the content, in its parts, or sealed in the calls. */
function thoughtsOf({content, reasoning_content, tool_calls}: Said): string {
  // Content that is plain text counts as no parts, so only the reasoning itself is compared. A
  // missing value inside the array becomes null in JSON: an answer of mere text gives
  // `[null,[],null]`.
  const parts = Array.isArray(content) ? content : [];
  return JSON.stringify([reasoning_content, parts, tool_calls?.map(call => call.extra_content)]);
}

/** Every call is answered right behind it, and the model is asked for the next word. */
function isInOrder(messages: readonly Message[]): boolean {
  // The ids of calls still waiting for a result. After calls a and b, results for b and then a
  // empty the list in either order; a user message after only one of them fails.
  let unanswered: string[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role === 'tool') {
      // An id leaves the list once answered, so a second result for it is refused like one for an
      // unknown call.
      if (!unanswered.includes(message.tool_call_id)) return false;
      unanswered = unanswered.filter(id => id !== message.tool_call_id);
    } else {
      // A system message may stand only at the very start.
      if (unanswered.length > 0 || (message.role === 'system' && index > 0)) return false;
      if (message.role === 'assistant') unanswered = message.tool_calls?.map(({id}) => id) ?? [];
    }
  }
  // An empty conversation fails here too, as it has no last role.
  return unanswered.length === 0 && ['user', 'tool'].includes(messages.at(-1)?.role ?? '');
}

function isJsonRecord(text: string): boolean {
  try {
    return z.record(z.string(), z.unknown()).safeParse(JSON.parse(text)).success;
  } catch {
    return false;
  }
}
