/*
 * Feeds sample replies to the schemas of several formats and to the arguments of one assistant
 * tool. The first table pairs a good reply with faults that must be refused, the second shows what
 * a schema makes of doubtful or absent fields, and the third checks that spoken names come out
 * capitalized. The samples at the top are shared: most rows spread one and change only the field
 * in question.
 */
import {describe, expect, test} from 'vitest';
import type {z} from 'zod';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {
  AccountViewSchema,
  DeviceMeSchema,
  MaxLoginStatusSchema,
  RegisterDeviceResponseSchema,
  SourceStatusSchema,
} from './account';
import {ASSISTANT_TOOLS, AssistantResponseSchema} from './assistant';
import {ContentResponseSchema} from './content';
import {ImportSessionSchema, PriceImportResultWorkSchema} from './price-import';
import {ReceiptResultSchema} from './receipts';
import {ReportCommandSchema, ReportLinkStatusSchema, ReportTextResultSchema} from './reports';
import {VoicePricesResultSchema} from './voice';

/**
 * Repeats the same object, not copies of it, which is enough here because parsing leaves its input
 * alone.
 */
const times = <T>(count: number, item: T) => Array.from({length: count}, () => item);

const work = {name: 'Штроба', work_match: null, unit: 'м', price: 30_000, confidence: 1};
const variant = {price: 1, src: [1], count: 1};
const receipt = {supplier: null, doc_date: null, total: null, items: [], warnings: []};
/**
 * Every field is present, though most are null: null is a valid answer, while a missing pct is
 * among the faults below.
 */
const command = {
  op: 'include_materials',
  section: null,
  pct: null,
  ref: null,
  name: null,
  unit: null,
  qty: null,
  price: -100,
  percent_of_materials: null,
  on: true,
};
const link = {status: 'expired', accepted_by: 'Анна', accepted_at: '2026-03-01', comments: []};
const session = {
  code: '123456',
  display: '123 456',
  expires_at: '2026-03-10T12:00:00+03:00',
  url: 'a.example',
};
const pack = {kind: 'preset', key: 'electric', version: 1, payload: {}};
/**
 * Blank arguments are deliberate: they have to pass the reply's schema, as for a tool that takes
 * none.
 */
const call = {id: '1', name: 'run_audit', arguments: ''};
const calls = (count: number) => ({kind: 'tool_calls', calls: times(count, call)});

describe('the limits of a reply', () => {
  // Each fault holds only the fields that it spoils and is laid over the good reply. Limits are
  // tried from both sides: 16 calls pass, 17 and 0 don't. A field set to undefined stands for a
  // missing one, as with the account of a finished login.
  test.each<[string, z.ZodType, object, object[]]>([
    [
      'a token',
      RegisterDeviceResponseSchema,
      {device_token: 'a'.repeat(32)},
      [{device_token: 'a'.repeat(31)}],
    ],
    [
      'a finished login',
      MaxLoginStatusSchema,
      {state: 'done', account: null},
      [{account: undefined}],
    ],
    ['a receipt', ReceiptResultSchema, receipt, [{items: undefined}, {items: 'нет'}]],
    [
      'an imported work',
      PriceImportResultWorkSchema,
      {...work, src: times(10, 1), variants: times(20, variant)},
      [{variants: times(21, variant)}, {variants: [{...variant, count: 0}]}],
    ],
    ['a report command', ReportCommandSchema, command, [{op: 'rename'}, {pct: undefined}]],
    [
      'an introduction',
      ReportTextResultSchema,
      {intro: 'а'.repeat(1200)},
      [{intro: ''}, {intro: 'а'.repeat(1201)}],
    ],
    ["a link's status", ReportLinkStatusSchema, link, [{status: 'accepted'}]],
    ['an import session', ImportSessionSchema, session, [{expires_at: '2026-03-10T12:00:00'}]],
    [
      'content',
      ContentResponseSchema,
      {version: 0, packs: [pack]},
      [{packs: [{...pack, version: 0}]}],
    ],
    [
      "the assistant's calls",
      AssistantResponseSchema,
      {turn_token: 't', reply: calls(16)},
      [{reply: calls(17)}, {reply: calls(0)}, {turn_token: ''}],
    ],
  ])('%s', (_, schema, good, faults) => {
    // The extra key must be dropped without an error, so a server that adds a field doesn't break
    // the app.
    expect(schema.parse({...good, unknown: 1})).toEqual(good);
    // Collects the faults that were wrongly accepted, so a failure prints them instead of a bare
    // true or false.
    expect(faults.filter(fault => schema.safeParse({...good, ...fault}).success)).toEqual([]);
  });
});

test.each<[string, z.ZodType, object, object]>([
  [
    'a bad support number is none',
    AccountViewSchema,
    {phone: null, support_id: 'ab 123-456'},
    {phone: null, support_id: null},
  ],
  ['an absent one stays absent', AccountViewSchema, {phone: null}, {phone: null}],
  ['silence about the account is no sign-out', DeviceMeSchema, {device_id: 1}, {device_id: 1}],
  [
    'bad options are none',
    SourceStatusSchema,
    {ask: true, options: [{key: 'vk2', title: 'ВК'}]},
    {ask: true},
  ],
])('%s', (_, schema, reply, taken) => {
  // Text drops undefined keys but keeps null. Options caught as undefined thus count as absent,
  // while a support number turned into null must differ from one that never came.
  expect(JSON.stringify(schema.parse(reply))).toBe(JSON.stringify(taken));
});

/**
 * Carries the name under three keys, so one object suits schemas that call it work_name,
 * material_name or name; each drops the keys it doesn't know.
 */
const said = {work_name: 'штроба', material_name: 'штроба', name: 'штроба', qty: 1, unit: 'м'};
const output = {transcript: '', items: [said], writeoffs: [], buys: [], warnings: []};

// Lists that a row doesn't test are emptied, so the capitalized name can come only from the field
// in its title.
test.each<[string, z.ZodType, object]>([
  ['a work', VoiceOutputResultSchema, output],
  ['a room', VoiceOutputResultSchema, {...output, items: [], room: 'штроба'}],
  ['material', VoiceOutputResultSchema, {...output, items: [], writeoffs: [said]}],
  ['a wish', VoiceOutputResultSchema, {...output, items: [], buys: [said]}],
  ['a price', VoicePricesResultSchema, {transcript: '', prices: [said], warnings: []}],
  ['a purchase', ReceiptResultSchema, {...receipt, items: [said]}],
  ["a bill's line", ReportCommandSchema, {...command, name: 'штроба'}],
  ["the assistant's line", ASSISTANT_TOOLS.propose_receipt.args, {object_id: null, lines: [said]}],
])('%s that was said is named as if it was written', (_, schema, answer) => {
  const read = JSON.stringify(schema.parse(answer));
  // The search is case-sensitive. The second half also fails if only some of the names were
  // capitalized, or if an unknown key was kept with its lower-case text.
  expect([read.includes('Штроба'), read.includes('штроба')]).toEqual([true, false]);
});
