import type {Message, Part, Tool, ToolCall} from './model';

/** Words of JSON Schema that not every server takes. The phone checks the arguments itself. */
const UNCOMMON = ['$schema', 'exclusiveMinimum'];

/** Speech becomes words: chat completions take none of the formats in which phones record. */
type Transcribe = (clip: File) => Promise<string>;

export function wireMessages(messages: Message[], transcribe: Transcribe): Promise<object[]> {
  return Promise.all(inOpenTurn(messages).map(message => wireMessage(message, transcribe)));
}

/**
 * Reasoning models refuse answers of theirs without the reasoning behind them, and that is kept for the
 * open turn alone. So the turns before it go along in words, with the question.
 */
function inOpenTurn(messages: Message[]): Message[] {
  const asked = messages.map(({role}) => role).lastIndexOf('user');
  const question = messages[asked];
  const said = messages.slice(0, asked).flatMap(wordsOf);
  if (question?.role !== 'user' || said.length === 0) return messages;
  const text = ['Раньше в этом разговоре.', ...said].join('\n\n');
  return [
    ...messages.filter(({role}) => role === 'system'),
    {role: 'user', parts: [{kind: 'text', text}, ...question.parts]},
    ...messages.slice(asked + 1),
  ];
}

function wordsOf(message: Message): string[] {
  if (message.role === 'user') {
    return message.parts.flatMap(part => (part.kind === 'text' ? `Вопрос: ${part.text}` : []));
  }
  const isAnswer = message.role === 'assistant' && !message.toolCalls?.length;
  return isAnswer ? [`Ответ: ${message.text}`] : [];
}

async function wireMessage(message: Message, transcribe: Transcribe): Promise<object> {
  const {role} = message;
  switch (role) {
    case 'system':
      return {role, content: message.text};
    case 'user': {
      // An empty document says nothing, and an empty text is refused.
      const parts = message.parts.filter(part => part.kind !== 'text' || part.text.trim());
      const content = await Promise.all(parts.map(part => wirePart(part, transcribe)));
      return {role, content};
    }
    case 'assistant': {
      const {text, toolCalls, own = {}} = message;
      const calls = toolCalls?.map((call, index) => wireCall(call, own.tool_calls?.[index]));
      return {
        ...withoutNulls(own),
        role,
        content: own.content || text || null,
        tool_calls: calls?.length ? calls : undefined,
      };
    }
    case 'tool':
      return {role, tool_call_id: message.callId, content: message.text || '{}'};
  }
}

export function wireTool({name, description, parameters}: Tool): object {
  const plain: unknown = JSON.parse(
    JSON.stringify(parameters, (key, value: unknown) =>
      UNCOMMON.includes(key) ? undefined : value,
    ),
  );
  return {type: 'function', function: {name, description, parameters: plain}};
}

async function wirePart(part: Part, transcribe: Transcribe): Promise<object> {
  if (part.kind === 'text') return {type: 'text', text: part.text};
  const {kind, name, type, bytes} = part;
  if (kind === 'audio') {
    return {type: 'text', text: await transcribe(new File([bytes], name, {type}))};
  }
  const url = `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
  return kind === 'picture'
    ? {type: 'image_url', image_url: {url}}
    : {type: 'file', file: {filename: name, file_data: url}};
}

/** Servers write members that are null, and refuse to read them. */
function withoutNulls(record: object): object {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));
}

/** The model's own slips come back to it, and are refused there unless they are mended. */
function wireCall({id, name, arguments: args}: ToolCall, own: object = {}): object {
  const call = {name: name.replace(/[^\w-]/g, '_'), arguments: isRecord(args) ? args : '{}'};
  return {...withoutNulls(own), id, type: 'function', function: call};
}

function isRecord(json: string): boolean {
  try {
    return /^\s*{/.test(json) && Boolean(JSON.parse(json));
  } catch {
    return false;
  }
}
