/*
 * Checks how captured receipts become jobs: which keys a capture leaves in its job, and how a
 * second scan or a photo takes over a job that exists already. `takeJob` and `settleJob` move a
 * job through its states, because its state and payload decide whether `enqueueCode` keeps it or
 * drops it. Throughout, one receipt must not end up as two jobs.
 */
import {expect, test} from 'vitest';
import {
  getJob,
  jobContext,
  jobFiles,
  listJobs,
  saveJobDraft,
  settleJob,
  takeJob,
} from '#/ledger/jobs/jobs';
import {openBooks} from '../../../tests/books/books';
import type {ReceiptCapture} from './receipt-jobs';
import {enqueueCode, enqueueInstead, enqueueReceipt} from './receipt-jobs';

const ctx = {materials: []};

test.each<[ReceiptCapture, string | null, object]>([
  [{photos: ['1']}, '1', {ctx, extra_uris: []}],
  [
    {photos: ['1', '2', '3'], mode: 'package'},
    '1',
    {ctx: {...ctx, mode: 'package'}, extra_uris: ['2', '3']},
  ],
  [{pdf: '1.pdf'}, '1.pdf', {ctx, file: 'pdf'}],
  [{qr: 'fn=1'}, null, {ctx, qr: 'fn=1'}],
])('the job of %j has only its own keys', (capture, payload, keys) => {
  const {db, deps} = openBooks();
  const job = getJob(db, enqueueReceipt(db, 'house', capture, deps))!;
  expect(job.payload_uri).toBe(payload);
  expect(jobContext(job)).toStrictEqual({kind: 'receipt', object_id: 'house', ...keys});
});

test('a receipt whose code is scanned again waits once, where it was scanned last', () => {
  const {db, deps} = openBooks();
  // The first scan of fn=1 is pending without a payload, so the next one drops it and queues a new
  // job for the house; fn=2 is left alone.
  const scan = (objectId: string | null, qr = 'fn=1') => enqueueCode(db, objectId, qr, deps);
  const other = scan(null, 'fn=2');
  scan(null);
  const last = scan('house');
  expect(listJobs(db).map(({id}) => id)).toEqual([other, last]);

  // Once the job is taken, and after it is done, a scan gives back the same id and only moves it.
  // The last scan changes both its object and the `place` of its draft, while the supplier stays.
  takeJob(db, last, 0);
  expect(scan('house')).toBe(last);
  settleJob(db, last, {status: 'done', result_json: '{}'});
  saveJobDraft(db, last, {supplier: 'База', place: 'house'}, deps);
  expect(scan('house')).toBe(last);
  expect(scan(null)).toBe(last);
  expect(listJobs(db)).toHaveLength(2);
  const {object_id} = jobContext(getJob(db, last)!)!;
  expect([object_id, getJob(db, last)!.draft_json]).toEqual([
    null,
    '{"supplier":"База","place":null}',
  ]);
});

test('a receipt that is photographed because its code brought nothing goes on as one job', () => {
  const {db, deps} = openBooks();
  const waiting = () => listJobs(db).map(job => [job.id, job.payload_uri, jobFiles(job)]);
  const fail = (id: string) => {
    takeJob(db, id, 0);
    settleJob(db, id, {status: 'failed'});
  };
  const photograph = (earlier: string, photo: string) =>
    enqueueInstead(db, earlier, null, {photos: [photo]}, deps);

  const code = enqueueCode(db, null, 'fn=1', deps);
  fail(code);
  // The photo's job inherits fn=1, which is how a later scan finds it. The job of the code had no
  // photos, so no files come back.
  const {jobId: photo, files} = photograph(code, '1');
  expect([waiting(), files]).toEqual([[[photo, '1', ['1']]], []]);
  // Photos that still wait are not given up for a code that has failed once.
  expect(enqueueCode(db, null, 'fn=1', deps)).toBe(photo);

  fail(photo);
  // Now that the photo has failed too, its job is dropped and '1' goes on among the extra files of
  // the new one.
  const again = enqueueCode(db, null, 'fn=1', deps);
  expect(waiting()).toEqual([[again, null, ['1']]]);
  fail(again);
  const second = photograph(again, '2');
  expect([waiting(), second.files]).toEqual([[[second.jobId, '2', ['2']]], ['1']]);
});
