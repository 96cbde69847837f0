import {expect, test} from 'vitest';
import {bareDevice, formOf} from '../../tests/server/device';
import {JPEG, PNG} from '../../tests/server/pictures';
import {testStandIn} from '../../tests/server/stand-in';

const CONTEXT = JSON.stringify({materials: [{id: 'cable', name: 'Кабель', unit: 'м'}]});
const LINE = {name: 'Кабель', qty: 2, unit: 'м', price: 50, amount: 100, confidence: 0.9};

function receipt(...matches: (string | null)[]) {
  const items = matches.map(material_match => ({...LINE, material_match}));
  return {supplier: null, doc_date: null, total: 100, items, warnings: []};
}

async function setUp() {
  const standIn = testStandIn();
  const device = await bareDevice(standIn);
  const send = (pages = [JPEG], context = CONTEXT) =>
    device.send(
      'POST /llm/receipt',
      formOf(
        {context},
        pages.map(page => ['images', page]),
      ),
    );
  return {standIn, send};
}

test('the model gets the schema, the context and the pages, and matches only what was listed', async () => {
  const {standIn, send} = await setUp();
  const answer = JSON.stringify({...receipt('cable', 'invented', null), source: 'fns'});
  standIn.model.script('receipt', `\`\`\`json\n${answer}\n\`\`\``);
  expect((await send([PNG, JPEG])).body).toEqual({
    ...receipt('cable', null, null),
    source: 'photo',
  });
  expect(standIn.model.calls[0]?.messages).toMatchObject([
    {role: 'system', text: expect.stringContaining('"doc_date"') as string},
    {
      role: 'user',
      parts: [
        {text: expect.stringContaining(CONTEXT) as string},
        {type: 'image/png', bytes: PNG},
        {type: 'image/jpeg', bytes: JPEG},
      ],
    },
  ]);
});

test.each(['Не вижу чека', JSON.stringify({...receipt(), total: -1})])(
  'the answer %s is handed on as unusable',
  async raw => {
    const {standIn, send} = await setUp();
    standIn.model.script('receipt', raw);
    expect(await send()).toMatchObject({
      status: 422,
      body: {detail: {code: 'llm_invalid_output', raw}},
    });
  },
);

test.each([
  {name: 'no page', pages: [], status: 422},
  {name: 'nine pages', pages: Array<typeof JPEG>(9).fill(JPEG), status: 422},
  {name: 'a bad context', context: '{}', status: 422},
  {name: 'a page that is no picture', pages: [new Uint8Array(20)], status: 415},
])('$name never reaches the model', async ({pages, context, status}) => {
  const {send} = await setUp();
  expect((await send(pages, context)).status).toBe(status);
});

test('without a model nothing is recognised', async () => {
  const {standIn, send} = await setUp();
  standIn.services.model = null;
  const detail = 'Распознавание на этом сервере не подключено.';
  expect(await send()).toEqual({status: 409, body: {detail}});
});
