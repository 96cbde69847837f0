/*
 * Checks which step the guide offers as the books fill up, and on which object. Each test opens
 * books of its own, enters work, reports or payments, and asks `nextGuideStep` again after each
 * change. Together they cover the usual order of steps, work paid at once, dictated and
 * photographed input, a crew member's objects and books without an open object.
 */
import {expect, it} from 'vitest';
import {llmJobs} from '#/db/schema/records';
import {enqueueJob} from '#/ledger/jobs/jobs';
import {setObjectStatus} from '#/ledger/objects/objects';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {billingMember} from '../../../tests/team/billing-member';
import {dismissGuideStep, nextGuideStep} from './first-steps';

const MARCH: [string, string] = ['2026-03-01', '2026-03-31'];

it('leads from the first object to the first payment', () => {
  const {db, deps, object, work, buy, material, report, payment} = openBilledBooks();
  const step = () => {
    const next = nextGuideStep(db);
    return next && [next.key, next.objectId];
  };
  expect(step()).toEqual(['object', null]);
  const older = object();
  deps.at('2026-03-11T09:00:00.000Z');
  const newer = object();
  // No work is entered yet, so the newest open object is taken.
  expect(step()).toEqual(['output', newer]);
  work(older, '2026-03-10', 1000_00);
  // Work on the older object now outweighs the newer one's later creation.
  expect(step()).toEqual(['purchase', older]);
  dismissGuideStep(db, 'purchase', deps);
  report(older, MARCH);
  // A report that has not been sent leaves the step undone.
  expect(step()).toEqual(['report', older]);
  report(older, MARCH, {sent_at: deps.now()});
  work(newer, '2026-03-11', 50);
  // The newer object has the later work, but the payment belongs to the object whose report was
  // sent.
  expect(step()).toEqual(['payment', older]);
  payment(older, 100);
  expect(step()).toBeNull();
  buy(material(), 1, 100);
  expect(step()).toBeNull();
});

it('leads to no bill for work that was paid at the door', () => {
  const {db, deps, object, work, payment} = openBilledBooks();
  const [house, visit] = [object(), object()];
  dismissGuideStep(db, 'purchase', deps);
  work(visit, '2026-03-11', 2000_00);
  payment(visit, 2000_00);
  // The visit earned 2000_00 and was paid 2000_00, so no object waits for a bill and the report
  // step has nowhere to lead.
  expect(nextGuideStep(db)).toBeNull();
  work(house, '2026-03-10', 1000_00);
  // The visit's work is a day later, yet the house is chosen, as the search passes over an object
  // with nothing due.
  expect(nextGuideStep(db)).toMatchObject({key: 'report', objectId: house});
});

it('goes on with what was dictated or photographed, and never asks for it again', () => {
  const {db, deps, object} = openBilledBooks();
  const house = object();
  const context = {kind: 'voice_output', object_id: house, ctx: null} as const;
  const jobId = enqueueJob(db, {payload_uri: 'file:///voice.m4a', context}, deps);
  expect(nextGuideStep(db)).toMatchObject({key: 'output', begun: 'unread'});
  db.update(llmJobs).set({status: 'done'}).run();
  expect(nextGuideStep(db)).toMatchObject({key: 'output', begun: {kind: 'voice', jobId}});
  dismissGuideStep(db, 'output', deps);
  expect(nextGuideStep(db)?.key).toBe('purchase');
  const receipt = {kind: 'receipt', object_id: null, ctx: null} as const;
  enqueueJob(db, {payload_uri: 'file:///receipt.jpg', context: receipt}, deps);
  // A queued receipt is enough to finish the purchase step, before any purchase is booked.
  expect(nextGuideStep(db)?.key).toBe('report');
});

it("leaves a payment to the owner on whose object a crew's member works", async () => {
  const {db, work, buy, queued} = await billingMember();
  work(10);
  expect(nextGuideStep(db)?.hint).toContain('встанет на объект');
  buy(100);
  expect(nextGuideStep(db)?.key).toBe('report');
  expect(nextGuideStep(db)?.hint).toContain('«Отправить заказчику»');
  await queued();
  expect(nextGuideStep(db)).toBeNull();
});

it('has nothing to say without an object to say it about', () => {
  const {db, deps, object} = openBilledBooks();
  dismissGuideStep(db, 'object', deps);
  // With the first step dismissed the next one needs an object, and there is none.
  expect(nextGuideStep(db)).toBeNull();
  setObjectStatus(db, object(), 'done', deps);
  expect(nextGuideStep(db)).toBeNull();
});
