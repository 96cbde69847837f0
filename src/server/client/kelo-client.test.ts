/*
 * Checks the client at its edge: which requests a call puts on the wire, and what it makes of the
 * reply. `wire` builds a client that gets a fixed answer and records what it sends in `lines`. The
 * tables pair a call with the exact lines expected, so a change to a path, header or field order
 * shows up here. Calls to the model are also run without consent, where nothing may be sent.
 */
import {describe, expect, test} from 'vitest';
import type {ReportMapping} from '#/content/report-templates';
import type {WireReportModel} from '#/server/formats/reports';
import {wire} from '../../../tests/server/wire';
import type {KeloClient} from './kelo-client';
import {screenshotRef} from './requests';

const file = (uri: string) => ({uri, name: 'f.bin', type: 'x/y'});
/**
 * The line recorded for an uploaded file: its field name, then the file's name, type and uri.
 */
const part = (name: string, uri = 'a') => `${name}: f.bin x/y from ${uri}`;
const [a, b] = [file('a'), file('b')];
/** The client passes records on as they are. */
const record = {n: 1} as never;
const CONTEXT = 'context={"n":1}';
/**
 * The casts let these fragments stand for whole records, since the client does not check what it
 * sends.
 */
const model = {total: 5} as WireReportModel;
const mapping = {sheet: 'Л'} as ReportMapping;
const job = {razuObject: 's:o'};
const JOB = 'X-Kelo-Razu-Object: s:o';
const AS_JSON = 'Content-Type: application/json';
const letter = {text: 'Спасибо', screen: 'menu', canReply: false};
const LETTER = ['POST /feedback', 'text=Спасибо', 'screen=menu', 'can_reply=false'];

type Call = (client: KeloClient) => Promise<unknown>;

/**
 * A row is a call and the lines it must produce, in order: method and path, headers, fields, then
 * files. The second `receipt` row sends `b` before `a` to show that the order of the photos is
 * kept.
 */
const TO_THE_MODEL: [Call, ...string[]][] = [
  [c => c.voiceOutput(a, record, job), 'POST /llm/voice-output', JOB, CONTEXT, part('audio')],
  [c => c.voicePrices(a, record), 'POST /llm/voice-prices', CONTEXT, part('audio')],
  [c => c.voiceReceipt(a, record, job), 'POST /llm/voice-receipt', JOB, CONTEXT, part('audio')],
  [c => c.receipt(a, record, {}), 'POST /llm/receipt', CONTEXT, part('images')],
  [
    c => c.receipt([b, a], record, job),
    'POST /llm/receipt',
    JOB,
    CONTEXT,
    part('images', 'b'),
    part('images'),
  ],
  [c => c.receiptFile(a, record, job), 'POST /llm/receipt-file', JOB, CONTEXT, part('file')],
  [
    c => c.receiptQr('t=1', record, job),
    'POST /llm/receipt-qr',
    AS_JSON,
    JOB,
    '{"qr":"t=1","context":{"n":1}}',
  ],
  [
    c => c.priceImport([a, b], record),
    'POST /llm/price-import',
    CONTEXT,
    part('files'),
    part('files', 'b'),
  ],
  [c => c.reportText(record), 'POST /llm/report-text', AS_JSON, '{"n":1}'],
  [
    c => c.reportCommand({text: 'убери'}, record),
    'POST /llm/report-command',
    CONTEXT,
    'text=убери',
  ],
  [c => c.specialty({audio: a}, record), 'POST /llm/specialty', CONTEXT, part('audio')],
  [c => c.assistantVoice(a), 'POST /llm/assistant-voice', part('audio')],
  [c => c.templateMap(a), 'POST /llm/template-map', part('template')],
  [c => c.assistant(record), 'POST /assistant', AS_JSON, '{"n":1}'],
];

