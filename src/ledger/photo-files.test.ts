/*
 * Checks which events keep a photo file in use and which release it, with the clock of the test
 * books moved by hand. Each test puts the same uri into one kind of holder (an output, a purchase,
 * a waiting job, a discarded job) and asks after each step. Steps build on one another, so an
 * answer of true is only telling because the one before it was false or the other holders are
 * gone.
 */
import {expect, it} from 'vitest';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {consumeJob, discardJob, enqueueJob, saveJobDraft} from '#/ledger/jobs/jobs';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../tests/books/books';
import {isPhotoInUse} from './photo-files';

const PHOTO = 'file:///photos/1.jpg';

it('keeps a photo for its record, and for the thirty days in which that can come back', () => {
  const {db, deps, object, material, buy} = openBooks('2026-03-10T09:00:00.000Z');
  const house = object();
  const work = addObjectWork(db, house, {name: 'Штроба', unit: 'м', price: 100}, deps);
  const input = {
    object_id: house,
    work_date: '2026-03-10',
    items: [{object_work_id: work, qty: 1}],
    writeoffs: [],
  };
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(false);
  // The record is the photo's only holder here, so the answer turns from false to true.
  const first = createOutput(db, {...input, photo_uris: [PHOTO]}, deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(true);

  // This input has no photos, so the edit drops the file at once: a replaced version gets no
  // thirty days. The id that comes back is the one to use for the next edit.
  const edited = updateOutput(db, first, input, deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(false);

  // The inner edit puts the photo back before the delete, which leaves only the deleted record to
  // hold it.
  deleteOutput(db, updateOutput(db, edited, {...input, photo_uris: [PHOTO]}, deps), deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(true);
  // 31 days after the delete, just past the time in which the record could be restored.
  deps.at('2026-04-10T09:00:00.000Z');
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(false);

  // Bought and deleted at the April time, so its own thirty days have only begun.
  const purchase = buy(material(), 1, 100, null, {photo_uris: [PHOTO]});
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(true);
  deletePurchase(db, purchase, deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(true);
});

it('keeps the pages of a receipt for as long as its job is there', () => {
  const {db, deps} = openBooks('2026-03-10T09:00:00.000Z');
  // The uri is among the extra pages and not the payload, so a check of the payload alone would
  // miss it.
  const context = {kind: 'receipt' as const, object_id: null, ctx: {}, extra_uris: [PHOTO]};
  const job = enqueueJob(db, {payload_uri: 'file:///receipts/top.jpg', context}, deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(true);
  // Unlike a discarded job, a consumed one lets go of its pages immediately.
  consumeJob(db, job, deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(false);
});

// The uri sits either in the job's context or in its saved form, never in both, so each place is
// proved by itself.
it.each([
  ['of its pages', {extra_uris: [PHOTO]}, {}],
  ['that was taken for its form', {}, {photos: [PHOTO]}],
])('keeps a photo %s for a discarded job, while that can come back', (_, pages, form) => {
  const {db, deps} = openBooks('2026-03-10T09:00:00.000Z');
  const context = {kind: 'receipt' as const, object_id: null, ctx: {}, ...pages};
  const job = enqueueJob(db, {payload_uri: null, context}, deps);
  saveJobDraft(db, job, form, deps);
  discardJob(db, job, deps);
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(true);
  deps.at('2026-04-10T09:00:00.000Z');
  // The discarded job no longer counts as a waiting one, so nothing holds the file once the time
  // to restore it is over.
  expect(isPhotoInUse(db, PHOTO, deps)).toBe(false);
});
