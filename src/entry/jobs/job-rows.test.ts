/*
 * Pins down the wording and the routes that a job gets: its title, its subtitle, its confirmation
 * screen and its manual form, and also the texts of an unsent report. The job factory fills in a
 * pending receipt and each case overrides only what it is about; read builds on it for a receipt
 * that has been recognised. Only the title test needs a database, since object names are looked up
 * there.
 */
import {expect, test} from 'vitest';
import type {Job} from '#/ledger/jobs/jobs';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import type {ReceiptResult} from '#/server/formats/receipts';
import {objects} from '#/db/schema/ledger';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {memoryDb} from '../../../tests/support';
import {manualEntryOf} from './job-targets';
import {jobSubtitle, jobTitles, reportDraftTexts} from './job-texts';

/**
 * Months count from zero, so 2 is March: half past midnight on 10 March, local time. In a zone
 * well east of Greenwich the ISO string says 9 March, so a title that cut the day out of the
 * string would fail against "10.03 00:30".
 */
const AFTER_MIDNIGHT = new Date(2026, 2, 10, 0, 30).toISOString();

/**
 * `values` are spread last, so a context_json given there replaces the built one and `ctx` then
 * has no effect.
 */
function job(values: Partial<Job>, ctx: unknown = {}): Job {
  // Taken out first so that the column and the kind inside context_json agree.
  const kind = values.kind ?? 'receipt';
  return {
    id: 'job',
    created_at: AFTER_MIDNIGHT,
    updated_at: AFTER_MIDNIGHT,
    deleted_at: null,
    kind,
    payload_uri: null,
    context_json: JSON.stringify({kind, object_id: 'house', ctx}),
    status: 'pending',
    attempts: 0,
    result_json: null,
    error: null,
    wait_until: null,
    draft_json: null,
    error_kind: null,
    ...values,
  };
}

/**
 * Points to an object that the test never inserts, so the title must leave the place out.
 */
const GONE = JSON.stringify({kind: 'voice_output', object_id: 'gone', ctx: {}});
/**
 * The s field holds the sum in rubles, 1310.50. The case that uses the code has no result, so its
 * title can get the 1 310,50 ₽ only from here.
 */
const CODE = 't=20260309T1415&s=1310.50&fn=99&i=40&fp=01&n=1';

const read = (result: Partial<ReceiptResult>) =>
  job({status: 'done', result_json: JSON.stringify({...RECEIPT, ...result})});

// Sums are in kopecks: a total of 373000 is shown as 3 730 ₽. The context '{' does not parse, and
// such a job gets no place at all, not even the "склад" of a receipt without an object.
test.each([
  [job({kind: 'voice_output'}), 'Голос · Дом'],
  [job({kind: 'voice_output', context_json: GONE}), 'Голос'],
  [job({}), 'Чек / накладная · Дом'],
  [job({}, {mode: 'package'}), 'Упаковка · Дом'],
  [job({kind: 'voice_receipt'}, {mode: 'package'}), 'Приход голосом · Дом'],
  [job({context_json: '{'}), 'Чек / накладная'],
  [read({supplier: 'База', total: 373000}), 'Чек / накладная · База · 3 730 ₽ · Дом'],
  [read({supplier: null, items: [receiptItem(), receiptItem()]}), 'Чек / накладная · 40 ₽ · Дом'],
  [
    job({context_json: JSON.stringify({kind: 'receipt', object_id: null, qr: CODE})}),
    'Чек / накладная · 1 310,50 ₽ · склад',
  ],
])('a job is titled by its kind, its place and its time on the phone: %#', (row, label) => {
  const db = memoryDb();
  const house = {id: 'house', created_at: AFTER_MIDNIGHT, updated_at: AFTER_MIDNIGHT, name: 'Дом'};
  db.insert(objects).values(house).run();
  // Any whitespace, no-break spaces included, becomes a plain space, so the labels above can be
  // typed with ordinary ones.
  expect(jobTitles(db)(row).replaceAll(/\s/g, ' ')).toBe(`${label} · 10.03 00:30`);
});

// The wait_until cases cover both forms, a bare date and a full timestamp. The processing case
// carries one as well, to show that the status wins over the wait.
test.each<[Partial<Job>, string]>([
  [{}, 'сохранено на телефоне · отправлю на разбор, как только будет связь'],
  [
    {error: 'нет связи', error_kind: 'network', attempts: 1},
    'не отправилось (нет связи) · повторю сам, когда будет связь',
  ],
  [{error: 'занят', error_kind: 'server'}, 'сервер не справился (занят) · скоро повторю сам'],
  [{error: 'занят', attempts: 1}, 'сервер не справился (занят) · скоро повторю сам'],
  [{wait_until: '2026-04-01'}, 'разберу после 01.04.2026 · ручной ввод работает всегда'],
  [{wait_until: AFTER_MIDNIGHT}, 'разберу через ~30 мин · ручной ввод работает всегда'],
  [
    {status: 'processing', kind: 'voice_output', wait_until: '2026-03-01'},
    'запись принята, расшифровываю · обычно до минуты',
  ],
  [{status: 'failed'}, 'модель не справилась'],
])('a job with %o says what it waits for', (values, subtitle) => {
  // Consent is given in all these cases, so the wording for missing consent is not covered here.
  expect(jobSubtitle(job(values), true)).toBe(subtitle);
});

// A voice_receipt leads to a form without an objectId, although its context names the house. A job
// without any context still gets its form, just with no object filled in.
test.each<[Partial<Job>, string, string, object]>([
  [{kind: 'voice_output'}, 'voice', '/output/new', {objectId: 'house'}],
  [{kind: 'voice_output', context_json: null}, 'voice', '/output/new', {}],
  [{kind: 'receipt'}, 'receipt', '/purchase/new', {objectId: 'house'}],
  [{kind: 'voice_receipt'}, 'receipt', '/purchase/new', {}],
])('a job with %o leads to its forms', (values, confirmation, pathname, params) => {
  expect(confirmationOf(job(values)).pathname).toBe(`/confirm/${confirmation}/[id]`);
  expect(manualEntryOf(job(values))).toEqual({pathname, params: {jobId: 'job', ...params}});
});

test('an unsent report shows its object, its days and its total', () => {
  const draft = {
    id: 'report',
    objectId: 'house',
    objectName: 'Дом',
    from: '2026-03-01',
    to: '2026-03-31',
    updated_at: AFTER_MIDNIGHT,
  };
  // 150_000 kopecks are 1 500 ₽. Without the third argument the subtitle says the report is not
  // sent; below, the customer's remark takes that place.
  const {title, subtitle} = reportDraftTexts(draft, 150_000);
  expect(title).toBe('Дом · 01.03 - 31.03');
  expect(subtitle).toMatch(/^1\s500\s₽ · не отправлен/);
  const returned = reportDraftTexts(draft, 150_000, 'заказчик вернул: Кухня').subtitle;
  expect(returned).toMatch(/^1\s500\s₽ · заказчик вернул: Кухня/);
});
