/*
 * Drives the recognition routes of a test server whose model gives scripted answers. A test
 * scripts the answer for a task, sends a request as a device, and then checks the reply or what
 * the model was handed. The script has to be set before the request that uses it. Each test calls
 * setUp for a server of its own, so scripts and recorded calls don't mix.
 */
import {expect, test} from 'vitest';
import {bareDevice, formOf} from '../../tests/server/device';
import {CLIP, JPEG, PDF, PNG} from '../../tests/server/pictures';
import {testStandIn} from '../../tests/server/stand-in';

const materials = [{id: 'cable', name: 'Кабель', unit: 'м'}];
const works = [{id: 'socket', name: 'Розетка', unit: 'шт', price: 350}];
const CONTEXT = JSON.stringify({materials});
/**
 * The amount is qty times price, 2 × 50 = 100, so a reply that zeroes or replaces prices is easy
 * to tell from one that keeps them.
 */
const LINE = {name: 'Кабель', qty: 2, unit: 'м', price: 50, amount: 100, confidence: 0.9};

/**
 * One line per argument, alike but for the match. The total stays 100 however many lines there
 * are, and with no arguments the list is empty.
 */
function receipt(...matches: (string | null)[]) {
  const items = matches.map(material_match => ({...LINE, material_match}));
  return {supplier: null, doc_date: null, total: 100, items, warnings: []};
}

async function setUp() {
  const standIn = testStandIn();
  const device = await bareDevice(standIn);
  // Both defaults are valid, so a test can spoil one and leave the other. The context goes out as
  // raw text, which lets a test send one that breaks the schema.
  const send = (pages = [JPEG], context = CONTEXT) =>
    device.send(
      'POST /llm/receipt',
      formOf(
        {context},
        pages.map(page => ['images', page]),
      ),
    );
  const ask = (path: string, context: object, ...files: [string, typeof JPEG][]) =>
    device.send(`POST /llm/${path}`, formOf({context: JSON.stringify(context)}, files));
  return {standIn, device, send, ask};
}

test('the model gets the schema, the context and the pages, and matches only what was listed', async () => {
  const {standIn, send} = await setUp();
  // Two claims here must not survive: a match that isn't among the materials, and a source that is
  // for the route to state.
  const answer = JSON.stringify({...receipt('cable', 'invented', null), source: 'fns'});
  // The JSON is wrapped in a Markdown fence and still has to be found.
  standIn.model.script('receipt', `\`\`\`json\n${answer}\n\`\`\``);
  expect((await send([PNG, JPEG])).body).toEqual({
    ...receipt('cable', null, null),
    source: 'photo',
  });
  // The listed context goes to the model word for word, and the pages follow it in the order they
  // were sent, each with its own type.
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

// Three ways to be unusable: no JSON at all, a text where the list of items belongs, and two
// objects where one is expected.
test.each([
  'Не вижу чека',
  JSON.stringify({...receipt(), items: 'не читаются'}),
  `${JSON.stringify(receipt())}\n${JSON.stringify(receipt('cable'))}`,
])('the answer %s is handed on as unusable', async raw => {
  const {standIn, send} = await setUp();
  standIn.model.script('receipt', raw);
  expect(await send()).toMatchObject({
    status: 422,
    body: {detail: {code: 'llm_invalid_output', raw}},
  });
});

// Eight pages are the most a receipt may have, so nine is the first count refused. Twenty zero
// bytes carry no picture signature, hence 415 and not 422.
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
  const {standIn, send, ask} = await setUp();
  standIn.services.model = null;
  const detail = 'Распознавание на этом сервере не подключено.';
  expect(await send()).toEqual({status: 409, body: {detail}});
  // This route states its own status for a missing model; the others answer 409, as above.
  expect((await ask('assistant-voice', {}, ['audio', CLIP])).status).toBe(503);
});

test('dictated work gets its prices from the context or the speaker, and keeps a sum that was told', async () => {
  const {standIn, ask} = await setUp();
  // The price of 1 is the model's own and must turn up in no reply.
  const said = {work_name: 'Розетка', qty: 2.5, unit: 'шт', price: 1, amount: 0, confidence: 1};
  const buy = {name: 'Клей', material_match: 'glue', qty: 1, unit: null, who: 'self', note: null};
  // The listed work costs 350 although 500 was spoken, the unlisted one falls back to the spoken
  // 500, and the last has neither and gets 0 but keeps its sum. February 30 doesn't exist, so that
  // due date becomes null.
  standIn.model.script('voice_output', {
    transcript: '',
    items: [
      {...said, work_match: 'socket', spoken_price: 500},
      {...said, work_match: 'invented', spoken_price: 500},
      {...said, work_match: null, spoken_price: null, amount: 4000_00},
    ],
    writeoffs: [],
    buys: ['2026-02-28', '2026-02-30'].map(due_date => ({...buy, due_date})),
    warnings: [],
  });
  const context = {works, materials: [], norms: []};
  expect((await ask('voice-output', context, ['audio', CLIP])).body).toMatchObject({
    items: [
      {work_match: 'socket', price: 350, amount: 0},
      {work_match: null, price: 500, amount: 0},
      {price: 0, amount: 4000_00},
    ],
    buys: [{material_match: null, due_date: '2026-02-28'}, {due_date: null}],
  });
});

