import {afterEach, expect, test, vi} from 'vitest';
import {runTurn} from '#/assistant/chat/turn';
import type {
  AssistantMessage,
  AssistantRequest,
  AssistantResponse,
} from '#/server/formats/assistant';
import {bareDevice, formOf} from '../../tests/server/device';
import {CLIP, JPEG, PDF, PNG} from '../../tests/server/pictures';
import {testStandIn} from '../../tests/server/stand-in';
import {MODEL_KEY, refusal, strictModel} from '../../tests/server/strict-model';
import {modelOfEnvironment} from './chat-completions';

// Some tests spy on `AbortSignal.timeout`, which is global; a mocked deadline left in place would
// reach the tests after it.
afterEach(() => void vi.restoreAllMocks());

const CONTEXT = JSON.stringify({works: [], materials: []});
const LINE = {name: 'Дюбель', material_match: null, qty: 3, unit: 'шт', confidence: 1};
const RECEIPT = {supplier: null, doc_date: null, total: 10_000, warnings: []};
/**
 * Three pieces for 10 000 kopecks cost 3333.33 each, a fraction that the answer to the phone must
 * not keep.
 */
const WRITTEN = JSON.stringify({...RECEIPT, items: [{...LINE, price: 3333.33, amount: 10_000}]});

const FILTERED = {message: {content: ''}, finish_reason: 'content_filter'};

/**
 * Whatever is in `more` is laid over the working environment, so a test can spoil a single setting
 * and leave the rest valid.
 */
async function setUp(more: Record<string, string> = {}) {
  const {model, environment} = await strictModel();
  const standIn = testStandIn();
  const told: string[] = [];
  const tell = (text: string) => void told.push(text);
  standIn.services.model = modelOfEnvironment({...environment, ...more}, tell);
  const device = await bareDevice(standIn);
  const send = (path: string, ...files: [string, typeof JPEG][]) =>
    device.send(`POST /llm/${path}`, formOf({context: CONTEXT}, files));
  const photograph = () => send('receipt', ['images', JPEG]);
  return {model, told, device, send, photograph};
}

test('pictures, documents, tables and speech reach the model', async () => {
  const {model, send} = await setUp();
  // The second text is a lone line break: it becomes a text part that is blank once trimmed, and
  // such parts are left out of the request.
  const [table, empty] = ['Розетка;4', '\n'].map(text => new TextEncoder().encode(text));
  model.says('{"works": [], "materials": [], "norms": [], "warnings": []}');
  const files = [PNG, PDF, table!, empty!].map((file): [string, typeof PNG] => ['files', file]);
  expect((await send('price-import', ...files)).status).toBe(200);
  model.says(JSON.stringify({...RECEIPT, transcript: '', items: []}));
  expect((await send('voice-receipt', ['audio', CLIP])).status).toBe(200);

  const [prices, dictated] = model.requests.map(({messages}) => messages[1]?.content);
  const named = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');
  // The array has to match in length too, so nothing may follow the heading of the fourth file.
  // Pictures go as image parts, the PDF as a file part and the table as plain text.
  expect(prices).toMatchObject([
    {text: expect.stringContaining('Контекст') as string},
    {text: 'Файл 1: a.jpg'},
    {image_url: {url: `data:image/png;base64,${named(PNG)}`}},
    {text: 'Файл 2: a.jpg'},
    {file: {file_data: `data:application/pdf;base64,${named(PDF)}`}},
    {text: 'Файл 3: a.jpg'},
    {text: 'Розетка;4'},
    {text: 'Файл 4: a.jpg'},
  ]);
  // The clip itself never gets into the chat: its place is taken by the words that the
  // transcription returned.
  expect(dictated).toMatchObject([{}, {text: model.heard}]);
});

test('a recording without a word is no question', async () => {
  const {model, send} = await setUp();
  // A blank transcript is refused while the messages are still being put together, so no chat
  // completion is asked for.
  model.heard = ' ';
  const detail = 'В записи не слышно слов. Надиктуйте ещё раз.';
  expect(await send('voice-receipt', ['audio', CLIP])).toEqual({status: 422, body: {detail}});
});

