/*
 * Runs the loop that carries a question through tool calls to an answer, with a scripted `send`
 * and a made-up `exec` in place of the server and the tools. The script alone decides how a turn
 * goes; the tests then read the requests, labels, history and proposals it left behind. The
 * trimming of old messages is checked directly on a list.
 */
import {expect, test} from 'vitest';
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import type {
  AssistantMessage,
  AssistantRequest,
  AssistantResponse,
} from '#/server/formats/assistant';
import {KeloError} from '#/server/errors';
import {compactHistory, runTurn} from './turn';

/** The model asks for these tools step by step, and then the connection is lost. */
async function turn(steps: string[][], content = '{}') {
  const sent: AssistantRequest[] = [];
  const labels: string[] = [];
  const result = await runTurn({
    history: [],
    userText: 'Вопрос',
    today: '2026-03-10',
    send(request) {
      // `push` returns the new length, so the first request gets `steps[0]`; a request past the
      // last step finds nothing and is rejected.
      const names = steps[sent.push(request) - 1];
      if (!names) return Promise.reject(new KeloError('network', 'lost'));
      const calls = names.map((name, id) => ({id: String(id), name, arguments: ''}));
      return Promise.resolve({turn_token: `t${sent.length}`, reply: {kind: 'tool_calls', calls}});
    },
    // Call ids start from 0 in each step and serve as the reason too, so proposals within one step
    // differ from each other.
    exec: ({id, name}) => ({
      content,
      ...(name.startsWith('propose_') && {proposal: {id, reason: id} as AssistantProposal}),
    }),
    onProgress: label => labels.push(label),
  });
  return {...result, sent, labels};
}

const times = <T>(count: number, item: T) => Array<T>(count).fill(item);
const OUT_OF_STEPS = /^Не успел разобраться за отведённые шаги/;

test('every call is answered, eight are run, and a proposal outlives the connection', async () => {
  // Twelve calls: the first eight run, six of them proposals, and the last four get an error as
  // their result. `toString` must get the default label, not something inherited from an object.
  const names = ['toString', 'run_audit', ...times(10, 'propose_receipt')];
  const {sent, labels, proposals, history, text} = await turn([names]);
  expect(labels).toEqual(['Думаю', 'Проверяю данные', ...times(6, 'Готовлю предложение')]);
  expect(proposals).toHaveLength(6);
  expect(sent.map(request => request.turn_token)).toEqual([undefined, 't1']);
  expect(text).toBe('Связь прервалась, но предложения уже готовы - посмотрите ниже.');
  expect(history.map(message => message.content)).toEqual([
    'Вопрос',
    null,
    ...times(8, '{}'),
    ...times(4, '{"error":"Не больше 8 вызовов за раз"}'),
    text,
  ]);
  await expect(turn([['get_stock']])).rejects.toThrow('lost');
});

// The number is how many requests go out. Eight calls add nine messages a step, so after seven
// steps there are 1 + 63 = 64 and the eighth request is not sent. In the last row a step adds 4 ×
// 58,000 bytes, as `я` takes two: one step fits in 420,000, two do not.
test.each([
  ['ten steps', times(11, ['get_stock']), '{}', 10, OUT_OF_STEPS],
  ['a proposal in the tenth', [...times(9, ['a']), ['propose_receipt']], '{}', 10, /^Подготовил/],
  ['more than sixty messages', times(10, times(8, 'get_stock')), '{}', 7, OUT_OF_STEPS],
  ['too many bytes', times(10, times(4, 'get_stock')), 'я'.repeat(29_000), 2, OUT_OF_STEPS],
])('a turn ends by itself after %s', async (_name, steps, content, requests, expected) => {
  const {sent, text} = await turn(steps, content);
  expect(sent).toHaveLength(requests);
  expect(text).toMatch(expected);
});

test('what the model proposes twice is shown once, and its silence is no answer', async () => {
  const reply = (calls: string[], text = '') => ({
    turn_token: 't',
    reply: calls.length
      ? {kind: 'tool_calls' as const, calls: calls.map(id => ({id, name: 'a', arguments: ''}))}
      : {kind: 'text' as const, text},
  });
  const ask = (...replies: AssistantResponse[]) =>
    runTurn({
      history: [],
      userText: 'Вопрос',
      today: '2026-03-10',
      send: () => Promise.resolve(replies.shift()!),
      // The reason is the first letter of the id, so `a2` repeats `a1` within a step and `b2`
      // repeats `b1` across steps.
      exec: ({id}) => ({
        content: '{}',
        proposal: {id, kind: 'receipt', reason: id.slice(0, 1)} as AssistantProposal,
      }),
    });
  const {proposals, text} = await ask(reply(['a1', 'a2', 'b1']), reply(['b2']), reply([], ' \n'));
  expect(proposals.map(({id}) => id)).toEqual(['a1', 'b1']);
  expect(text).toMatch(/^Подготовил предложения/);
  expect((await ask(reply([]))).text).toMatch(OUT_OF_STEPS);
});

test('old results are left out, and the oldest turns dropped whole', () => {
  const exchange = (content: string): AssistantMessage[] => [
    {role: 'user', content},
    ...times(6, {role: 'tool', tool_call_id: 'a', content: 'цифры'} as const),
  ];
  // Eleven turns of seven messages; the first 70 messages are earlier turns, and `я` is the
  // current one.
  const messages = [...'0123456789я'].flatMap(exchange);
  const list = compactHistory(messages, 70);
  // Whole turns go until the list fits: 77, 70, 63, 56. That drops 0, 1 and 2, so 3 comes first.
  expect(list).toHaveLength(56);
  expect(list[0]).toEqual({role: 'user', content: '3'});
  expect(list[1]?.content).toBe(
    '{"omitted":"результат прошлого хода; нужно — вызови инструмент снова"}',
  );
  expect(list.slice(-7)).toEqual(exchange('я'));
  expect(messages[1]?.content).toBe('цифры');
});