test.each([
  {path: 'voice-receipt', task: 'voice_receipt', part: 'audio', file: CLIP, source: 'voice'},
  {path: 'receipt-file', task: 'receipt', part: 'file', file: PDF, source: 'photo'},
])('$path names its source and takes no other kind of file', async ({path, task, ...sent}) => {
  const {standIn, ask} = await setUp();
  standIn.model.script(task, {...receipt('cable'), transcript: 'кабель'});
  const {body} = await ask(path, {materials}, [sent.part, sent.file]);
  expect(body).toMatchObject({...receipt('cable'), source: sent.source});
  // A JPEG is neither a recording nor a PDF, so both routes refuse it by its bytes.
  expect((await ask(path, {materials}, [sent.part, JPEG])).status).toBe(415);
  // One byte over 10 MiB. Zero bytes are of no accepted kind either, so 413 shows that the size is
  // judged before the kind.
  expect((await ask(path, {materials}, [sent.part, new Uint8Array(10_485_761)])).status).toBe(413);
});

test('a package has no prices', async () => {
  const {standIn, ask} = await setUp();
  // The scripted line has a price of 50 and an amount of 100; in the reply both are 0, while the
  // quantity of 2 stays.
  standIn.model.script('receipt', receipt('cable'));
  const {body} = await ask('receipt', {materials, mode: 'package'}, ['images', JPEG]);
  expect(body).toMatchObject({total: null, items: [{qty: 2, price: 0, amount: 0}]});
});

test('price lists are numbered, and a source that names no file is dropped', async () => {
  const {standIn, ask} = await setUp();
  const work = {name: 'Розетка', work_match: 'socket', unit: 'шт', price: 400, confidence: 1};
  const rest = {materials: [], norms: [], warnings: []};
  // Two files are sent, so source 3 names none. Only that number goes; the work itself stays.
  standIn.model.script('price_import', {works: [{...work, src: [2, 3]}], ...rest});
  const table = new TextEncoder().encode('Розетка;4');
  const {body} = await ask('price-import', {works, materials}, ['files', PNG], ['files', table]);
  expect(body).toMatchObject({works: [{...work, src: [2]}], files: [{n: 1}, {n: 2}]});
  // Both files bear the same name, so only the number in the label before each tells them apart.
  // The table travels as text, the picture as bytes.
  expect(standIn.model.calls[0]?.messages[1]).toMatchObject({
    parts: [
      {},
      {text: 'Файл 1: a.jpg'},
      {bytes: PNG},
      {text: 'Файл 2: a.jpg'},
      {text: 'Розетка;4'},
    ],
  });
});

test('a trade is one of those on offer', async () => {
  const {standIn, device} = await setUp();
  const context = JSON.stringify({presets: [{key: 'hvac', title: 'Климат', description: ''}]});
  const tell = (text: string) => device.send('POST /llm/specialty', formOf({context, text}));
  standIn.model.script('specialty', {transcript: '', presets: ['roofs', 'hvac'], unmatched: null});
  expect((await tell('кондиционеры')).body).toMatchObject({presets: ['hvac']});
  // A blank text counts as none, and there is no recording to fall back on.
  expect((await tell(' ')).status).toBe(422);
});

test('the lines of a QR code are the tax service’s, and the model only matches them', async () => {
  const {standIn, device} = await setUp();
  const scan = (fp: string) =>
    device.send('POST /llm/receipt-qr', {
      qr: `t=20260301T1200&s=9.00&fn=7281440500123456&i=42&fp=${fp}&n=1`,
      context: {materials},
    });
  const items = [
    {name: 'Пакет', qty: 1, price: 800},
    {name: 'ВВГ', qty: 2, price: 50},
  ];
  // The total agrees with the lines, 1 × 800 + 2 × 50 = 900, and with the 9.00 in the code.
  const head = {supplier: 'База', doc_date: '2026-03-01', total: 900};
  standIn.fileReceipt({fn: '7281440500123456', i: '42', fp: '777'}, {...head, items});
  const match = {material_match: 'cable', unit: 'м', confidence: 0.9};
  // The index counts from 0, so this match belongs to the second line. The first gets the
  // defaults: no match, a plain unit and zero confidence.
  standIn.model.script('receipt_match', {matches: [{index: 1, ...match}], warnings: []});

  expect((await scan('777')).body).toEqual({
    ...head,
    items: [
      {...items[0], amount: 800, material_match: null, unit: 'шт', confidence: 0},
      {...items[1], amount: 100, ...match},
    ],
    warnings: [],
    source: 'fns',
  });
  // With the model gone an unknown receipt still gives 404, so the receipt is looked up before a
  // model is asked for.
  standIn.services.model = null;
  expect(await scan('778')).toEqual({status: 404, body: {detail: 'Чек не найден в ФНС'}});
});