test('the assistant goes on after calls that the model got wrong', async () => {
  const {model, device} = await setUp();
  const messages: object[] = [{role: 'user', content: 'Кто должен?'}];
  let turn_token: string | undefined;
  const ask = async () => {
    const request = {today: '2026-03-10', messages, turn_token};
    const {body} = await device.send<AssistantResponse>('POST /assistant', request);
    turn_token = body.turn_token;
    return body.reply;
  };
  // The first name has a dot, which goes back to the model as an underscore. Of the four arguments
  // only the last is the text of a JSON object; the other three go back as "{}".
  const wishes = ['', '{', '[]', '{"object_id": null}'].map((args, index) => ({
    id: `c${index}`,
    type: 'function',
    function: {name: index ? 'get_stock' : 'functions.get_stock', arguments: args},
  }));
  model.says({content: null, tool_calls: wishes});
  const reply = await ask();
  const calls = reply.kind === 'tool_calls' ? reply.calls : [];
  // The phone gets the arguments just as the model wrote them; they are mended only on the way
  // back to the model.
  expect(calls.map(call => call.arguments)).toEqual(['', '{', '[]', '{"object_id": null}']);

  messages.push({role: 'assistant', content: null, tool_calls: calls});
  // The results are empty on purpose: an empty one is sent to the model as "{}".
  messages.push(...calls.map(({id}) => ({role: 'tool', tool_call_id: id, content: ''})));
  model.says('<think>Долгов нет.</think>Никто.');
  expect(await ask()).toEqual({kind: 'text', text: 'Никто.'});
  // The arguments are JSON text inside JSON, so their quotes appear escaped once the whole request
  // is written out.
  expect(JSON.stringify(model.requests[1])).toContain(String.raw`{\"object_id\": null}`);
});

test('a reasoning model gets its own messages back as they came, and earlier turns in words', async () => {
  const {model, device} = await setUp();
  const history: AssistantMessage[] = [];
  const ask = async (userText: string) => {
    const send = async (request: AssistantRequest) => {
      const {status, body} = await device.send<AssistantResponse>('POST /assistant', request);
      expect(status).toBe(200);
      return body;
    };
    const exec = () => ({content: '{"debt": 0}'});
    const turn = await runTurn({history, userText, today: '2026-03-10', send, exec});
    // Replaces the contents in place, so that the next question starts from the whole history of
    // this turn.
    history.splice(0, Infinity, ...turn.history);
    return turn.text;
  };
  const thinkingAloud = [
    {type: 'thinking', thinking: [{type: 'text', text: 'Так?'}]},
    {type: 'text', text: 'Смотрю ещё раз.'},
  ];
  // The signature is a member that the adapter doesn't know by name. It has to come back with the
  // call it belongs to, which is why it differs by id.
  const wish = (id: string) => ({
    id,
    type: 'function',
    function: {name: 'get_overview', arguments: '{}'},
    extra_content: {google: {thought_signature: `signed ${id}`}},
  });
  // The first three replies serve the first question: two calls, one more call, then the text. The
  // last two serve the second. Reasoning comes once as a field and once as a part of the content,
  // and both forms must survive the way back.
  model.says(
    {content: null, reasoning_content: 'Нужна сводка.', tool_calls: [wish('a'), wish('b')]},
    {content: thinkingAloud, tool_calls: [wish('a')]},
    {content: 'Никто.', reasoning_content: 'Долгов нет.'},
    {content: 'Уже смотрел.', tool_calls: [wish('c')]},
    {content: 'Точно никто.', reasoning_content: 'Всё так же.'},
  );
  expect(await ask('Кто должен?')).toBe('Никто.');
  expect(await ask('Точно?')).toBe('Точно никто.');

  // By the second question the first turn is closed, so only its question and its answer are left,
  // as one text ahead of the new question. Its calls and their results are dropped.
  const [, question] = model.requests.at(-1)!.messages;
  expect(question?.content).toEqual([
    {type: 'text', text: 'Раньше в этом разговоре.\n\nВопрос: Кто должен?\n\nОтвет: Никто.'},
    {type: 'text', text: 'Точно?'},
  ]);
});

// In the first case the opening brace of "{прочитан}" comes before the JSON, so a cut from the
// first brace to the last wouldn't parse. The thoughts repeat the whole JSON and must go before it
// is looked for. The parts split it after 20 characters, so they have to be joined with nothing
// between them.
test.each([
  ['a sentence on both sides', `Чек [1] {прочитан}, вот он:\n${WRITTEN}\nСумма - 3" дюбели.`],
  ['a block of code in the middle', `Прочитал.\n\`\`\`json\n${WRITTEN}\n\`\`\`\nВсё сошлось.`],
  ['thoughts', `<think>Так? ${WRITTEN}</think>\n${WRITTEN}`],
  ['thoughts without their beginning', `Так? ${WRITTEN}</think>\n${WRITTEN}`],
  [
    'a list of parts',
    {
      content: [
        {type: 'thinking', thinking: [{type: 'text', text: 'Так?'}]},
        {type: 'text', text: WRITTEN.slice(0, 20)},
        {type: 'text', text: WRITTEN.slice(20)},
      ],
    },
  ],
])('an answer counts with %s, its money in whole kopecks', async (_, saying) => {
  const {model, photograph} = await setUp();
  model.says(saying);
  expect(await photograph()).toEqual({
    status: 200,
    body: {...RECEIPT, items: [{...LINE, price: 3333, amount: 10_000}], source: 'photo'},
  });
});