/** Those of the account are tested against the stand-in, with its routes. */
const OTHERS: [Call, ...string[]][] = [
  [
    c => c.register(),
    'POST /register-device without a token',
    AS_JSON,
    '{"platform":"android","app_version":"1.0.0"}',
  ],
  [c => c.version(), 'GET /version without a token'],
  [c => c.version('rustore'), 'GET /version?channel=rustore without a token'],
  [c => c.content(7), 'GET /content?since=7'],
  [c => c.importSession(record), 'POST /import/session', AS_JSON, '{"context":{"n":1}}'],
  [c => c.importConsume(3), 'DELETE /import/results/3'],
  [
    c => c.renderStandardXlsx(model),
    'POST /report/render',
    'Content-Type: application/x-www-form-urlencoded',
    'template_key=standard&payload=%7B%22model%22%3A%7B%22total%22%3A5%7D%7D',
  ],
  [
    c => c.renderTemplate(a, mapping, model),
    'POST /report/render',
    'payload={"model":{"total":5},"mapping":{"sheet":"Л"}}',
    part('template'),
  ],
  [
    c => c.createReportLink(model, [a, b]),
    'POST /reports',
    'payload={"total":5}',
    part('photos'),
    part('photos', 'b'),
  ],
  [c => c.reportLinkStatus(3), 'GET /reports/3/status'],
  [c => c.revokeReportLink(3), 'DELETE /reports/3'],
  [c => c.sendFeedback(letter), ...LETTER, 'app_version=1.0.0'],
  [c => c.backupStart(record), 'POST /backups/start', AS_JSON, '{"n":1}'],
  [c => c.backupState('../me?x#'), 'GET /backups/uploads/..%2Fme%3Fx%23'],
  [
    c => c.backupPut('u', 0, Uint8Array.of(1, 2)),
    'PUT /backups/uploads/u/chunks/0',
    'Content-Type: application/octet-stream',
    'bytes 1,2',
  ],
  [c => c.backupFinish('u'), 'POST /backups/uploads/u/finish'],
  [c => c.backupLatest('i', 'k'), 'POST /backups/latest', AS_JSON, '{"backup_id":"i","auth":"k"}'],
  [c => c.backupGet('u', 2, 'k'), 'GET /backups/copies/u/chunks/2', 'X-Backup-Auth: k'],
  [c => c.backupDelete('i', 'k'), 'POST /backups/delete', AS_JSON, '{"backup_id":"i","auth":"k"}'],
];

/**
 * Puts the first expected line in front as the test's title, while `lines` still holds it for the
 * comparison.
 */
const named = (calls: typeof OTHERS) =>
  calls.map(([call, ...lines]) => [lines[0], call, lines] as const);

