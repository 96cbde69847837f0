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
import type {Answer, Message, Question} from './model/model';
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
    );`,
  routes: [
    route('POST /assistant', {
      access: 'device',
      maxBytes: MIB,
      async read(incoming, call) {
        const request = readJson(incoming, AssistantRequestSchema);
        // Not the 409 of recognition: the chat reads that as a broken conversation.
        if (!call.model) throw new Refusal(503, 'Ассистент на этом сервере не подключён.');
        if (request.turn_token !== undefined) requireOpenTurn(call, request.turn_token);
        const answer = await call.model.ask(questionOf(request));
        return responseOf(answer, request.turn_token ?? randomHex(32));
      },
      answer(call, response) {
        keepTurn(call, response);
        return response;
      },
    }),
  ],
};

function requireOpenTurn({store, clock, deviceId}: Call<'device'>, token: string): void {
  const turn = store.get(
    'SELECT 1 FROM assistant_turns WHERE token_digest = ? AND device_id = ? AND used_at >= ?',
    digestOf(token),
    deviceId,
    secondsFromNow(clock, -TURN_SECONDS),
  );
  if (!turn) throw new Refusal(409, 'Разговор прервался. Задайте вопрос заново.');
}

function keepTurn({store, clock, deviceId}: Call<'device'>, response: AssistantResponse): void {
  const digest = digestOf(response.turn_token);
  store.run(
    'DELETE FROM assistant_turns WHERE token_digest = ? OR used_at < ?',
    digest,
    secondsFromNow(clock, -TURN_SECONDS),
  );
  if (response.reply.kind === 'text') return;
  store.run('INSERT INTO assistant_turns VALUES (?, ?, ?)', digest, deviceId, clock.now());
}

function questionOf({today, messages}: AssistantRequest): Question {
  const system: Message = {role: 'system', text: `${prompt}\n\nСегодня ${today}.`};
  return {task: 'assistant', messages: [system, ...messages.map(messageOf)], tools: TOOLS};
}

function messageOf(message: AssistantMessage): Message {
  switch (message.role) {
    case 'user':
      return {role: 'user', parts: [words(message.content)]};
    case 'assistant':
      return {role: 'assistant', text: message.content ?? '', toolCalls: message.tool_calls};
    case 'tool':
      return {role: 'tool', callId: message.tool_call_id, text: message.content};
  }
}

/** Names and arguments pass as they are: the phone answers the wrong ones. */
function responseOf({text, toolCalls}: Answer, turn_token: string): AssistantResponse {
  const calls = toolCalls
    .slice(0, ASSISTANT_MAX_CALLS)
    .map(call => ({...call, id: call.id || `call_${randomHex(16)}`}));
  const isText = calls.length === 0 && text.trim() !== '';
  const reply = isText ? {kind: 'text', text} : {kind: 'tool_calls', calls, text: text || null};
  const {data} = AssistantResponseSchema.safeParse({turn_token, reply});
  if (!data) throw unusableAnswer(text);
  return data;
}
