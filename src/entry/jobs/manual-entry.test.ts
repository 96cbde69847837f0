/*
 * Checks that a job typed by hand is dated by the day of its capture, not the day of typing. Each
 * kind is queued in a test ledger, and the form is opened from the very route that manualEntryOf
 * gives.
 */
import {expect, test} from 'vitest';
import {readOutput} from '#/entry/output/read-output';
import {readPurchase} from '#/entry/purchase/read-purchase';
import type {JobContext} from '#/ledger/jobs/jobs';
import {discardJob, enqueueJob, getJob} from '#/ledger/jobs/jobs';
import {openForm} from '#/widgets/forms/form-state';
import {openBooks} from '../../../tests/books/books';
import {manualEntryOf} from './job-targets';

const RECORDED = '2026-03-07';
const TODAY = '2026-03-10';

test.each<JobContext['kind']>(['voice_output', 'receipt', 'voice_receipt'])(
  'a %s that is typed days later is of the day of its capture',
  kind => {
    const {db, deps, object} = openBooks();
    const context = {kind, object_id: object(), ctx: {today: RECORDED}} as JobContext;
    const id = enqueueJob(db, {payload_uri: 'file', context}, deps);
    const {pathname, params} = manualEntryOf(getJob(db, id)!);
    // A function, so that the form is read anew on each call: once while the job waits and once
    // after it was discarded, when the date must still be found.
    const date = () =>
      pathname === '/output/new'
        ? openForm(readOutput(db, params), TODAY)!.fields.entry.date
        : openForm(readPurchase(db, params), TODAY)!.fields.date;
    expect(date()).toBe('07.03.2026');
    discardJob(db, id, deps);
    expect(date()).toBe('07.03.2026');
  },
);
