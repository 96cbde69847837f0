/*
 * Checks the assistant route against a scripted model: what the model is asked, how long a turn
 * token holds, how tool calls come through and how each kind of failure is answered. setUp gives
 * every test a fresh server, and a model answer is scripted before the question that will use it.
 */
import {expect, test} from 'vitest';
import type {AssistantResponse} from '#/server/formats/assistant';
import {ASSISTANT_TOOL_NAMES} from '#/server/formats/assistant';
import {bareDevice} from '../tests/server/device';
import {testStandIn} from '../tests/server/stand-in';
import {Refusal} from './frame/refusal';

const QUESTION = {today: '2026-03-10', messages: [{role: 'user', content: 'Кто должен?'}]};
const CALL = {id: 'a', name: 'list_objects', arguments: '{}'};

async function setUp() {
  const standIn = testStandIn();
  const device = await bareDevice(standIn);
  const ask = (more: object = {}, from = device) =>
    from.send<AssistantResponse>('POST /assistant', {...QUESTION, ...more});
  // Leaves the turn open, since an answer with tool calls, unlike a text, keeps its token valid.
  const askForCalls = (more: object = {}, calls = [CALL]) => {
    standIn.model.scriptToolCalls('assistant', calls);
    return ask(more);
  };
  return {standIn, ask, askForCalls};
}

test('the model gets the day, the messages and the described tools', async () => {
  const {standIn, ask} = await setUp();
  standIn.model.script('assistant', 'Никто.');
  const messages = [
    ...QUESTION.messages,
    {role: 'assistant', content: null, tool_calls: [CALL]},
    {role: 'tool', tool_call_id: 'a', content: '[]'},
  ];
  expect((await ask({messages})).body.reply).toEqual({kind: 'text', text: 'Никто.'});

  // The tools are taken out so that the messages can be compared in full.
  const {tools = [], ...question} = standIn.model.calls[0]!;
  // The null content arrives as an empty text. No turn token was sent, so own is undefined on the
  // assistant's message, and toEqual passes over undefined keys.
  expect(question.messages).toEqual([
    {role: 'system', text: expect.stringContaining('2026-03-10') as string},
    {role: 'user', parts: [{kind: 'text', text: 'Кто должен?'}]},
    {role: 'assistant', text: '', toolCalls: [CALL]},
    {role: 'tool', callId: 'a', text: '[]'},
  ]);
  expect(tools.map(tool => tool.name)).toEqual(ASSISTANT_TOOL_NAMES);
  expect(tools.find(tool => tool.name === 'get_cash')?.parameters).toMatchObject({
    $schema: 'http://json-schema.org/draft-07/schema#',
    required: ['from', 'to'],
    properties: {
      to: {description: 'ГГГГ-ММ-ДД, не позже сегодня'},
      object_id: {description: expect.stringContaining('id объекта') as string},
    },
  });
});

test('a turn belongs to its device, lasts ten minutes from its last use and ends with a text', async () => {
  const {standIn, ask, askForCalls} = await setUp();
  // Two turns are opened at second 0. The first is used again at second 600, which is still in
  // time, and lives on; the idle one is refused at second 601.
  const {turn_token} = (await askForCalls()).body;
  const idle = (await askForCalls()).body.turn_token;
  expect((await ask({turn_token}, await bareDevice(standIn))).status).toBe(409);
  expect((await ask({turn_token: 'unknown'})).status).toBe(409);

  standIn.moveClock(600);
  expect((await askForCalls({turn_token})).status).toBe(200);
  standIn.moveClock(1);
  expect((await ask({turn_token: idle})).status).toBe(409);
  // The text answer closes the turn, so the token that has just worked is refused on the next try.
  standIn.model.script('assistant', 'Никто.');
  expect((await ask({turn_token})).status).toBe(200);
  expect((await ask({turn_token})).status).toBe(409);
});

test('sixteen calls pass unchecked, each with an id', async () => {
  const {askForCalls} = await setUp();
  // The arguments are only half a JSON object and must still reach the device unchanged.
  const torn = {name: 'constructor', arguments: '{'};
  // Seventeen calls are one more than may pass. Their ids are all empty, so sixteen different ids
  // in the reply must have been made by the server.
  const asked = Array.from({length: 17}, () => ({id: '', ...torn}));
  const {reply} = (await askForCalls({}, asked)).body;
  const calls = reply.kind === 'tool_calls' ? reply.calls : [];
  expect(calls).toMatchObject(Array(16).fill(torn));
  expect(new Set(calls.map(call => call.id)).size).toBe(16);
});

test('what is no request, no answer or no model is refused, each in its way', async () => {
  const {standIn, ask, askForCalls} = await setUp();
  expect(await ask({messages: []})).toEqual({
    status: 422,
    body: {detail: 'Неверный запрос: поле messages.'},
  });
  // An empty tool name fails the response schema, so this 422 speaks of the model's output, while
  // the one above speaks of the request.
  expect(await askForCalls({}, [{...CALL, name: ''}])).toMatchObject({
    status: 422,
    body: {detail: {code: 'llm_invalid_output'}},
  });
  // A Refusal thrown by the model keeps its own status on the way out.
  standIn.services.model = {ask: () => Promise.reject(new Refusal(502, 'Нет связи.'))};
  expect((await ask()).status).toBe(502);
  standIn.services.model = null;
  expect(await ask()).toEqual({
    status: 503,
    body: {detail: 'Ассистент на этом сервере не подключён.'},
  });
});
