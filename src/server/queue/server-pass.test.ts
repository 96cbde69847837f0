import {eq} from 'drizzle-orm';
import {describe, expect, it, test, vi} from 'vitest';
import {writtenRows} from '#/db/kept-reading';
import {llmJobs} from '#/db/schema/records';
import {setSetting} from '#/db/settings';
import type {Job} from '#/ledger/jobs/jobs';
import {consumeJob} from '#/ledger/jobs/jobs';
import {revokeAiConsent} from '#/server/identity/ai-consent';
import {queueingPhone} from '../../../tests/server/queueing-phone';
import {RECEIPT, RECEIPT_ROUTE} from '../../../tests/server/receipts';
import {ServerPass} from './server-pass';

async function openPass(options?: {signedInAs: string}) {
  const phone = await queueingPhone(options);
  const {db, client, standIn, enqueue} = phone;
  const timers = new Map<() => void, number>();
  const pass = new ServerPass({
    ...phone,
    setTimer(fire, delayMs) {
      timers.set(fire, delayMs);
      return () => timers.delete(fire);
    },
  });
  const steps = {
    sortAnswer: vi.fn(),
    flushLinkRevocations: vi.fn((): Promise<unknown> => Promise.resolve()),
    pendingLinkRevocations: vi.fn(() => 0),
    flushFeedbackDraft: vi.fn((): Promise<unknown> => Promise.resolve()),
  };
  await client.me();
  let told = standIn.requests().length;
  return {
    ...phone,
    pass,
    steps,
    timers,
    start: () => pass.start(steps),
    delays: () => [...timers.values()],
    job: (values: Partial<Job>) => {
      const id = enqueue();
      db.update(llmJobs).set(values).where(eq(llmJobs.id, id)).run();
      return id;
    },
    /** Since it was last called. */
    asked: () => {
      const paths = standIn.requests().map(({path}) => path);
      // Arguments are evaluated left to right: the slice begins at the old told, and only then is
      // told moved to the end. With told at 3 and 11 paths it gives the last 8, and the next call
      // begins at 11.
      return paths.slice(told, (told = paths.length));
    },
  };
}

test('a pass settles all that is owed, in its order, a job cut off by the last process too', async () => {
  const {db, deps, client, standIn, steps, job, start, asked, pass} = await openPass({
    signedInAs: '+79001234567',
  });
  job({status: 'processing'});
  setSetting(db, 'data_id', 'a'.repeat(32), deps);
  standIn.model.script('receipt', RECEIPT);
  // The ids 1 and 2 mark in the request list where each step ran: link revocations before the
  // consent, the feedback draft after everything else.
  steps.flushLinkRevocations.mockImplementation(() => client.importConsume(1));
  steps.flushFeedbackDraft.mockImplementation(() => client.importConsume(2));
  const published: string[] = [];
  pass.subscribe(() => published.push(`${pass.snapshot().waiting}/${pass.snapshot().ready}`));
  await start();
  expect(asked()).toEqual([
    '/import/results/1',
    '/auth/consent',
    RECEIPT_ROUTE,
    '/content',
    '/me',
    '/auth/claim-data',
    '/me',
    '/import/results/2',
  ]);
  expect(standIn.consentEvents()).toMatchObject([{kind: 'ai_processing', event: 'given'}]);
  // Published as the pass begins, after the job has been tried, and once the run has landed.
  expect(published).toEqual(['1/0', '0/1', '0/1']);
  expect(steps.sortAnswer).toHaveBeenCalledTimes(1);
});

test.each([undefined, {signedInAs: '+79001234567'}])(
  'a pass with nothing to do writes nothing and sets no timer: %o',
  async account => {
    const {db, pass, start, asked, delays, wait} = await openPass(account);
    await start();
    asked();
    const written = writtenRows(db);
    // The first run stored the account's time, so after 59,999 ms the minute is not over; the 1 ms
    // more makes 60,000, which is no longer below the limit.
    wait(59_999);
    await pass.run();
    expect(asked()).toEqual([]);
    wait(1);
    await pass.run();
    expect(asked()).toEqual(['/me']);
    expect(writtenRows(db)).toBe(written);
    expect(delays()).toEqual([]);
  },
);

test('content that did not come is asked for again, the account only after its minute', async () => {
  const {standIn, pass, start, asked} = await openPass();
  standIn.faults.answer(/^\/(content|me)$/, 200, 'чепуха', 2);
  await start();
  asked();
  await pass.run();
  // The content flag is set only after a sync succeeds, but the account's time is stored before
  // its request goes out, so a failed refresh uses up its minute too.
  expect(asked()).toEqual(['/content']);
});

test('a job queued during a run is done when that run is over', async () => {
  const {standIn, steps, pass, start, enqueue, read} = await openPass();
  standIn.model.script('receipt', RECEIPT);
  const content = standIn.faults.hold('/content');
  void start();
  await content.arrived;
  const id = enqueue();
  // Both calls come while the first pass is held at /content, past its queue step, so the new job
  // needs a further pass. One serves both callers: the feedback step runs twice in all, not three
  // times.
  const runs = [pass.run(), pass.run()];
  content.release();
  await Promise.race(runs);
  expect(read(id).status).toBe('done');
  expect(steps.flushFeedbackDraft).toHaveBeenCalledTimes(2);
});

