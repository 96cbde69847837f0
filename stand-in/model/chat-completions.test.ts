import type {ServerResponse} from 'node:http';
import {createServer} from 'node:http';
import {text} from 'node:stream/consumers';
import {expect, onTestFinished, test} from 'vitest';
import {listen} from '../http/origin';
import {chatCompletionsModel, modelOfEnvironment} from './chat-completions';
import type {Question} from './model';

const KEY = 'key-of-the-test';
const BYTES = Uint8Array.of(1, 2, 3);
const HELLO: Question = {task: 'receipt', messages: [{role: 'system', text: 'Читай'}]};

async function provider(answer: (response: ServerResponse, path?: string) => unknown) {
  const got: {path?: string; authorization?: string; body: string}[] = [];
  const server = createServer((request, response) => {
    void text(request).then(body => {
      got.push({path: request.url, authorization: request.headers.authorization, body});
      answer(response, request.url);
    });
  });
  const {url, stop} = await listen(server, 0);
  onTestFinished(stop);
  return {url: `${url}/v1/`, got};
}

test('a question goes out as a chat completion, its speech as words', async () => {
  const wireCall = {id: 'c1', type: 'function', function: {name: 'stock', arguments: '{}'}};
  const completion = {choices: [{message: {content: null, tool_calls: [wireCall]}}]};
  const {url, got} = await provider((response, path) =>
    response.end(
      JSON.stringify(path === '/v1/audio/transcriptions' ? {text: 'два метра'} : completion),
    ),
  );
  const toolCalls = [{id: 'c1', name: 'stock', arguments: '{}'}];
  const tool = {name: 'stock', description: 'Остатки', parameters: {type: 'object'}};
  const model = modelOfEnvironment({MODEL_URL: url, MODEL_NAME: 'reader', MODEL_KEY: KEY});

  const answer = await model?.ask({
    task: 'assistant',
    tools: [tool],
    tuning: {temperature: 0, maxTokens: 500, speechName: 'listener'},
    messages: [
      ...HELLO.messages,
      {
        role: 'user',
        parts: [
          {kind: 'picture', name: 'a.png', type: 'image/png', bytes: BYTES},
          {kind: 'file', name: 'a.pdf', type: 'application/pdf', bytes: BYTES},
          {kind: 'audio', name: 'voice.m4a', type: 'audio/mp4', bytes: BYTES},
        ],
      },
      {role: 'assistant', text: '', toolCalls},
      {role: 'tool', callId: 'c1', text: '5 м'},
    ],
  });

  expect(answer).toEqual({text: '', toolCalls});
  expect(got[0]?.body).toMatch(/listener[^]*filename="voice.m4a"/);
  expect(got[1]).toMatchObject({path: '/v1/chat/completions', authorization: `Bearer ${KEY}`});
  expect(JSON.parse(got[1]!.body)).toEqual({
    model: 'reader',
    temperature: 0,
    max_tokens: 500,
    tools: [{type: 'function', function: tool}],
    messages: [
      {role: 'system', content: 'Читай'},
      {
        role: 'user',
        content: [
          {type: 'image_url', image_url: {url: 'data:image/png;base64,AQID'}},
          {type: 'file', file: {filename: 'a.pdf', file_data: 'data:application/pdf;base64,AQID'}},
          {type: 'text', text: 'два метра'},
        ],
      },
      {role: 'assistant', content: '', tool_calls: [wireCall]},
      {role: 'tool', tool_call_id: 'c1', content: '5 м'},
    ],
  });
});

test.each<[string, (response: ServerResponse) => unknown, number?]>([
  ['ошибка 401', response => response.writeHead(401).end(`Wrong key ${KEY}`)],
  ['непонятный ответ', response => response.end('{"choices": []}')],
  ['нет связи', response => response.destroy()],
  ['время вышло', response => response.write('{'), 100],
])('a failure is a 502 that says "%s" and no more', async (trouble, answer, timeoutMs = 30_000) => {
  const {url} = await provider(answer);
  const model = chatCompletionsModel({url, name: 'reader', key: KEY, timeoutMs});
  const detail = `Модель распознавания не ответила: ${trouble}.`;
  await expect(model.ask(HELLO)).rejects.toMatchObject({status: 502, detail});
});

test('the environment names a whole model or none', () => {
  expect(modelOfEnvironment({})).toBeNull();
  expect(() => modelOfEnvironment({MODEL_NAME: 'reader'})).toThrow('MODEL_URL');
});
