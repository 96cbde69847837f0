import {expect, test} from 'vitest';
import {getJob, jobContext} from '#/ledger/jobs/jobs';
import {openBooks} from '../../../tests/books/books';
import type {ReceiptCapture} from './receipt-jobs';
import {enqueueReceipt} from './receipt-jobs';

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