test('a queue without a network ends the run; one without the consent only ends the queue', async () => {
  const {db, deps, standIn, steps, pass, start, enqueue, asked} = await openPass();
  enqueue();
  standIn.faults.dropRequest(/^/, 3);
  await Promise.all([start(), pass.run()]);
  // The dropped /me makes the pass give false, so the second call brings no further pass. No time
  // is stored for it either, which is why /me is asked again in the next run.
  expect(asked()).toEqual(['/auth/consent', RECEIPT_ROUTE, '/me']);
  expect(steps.flushFeedbackDraft).not.toHaveBeenCalled();

  revokeAiConsent(db, deps);
  await pass.run();
  expect(asked()).toEqual(['/auth/consent', '/content', '/me']);
  expect(steps.flushFeedbackDraft).toHaveBeenCalledOnce();
});

test('photos that a weak line doesn’t take hold up nothing else, and are tried again', async () => {
  const {standIn, steps, start, enqueue, asked, delays} = await openPass();
  enqueue();
  enqueue();
  standIn.faults.dropRequest(RECEIPT_ROUTE, 2);
  await start();
  // After the two drops /me gets through, so the pass goes on. Its time is stored, and it is not
  // asked a second time after /content.
  expect(asked()).toEqual(['/auth/consent', RECEIPT_ROUTE, RECEIPT_ROUTE, '/me', '/content']);
  expect(steps.flushFeedbackDraft).toHaveBeenCalledOnce();
  expect(delays()).toEqual([300_500]);
});

test('the counts tell of a job as soon as it is read, while the next is still being sent', async () => {
  const {standIn, pass, start, enqueue, wait} = await openPass();
  enqueue();
  wait(1);
  enqueue();
  standIn.model.script('receipt', RECEIPT, RECEIPT);
  // Lets the first receipt request through, so that the hold below catches the second.
  standIn.faults.add(RECEIPT_ROUTE, (request, next) => next(request));
  const second = standIn.faults.hold(RECEIPT_ROUTE);
  const run = start();
  await second.arrived;
  expect(pass.snapshot()).toMatchObject({waiting: 1, ready: 1});
  second.release();
  await run;
});

describe('the timer', () => {
  const FAILED_LONG_AGO = {attempts: 1, updated_at: '2026-03-10T08:00:00.000Z'};

  // The clock stands at 09:00, and a delay is the due time minus now plus 500, kept between 1000
  // and 21,600,000. The back-off ends 30 s after 08:59:50, which gives 20,000 + 500; 100 + 500 is
  // raised to 1000; tomorrow is cut to six hours; a link due in 60,000 comes first and gives
  // 60,500.
  it.each<[string, Partial<Job>, number, number]>([
    ['a back-off', {attempts: 1, updated_at: '2026-03-10T08:59:50.000Z'}, 0, 20_500],
    ['a wait that is all but over', {wait_until: '2026-03-10T09:00:00.100Z'}, 0, 1000],
    ['a limit until tomorrow', {wait_until: '2026-03-11'}, 0, 21_600_000],
    ['a link to close before that', {wait_until: '2026-03-11'}, 1, 60_500],
  ])('is set once for %s', async (_, values, revocations, delay) => {
    const {steps, pass, job, start, delays} = await openPass();
    job(values);
    steps.pendingLinkRevocations.mockReturnValue(revocations);
    await start();
    await pass.run();
    expect(delays()).toEqual([delay]);
  });

  it.each(['network', 'consent'])('keeps a minute away without the %s', async missing => {
    const {db, deps, standIn, job, start, delays} = await openPass();
    job(FAILED_LONG_AGO);
    if (missing === 'consent') revokeAiConsent(db, deps);
    else standIn.faults.dropRequest(RECEIPT_ROUTE);
    await start();
    // The job is long overdue, so its delay comes out negative and is raised to the least one for
    // a stopped run. The offline wait of 300,000 is later and plays no part.
    expect(delays()).toEqual([60_000]);
  });

  it('starts the next run, and is gone with the last wait', async () => {
    const {standIn, timers, enqueue, read, start, wait, delays} = await openPass();
    const id = enqueue();
    standIn.faults.answer(RECEIPT_ROUTE, 500);
    standIn.model.script('receipt', RECEIPT);
    await start();
    expect(delays()).toEqual([30_500]);
    wait(30_500);
    // The recording timer keeps a callback that has fired; its entry goes when the new run lands
    // and calls the old timer off. That run is not awaited here, hence the poll.
    for (const fire of timers.keys()) fire();
    await expect.poll(delays).toEqual([]);
    expect(read(id).status).toBe('done');
  });

  it('is set, and the counts published, after an error that escapes the pass', async () => {
    const {db, deps, steps, pass, job, enqueue, start, delays} = await openPass();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    job({wait_until: '2026-03-11'});
    const other = enqueue();
    steps.flushLinkRevocations.mockImplementation(() => {
      // The pass has already counted both jobs, so the 1 expected below comes from the recount
      // after the failure.
      consumeJob(db, other, deps);
      return Promise.reject(new Error('disk I/O error'));
    });
    await start();
    expect(warn).toHaveBeenCalledWith('очередь LLM:', new Error('disk I/O error'));
    expect(pass.snapshot().waiting).toBe(1);
    expect(delays()).toHaveLength(1);
    warn.mockRestore();
  });
});