// The first two are recognised from the reply's own fields. The third looks like a normal
// completion and is told apart only by its text, yet the phone gets the same message.
test.each([
  ['in a field of its own', {content: null, refusal: 'I can’t help with that.'}],
  ['by its filter', () => Response.json({choices: [FILTERED]})],
  ['in words', 'I can’t help with that.'],
])('a model that declines %s is not said to be unreadable', async (_, saying) => {
  const {model, photograph} = await setUp();
  model.says(saying);
  expect(await photograph()).toMatchObject({
    status: 422,
    body: {
      detail: {
        message:
          'Модель отказалась это разбирать - снимите или скажите иначе либо введите вручную.',
      },
    },
  });
});

test('a busy model is asked again after the wait that it names, if the phone waits as long', async () => {
  const {model, photograph} = await setUp();
  const busy = (wait: string) => () => refusal(429, 'Slow down', {'Retry-After': wait});
  // "1" means a second. The date has lost its milliseconds and is already past, so it is raised to
  // the shortest wait, also a second. 171 seconds go beyond the 170 that the question has, so that
  // refusal is final and the last reply stays unused: three requests and one make four.
  model.says(busy('1'), busy(new Date().toUTCString()), WRITTEN, busy('171'), WRITTEN);
  expect((await photograph()).status).toBe(200);
  expect((await photograph()).status).toBe(502);
  expect(model.requests).toHaveLength(4);
});

test('a model has ten seconds less than the phone waits', async () => {
  const {send, photograph} = await setUp();
  const timeout = vi.spyOn(AbortSignal, 'timeout');
  await photograph();
  await send('voice-receipt', ['audio', CLIP]);
  // One entry for each question: the voice receipt needs a transcription as well, but its calls
  // share one deadline.
  expect(timeout.mock.calls).toEqual([[170_000], [80_000]]);
});

// The reasons are written as they are told: the key replaced by "…", and quotes escaped, since the
// text is put into JSON again. The reply is parsed before the key is replaced, so a slash that was
// escaped in it can't keep the key from being found.
test.each<[string, number, Record<string, string>]>([
  ['Incorrect API key provided: Bearer …', 401, {MODEL_KEY: `${MODEL_KEY}/2`}],
  ['Invalid input: expected \\"reader\\"', 400, {MODEL_NAME: 'writer'}],
  ['Unknown request URL', 404, {}],
])('a model that is set up wrongly is refused for good: %s', async (reason, status, more) => {
  const {model, told, photograph} = await setUp(more);
  // The wrong key and the wrong name are refused by the model server itself; only the 404 has to
  // be scripted.
  if (status === 404) model.says(() => refusal(404, reason));
  expect(await photograph()).toEqual({
    status: 424,
    body: {detail: `Модель на сервере настроена неверно: она отклонила запрос (${status}).`},
  });
  // A single entry also shows that such a refusal isn't tried again.
  expect(told).toEqual([expect.stringContaining(reason)]);
});

test.each<[string, (giveUp: () => void) => Response | Promise<Response>]>([
  ['ошибка 500', () => refusal(500, 'Try later')],
  ['непонятный ответ', () => Response.json({choices: []})],
  [
    'время вышло',
    giveUp => {
      // The deadline passes while the request is with the model, and the reply never comes. Since
      // the signal is aborted, the failure is put down to time and not to the connection.
      giveUp();
      return new Promise(() => {});
    },
  ],
])('any other failure passes, and says "%s"', async (trouble, answer) => {
  const {model, photograph} = await setUp();
  const deadline = new AbortController();
  // Stands in for the real timer, so that the test decides when time is up and needn't wait for
  // minutes.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(deadline.signal);
  model.says(() => answer(() => deadline.abort()));
  const detail = `Модель распознавания не ответила: ${trouble}.`;
  expect(await photograph()).toEqual({status: 502, body: {detail}});
});

test('the environment names a whole model or none', () => {
  expect(modelOfEnvironment({}, () => {})).toBeNull();
  // Half a setting throws at once, so it can't be mistaken for a server that is meant to run
  // without a model.
  expect(() => modelOfEnvironment({MODEL_NAME: 'reader'}, () => {})).toThrow('MODEL_URL');
});
