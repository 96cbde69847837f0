/*
 * Checks the gathering of waiting things against real tables, and then the wording of the chip
 * built from their counts. The first test fills the books with one case for each rule, including
 * deleted and sent records that must not count. The others work on plain counts without a
 * database.
 */
import {expect, it, test} from 'vitest';
import {stamp} from '#/db/deps';
import {objects} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {JobContext} from '#/ledger/jobs/jobs';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {attentionChip, attentionCounts, attentionItems, NO_ATTENTION} from './attention';

it('counts what waits, each thing once', () => {
  const {db, deps, object, work, report} = openBilledBooks();
  const site = object();
  work(site, '2026-03-31', 100_00);
  const job = (kind: JobContext['kind'], values: Partial<typeof llmJobs.$inferInsert>) => {
    const context_json = JSON.stringify({kind, object_id: site});
    db.insert(llmJobs)
      .values({...stamp(deps), kind, context_json, ...values})
      .run();
  };
  // Of the two finished jobs that are not deleted, the receipt waits for confirmation while the
  // voice output shows up as an output draft.
  job('receipt', {status: 'done'});
  job('voice_output', {status: 'done'});
  job('receipt', {status: 'done', deleted_at: deps.now()});
  job('receipt', {status: 'processing'});
  // Without a status the job is pending, and so queued.
  job('receipt', {});
  // Having a wait_until is enough to make a pending job limited; the date is not compared with the
  // current time.
  job('receipt', {wait_until: '2026-03-11'});
  job('receipt', {status: 'failed'});

  const march: [string, string] = ['2026-03-01', '2026-03-31'];
  // The one report expected to remain: the next two are sent or deleted, and the last belongs to a
  // deleted object.
  const draft = report(site, march);
  report(site, march, {sent_at: deps.now()});
  report(site, march, {deleted_at: deps.now()});
  const gone = {...stamp(deps), name: 'Снесён', deleted_at: deps.now()};
  db.insert(objects).values(gone).run();
  report(gone.id, march);

  const items = attentionItems(db);
  expect(items.reportDrafts).toEqual([
    expect.objectContaining({id: draft, objectId: site, objectName: 'Дом', from: march[0]}),
  ]);
  // Queued is 1 pending plus 1 processing, and drafts is 1 voice output plus 1 report. The single
  // import is the number passed in.
  expect(attentionCounts(items, 1)).toEqual({
    queued: 2,
    limited: 1,
    confirm: 1,
    drafts: 2,
    failed: 1,
    imports: 1,
  });
});

// Jobs that only stand in the queue leave the chip without accent. Imports are named without their
// number, so 2 of them still read as one phrase.
test.each([
  [{}, null],
  [{queued: 1}, {text: '1 в очереди', accent: false}],
  [{imports: 2}, {text: 'прайс с ПК', accent: true}],
  [
    {confirm: 2, drafts: 1, imports: 1, failed: 1, limited: 3, queued: 4},
    {
      text: '2 к подтверждению · 1 черновик · прайс с ПК · 1 не разобрано · 3 ждут лимита · 4 в очереди',
      accent: true,
    },
  ],
])('%o make the chip %o', (counts, chip) => {
  expect(attentionChip({...NO_ATTENTION, ...counts})).toEqual(chip);
});

test('what is left on closed objects stands in the chip, also alone', () => {
  expect(attentionChip(NO_ATTENTION, 2)).toEqual({text: '2 на закрытых объектах', accent: false});
  expect(attentionChip({...NO_ATTENTION, drafts: 1}, 2)).toEqual({
    text: '1 черновик · 2 на закрытых объектах',
    accent: true,
  });
  // The bills to be mended come before the closed objects, and 1 takes the singular form.
  expect(attentionChip(NO_ATTENTION, 2, 1)?.text).toBe(
    '1 отчёт ждёт исправления · 2 на закрытых объектах',
  );
});
