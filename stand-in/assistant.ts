/*
 * Carries a chat between a device and the model, one request at a time. The read step checks the
 * request, loads what is stored of an open turn and asks the model; the answer step then extends
 * or closes the turn and returns the reply. The device sends the conversation each time, so the
 * tables hold just what the reply leaves out: the model's own form of its messages, filed under
 * the digest of the turn token.
 */
import type {
  AssistantMessage,
  AssistantRequest,
  AssistantResponse,
} from '#/server/formats/assistant';
import {
  ASSISTANT_MAX_CALLS,
  AssistantRequestSchema,
  AssistantResponseSchema,
  assistantToolsJson,
} from '#/server/formats/assistant';
import type {Call, Family} from './frame/family';
import {route} from './frame/family';
import {MIB, readJson} from './frame/incoming';
import {Refusal} from './frame/refusal';
import {digestOf, randomHex} from './frame/secrets';
import {secondsFromNow} from './frame/services';
import type {Answer, Message, OwnMessage, Question} from './model/model';
import {unusableAnswer, words} from './recognition/recognise';
import {taskNamed} from './recognition/tasks';

const TURN_SECONDS = 10 * 60;

const {prompt} = taskNamed('assistant');
const TOOLS = assistantToolsJson().tools.map(tool => tool.function);

/** Passes the conversation to the model. The phone runs the tools; here only the open turns are kept. */
export const assistant: Family = {
  tables: `
    CREATE TABLE assistant_turns (
      token_digest TEXT PRIMARY KEY,
      device_id INTEGER NOT NULL REFERENCES devices ON DELETE CASCADE,
      used_at TEXT NOT NULL
    );
    CREATE TABLE assistant_turn_messages (
      id INTEGER PRIMARY KEY,
      token_digest TEXT NOT NULL REFERENCES assistant_turns ON DELETE CASCADE,
      own TEXT NOT NULL
    );`,
  routes: [
    route('POST /assistant', {
      access: 'device',
      maxBytes: MIB,
      // Everything here that can refuse runs before the first write, so a failed request leaves
      // the turn as it was and the same token can be tried again.
      async read(incoming, call) {
        const request = readJson(incoming, AssistantRequestSchema);
        // Not the 409 of recognition: the chat reads that as a broken conversation.
        if (!call.model) throw new Refusal(503, 'Ассистент на этом сервере не подключён.');
        const own = request.turn_token === undefined ? [] : openTurn(call, request.turn_token);
        const answer = await call.model.ask(questionOf(request, own));
        return {own: answer.own, response: responseOf(answer, request.turn_token ?? randomHex(32))};
      },
      answer(call, {own, response}) {
        keepTurn(call, response, own);
        return response;
      },
    }),
  ],
};

/** The model's own messages in this turn. */
function openTurn({store, clock, deviceId}: Call<'device'>, token: string): OwnMessage[] {
  const digest = digestOf(token);
  // Time counts from the last use: a turn used exactly 600 seconds ago is still open. Another
  // device's token gets the same 409 as an unknown or expired one.
  const turn = store.get(
    'SELECT 1 FROM assistant_turns WHERE token_digest = ? AND device_id = ? AND used_at >= ?',
    digest,
    deviceId,
    secondsFromNow(clock, -TURN_SECONDS),
  );
  if (!turn) throw new Refusal(409, 'Разговор прервался. Задайте вопрос заново.');
  // The order by id is the order in which the model answered, and questionOf relies on it to match
  // messages.
  return store
    .all<{own: string}>(
      'SELECT own FROM assistant_turn_messages WHERE token_digest = ? ORDER BY id',
      digest,
    )
    .map(row => JSON.parse(row.own) as OwnMessage);
}

function keepTurn(
  {store, clock, deviceId}: Call<'device'>,
  {turn_token, reply}: AssistantResponse,
  own: OwnMessage = {},
): void {
  const digest = digestOf(turn_token);
  if (reply.kind === 'text') {
    store.run('DELETE FROM assistant_turns WHERE token_digest = ?', digest);
    return;
  }
  // The turn goes in before its message, which refers to it. On a later answer in the same turn
  // only used_at moves.
  store.run(
    `INSERT INTO assistant_turns VALUES (?, ?, ?)
     ON CONFLICT (token_digest) DO UPDATE SET used_at = excluded.used_at`,
    digest,
    deviceId,
    clock.now(),
  );
  // An answer without own is stored as an empty object. Each answer with tool calls thus has its
  // row, and the matching by order in questionOf does not slip.
  store.run(
    'INSERT INTO assistant_turn_messages (token_digest, own) VALUES (?, ?)',
    digest,
    JSON.stringify(own),
  );
  // Clears idle turns of all devices. The strict bound complements the >= in openTurn, so a turn
  // that could still be used is not deleted.
  store.run('DELETE FROM assistant_turns WHERE used_at < ?', secondsFromNow(clock, -TURN_SECONDS));
}

function questionOf({today, messages}: AssistantRequest, own: readonly OwnMessage[]): Question {
  const system: Message = {role: 'system', text: `${prompt}\n\nСегодня ${today}.`};
  // Only what follows the last user message belongs to the open turn. With the roles user,
  // assistant, tool, user, assistant, tool, asked is 3, and just the assistant message at index 4
  // takes a stored one.
  const asked = messages.map(({role}) => role).lastIndexOf('user');
  // One iterator serves the whole conversation, so the first assistant message of the turn gets
  // the first stored row, and so on. When the rows run out, own is undefined.
  const inOrder = own.values();
  const conversation = messages.map((message, index) => {
    const isOfTurn = index > asked && message.role === 'assistant';
    return messageOf(message, isOfTurn ? inOrder.next().value : undefined);
  });
  return {task: 'assistant', messages: [system, ...conversation], tools: TOOLS};
}

function messageOf(message: AssistantMessage, own?: OwnMessage): Message {
  switch (message.role) {
    case 'user':
      return {role: 'user', parts: [words(message.content)]};
    case 'assistant':
      return {role: 'assistant', text: message.content ?? '', toolCalls: message.tool_calls, own};
    case 'tool':
      return {role: 'tool', callId: message.tool_call_id, text: message.content};
  }
}

/** Names and arguments pass as they are, and so does silence: the phone has an answer to each. */
function responseOf({text, toolCalls}: Answer, turn_token: string): AssistantResponse {
  // Surplus calls are cut off from the end. An empty id is replaced because the tool's result has
  // to name the call it answers.
  const calls = toolCalls
    .slice(0, ASSISTANT_MAX_CALLS)
    .map(call => ({...call, id: call.id || `call_${randomHex(16)}`}));
  // Without calls even an empty text is passed on as the reply; beside calls an empty text becomes
  // null.
  const reply =
    calls.length === 0 ? {kind: 'text', text} : {kind: 'tool_calls', calls, text: text || null};
  // data is undefined when the schema does not fit, for instance with an empty tool name, and the
  // whole answer is then refused.
  const {data} = AssistantResponseSchema.safeParse({turn_token, reply});
  if (!data) throw unusableAnswer(text);
  return data;
}