describe('what is sent', () => {
  test.each(named(TO_THE_MODEL))('%s, only with the consent', async (_, call, sent) => {
    // The client reads this through a callback, so the same client sees the change made halfway
    // through the test.
    let consent = false;
    const {client, lines} = wire({}, {hasAiConsent: () => consent});
    await expect(call(client)).rejects.toMatchObject({kind: 'consent', status: undefined});
    expect(lines).toEqual([]);

    consent = true;
    // The answer `{}` fits none of these schemas, so the call still fails, but after the request
    // has gone out.
    await expect(call(client)).rejects.toMatchObject({kind: 'invalid_output'});
    expect(lines).toEqual(sent);
  });

  test.each(named(OTHERS))('%s', async (_, call, sent) => {
    // With consent refused, these calls must still send their requests.
    const {client, lines} = wire({}, {hasAiConsent: () => false});
    // Some of these calls reject the empty answer. Just the sent lines matter here, so either
    // outcome is accepted.
    await Promise.allSettled([call(client)]);
    expect(lines).toEqual(sent);
  });

  test('a letter with all that it can carry', async () => {
    const device = {versionLabel: () => '1.0.0 (7)', deviceModel: () => 'Xiaomi 13'};
    // The reply has a key the schema doesn't know, `more`, which must be gone from the result.
    const {client, lines} = wire({id: 4, more: 1}, device);
    const whole = {...letter, clientId: 'c', supportId: 'AB 123-456', imageUri: 's.png'};
    expect(await client.sendFeedback(whole)).toEqual({id: 4});
    expect(lines).toEqual([
      ...LETTER,
      'app_version=1.0.0 (7)',
      'device_model=Xiaomi 13',
      'client_id=c',
      'support_id=AB 123-456',
      'file: screenshot.png image/png from s.png',
    ]);
  });

  // Percent-encoding leaves dots as they are, so an id of ".." would give
  // `/backups/uploads/../finish`, which resolves to `/backups/finish`. Such ids have to be refused
  // before anything is sent.
  test.each(['', '.', '..'])(
    'nothing for the id "%s", which would name another route',
    async id => {
      const {client, lines} = wire();
      await expect(client.backupFinish(id)).rejects.toMatchObject({kind: 'rejected'});
      expect(lines).toEqual([]);
    },
  );

  // One slash at the end of the endpoint is dropped before the path is added. With two, the second
  // stays, so the address keeps a double slash.
  test.each([
    ['https://a.example/api/', 'https://a.example/api/auth/logout'],
    ['https://a.example/api//', 'https://a.example/api//auth/logout'],
  ])('under %s', async (endpoint, address) => {
    const {client, lines} = wire({}, {getEndpoint: () => endpoint});
    await client.authLogout();
    expect(lines).toEqual([`POST ${address}`]);
  });

  // The type comes from the extension of the last path segment, whatever its case. Dots in a
  // folder, a host or the query don't count: "shot.PNG?x=1.5" is a PNG, while "media.png/17" has
  // no extension and becomes a JPEG, as does the unlisted "heic".
  test.each([
    ['file:///a.b/shot.PNG?x=1.5', 'screenshot.png', 'image/png'],
    ['file:///shot.webp', 'screenshot.webp', 'image/webp'],
    ['file:///shot.heic', 'screenshot.jpg', 'image/jpeg'],
    ['content://media.png/17', 'screenshot.jpg', 'image/jpeg'],
  ])('the screenshot %s', (uri, name, type) => {
    expect(screenshotRef(uri)).toEqual({uri, name, type});
  });
});

describe('what comes back', () => {
  const result = {works: [], materials: [], norms: [], warnings: []};
  const waiting = {id: 1, created_at: '2026-03-10', result};

  // A row holds the title, the call, the server's answer and the value the caller gets. The
  // introduction is taken out of its object, the spoken question is trimmed, and the backup's
  // record passes unchecked. The answer 12 arrives as the text "12", hence the bytes 0x31 and
  // 0x32.
  test.each<[string, Call, unknown, unknown]>([
    ['an introduction', c => c.reportText(record), {intro: 'Готово'}, 'Готово'],
    ['a question', c => c.assistantVoice(a), {text: ' Сколько?\n'}, 'Сколько?'],
    ['waiting price lists', c => c.importPending(), {results: [waiting]}, [waiting]],
    ["a backup's record", c => c.backupState('u'), {any: 1}, {any: 1}],
    ['bytes', c => c.backupGet('u', 0, 'k'), 12, Uint8Array.of(0x31, 0x32)],
  ])('%s', async (_, call, answer, given) => {
    expect(await call(wire(answer).client)).toEqual(given);
  });

  // As JSON this is 30,009 characters, longer than both limits on `raw`.
  const long = {id: 'x'.repeat(30_000)};

  // The last column is the `raw` text kept in the error: 20,000 characters by default, 2000 for a
  // letter, and for price lists just the entry that failed.
  test.each<[string, Call, unknown, string]>([
    ['a reply', c => c.me(), long, JSON.stringify(long).slice(0, 20_000)],
    ['notification settings', c => c.notify.prefs(), {groups: []}, '{"groups":[]}'],
    ["a letter's number", c => c.sendFeedback(letter), long, JSON.stringify(long).slice(0, 2000)],
    [
      'one price list of two',
      c => c.importPending(),
      {results: [waiting, {...waiting, result: 5}]},
      '5',
    ],
  ])('%s that breaks the contract', async (_, call, answer, raw) => {
    // The status stays 200, because the request itself succeeded and the content was at fault.
    await expect(call(wire(answer).client)).rejects.toMatchObject({
      kind: 'invalid_output',
      message: 'ответ сервера не по контракту',
      status: 200,
      raw,
    });
  });
});
