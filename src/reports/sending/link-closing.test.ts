/*
 * Tests the closing of queued links at two levels. The first group flushes links whose report ids
 * name no stored report, so each goes straight to revokeReportLink. The second sends a report,
 * asks for its withdrawal, and changes the books or the server's answers before or during the
 * flush. It then compares the report's head and, where it matters, whether the link still opens
 * and what is left in the queue.
 */
import {sql} from 'drizzle-orm';
import {beforeEach, describe, expect, it} from 'vitest';
import {saveSentEdits} from '#/reports/records/records';
import {takeCopy} from '../../../tests/backup/copies';
import {openLinkedReport} from '../../../tests/server/linked-report';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {flushLinkRevocations} from './link-closing';
import {keepLinksInUse, pendingLinkRevocations, queueLinkRevocation} from './link-revocations';
import {acceptReport, MANUAL_ACCEPT, requestWithdrawal} from './sent-reports';

describe('links to be closed', () => {
  let db: ReturnType<typeof memoryDb>;
  const deps = fixedDeps('2026-04-01T10:00:00.000Z');
  const asked: number[] = [];
  const server = {
    refuses: new Set<number>(),
    // No report is stored here, so holderOf finds none and the customer is not asked; a status
    // request would reject and leave its link in the queue.
    reportLinkStatus: () => Promise.reject(new Error('No report holds these links')),
    revokeReportLink(id: number) {
      asked.push(id);
      return this.refuses.has(id) ? Promise.reject(new Error('offline')) : Promise.resolve();
    },
  };

  beforeEach(() => {
    db = memoryDb();
    asked.length = 0;
    server.refuses.clear();
  });

  it('are queued once, and only when there is a link', () => {
    queueLinkRevocation(db, 7, 'march', deps);
    deps.at('2026-04-02T10:00:00.000Z');
    // The first row for a link wins: its report and its created_at stay, and that time later helps
    // to date the withdrawal.
    queueLinkRevocation(db, 7, 'april', deps);
    queueLinkRevocation(db, null, 'march', deps);
    expect(db.all(sql`select * from report_link_revocations`)).toEqual([
      {link_id: 7, report_id: 'march', created_at: '2026-04-01T10:00:00.000Z'},
    ]);
  });

  it('wait for the next flush when the server could not be reached', async () => {
    // Queued out of order, since the flush goes by link_id. The refusal of 8 must not stop 9, and
    // the next flush asks for 8 alone.
    for (const link of [9, 7, 8]) queueLinkRevocation(db, link, `report ${link}`, deps);
    server.refuses.add(8);
    expect(await flushLinkRevocations(db, server, deps)).toBe(2);
    expect(asked).toEqual([7, 8, 9]);
    expect(pendingLinkRevocations(db)).toBe(1);
    expect(pendingLinkRevocations(db, 'report 8')).toBe(1);
    expect(pendingLinkRevocations(db, 'report 7')).toBe(0);

    server.refuses.clear();
    expect(await flushLinkRevocations(db, server, deps)).toBe(1);
    expect(await flushLinkRevocations(db, server, deps)).toBe(0);
    expect(asked).toEqual([7, 8, 9, 8]);
  });

  it('are asked for once by callers at the same time', async () => {
    queueLinkRevocation(db, 7, 'march', deps);
    const first = flushLinkRevocations(db, server, deps);
    // The first flush has read its list by now, so 8 waits. The second call gets the same promise,
    // hence 1 twice for one closed link.
    queueLinkRevocation(db, 8, 'march', deps);
    expect(await Promise.all([first, flushLinkRevocations(db, server, deps)])).toEqual([1, 1]);
    expect(asked).toEqual([7]);
    expect(pendingLinkRevocations(db, 'march')).toBe(1);
  });
});

describe('a report taken back while its link is open', () => {
  const REVOKING = /^DELETE \/reports/;
  const ASKING = /status$/;
  const ACCEPTED = {accepted_by: 'Анна', accepted_at: expect.any(String) as string, format: 'link'};
  const DRAFT = {sent_at: null, link_id: null, accepted_at: null, total_billed: 1_000_00};

  // Sends the report but does not take it back yet: press only requests the withdrawal, and flush
  // carries it out. The tests put their events around these two.
  async function takeBack() {
    const report = await openLinkedReport();
    const {db, client, deps, id, standIn, send} = report;
    const url = await send();
    const accept = () => standIn.acceptLink(url, 'Анна');
    const flush = () => flushLinkRevocations(db, client, deps);
    return {...report, url, accept, flush, press: () => requestWithdrawal(db, id, deps)};
  }
  type TakenBack = Awaited<ReturnType<typeof takeBack>>;

  // Each row gives what happens between press and flush, the head expected afterwards, and whether
  // the link still opens. The queue ends empty in all six, for an acceptance drops the request
  // too.
  it.each<[string, (story: TakenBack) => unknown, object, boolean]>([
    ['that nobody has accepted is a draft', () => {}, DRAFT, false],
    [
      'that the customer has accepted unheard stays accepted',
      ({accept}) => accept(),
      ACCEPTED,
      true,
    ],
    [
      'and accepted a moment before the link is closed stays accepted',
      ({standIn, accept}) =>
        standIn.faults.add(REVOKING, async (request, pass) => {
          // The first question finds no acceptance, so the DELETE goes out, and this slips in just
          // ahead of it. Only the second question, after the closing, can hear it.
          await accept();
          return pass(request);
        }),
      ACCEPTED,
      false,
    ],
    [
      'that the customer has accepted, and of which nothing is left, is a draft',
      async ({db, id, deps, accept}) => {
        await accept();
        // With no lines left the total is 0, and the acceptance no longer keeps the report from
        // being withdrawn.
        saveSentEdits(db, id, [], deps);
      },
      {...DRAFT, total_billed: 0},
      false,
    ],
    [
      'and accepted by hand meanwhile stays accepted',
      ({db, id, deps}) => acceptReport(db, id, deps),
      {accepted_by: MANUAL_ACCEPT, link_status: 'active'},
      true,
    ],
    [
      'whose link the server does not know any more is a draft',
      ({standIn}) => standIn.faults.answer(ASKING, 404),
      DRAFT,
      false,
    ],
  ])('%s', async (_, meanwhile, expected, isOpen) => {
    const story = await takeBack();
    const {db, url, head, opens, press, flush} = story;
    press();
    await meanwhile(story);
    await flush();
    expect(head()).toMatchObject(expected);
    expect([await opens(url), pendingLinkRevocations(db)]).toEqual([isOpen, 0]);
  });

  it.each<[string, (story: TakenBack) => void]>([
    ['no network', ({standIn}) => standIn.faults.dropRequest(ASKING)],
    ['no answer to the closing', ({standIn}) => standIn.faults.loseAnswer(REVOKING)],
    [
      'no last word of the customer',
      ({standIn}) =>
        standIn.faults.add(REVOKING, (request, pass) => {
          // Dropped only from here on, because the first question must get its answer. The link is
          // closed by then, yet the report waits for the second answer.
          standIn.faults.dropRequest(ASKING);
          return pass(request);
        }),
    ],
  ])('with %s it stays sent until the server has closed the link', async (_, trouble) => {
    const story = await takeBack();
    const {db, id, head, press, flush} = story;
    press();
    trouble(story);
    // Each trouble makes closeLink throw before the row is unqueued, so this flush counts 0 and
    // the next one repeats the whole sequence.
    expect(await flush()).toBe(0);
    expect(head()).toMatchObject({format: 'link', accepted_at: null});
    expect(pendingLinkRevocations(db, id)).toBe(1);
    expect(await flush()).toBe(1);
    expect(head()).toMatchObject(DRAFT);
  });

  it('and sent anew before the server hears of it stays sent', async () => {
    const {standIn, head, press, send, opens, flush} = await takeBack();
    press();
    standIn.faults.dropRequest(REVOKING);
    // Once the report carries the second link, holderOf no longer pairs it with the first, so
    // closing that one leaves the report sent.
    const second = await send({price: 2_000_00});
    await flush();
    expect(head()).toMatchObject({link_url: second, total_billed: 2_000_00});
    expect(await opens(second)).toBe(true);
  });

  it('stays sent in books from a copy in which it was', async () => {
    const {db, press, flush, head, url, opens} = await takeBack();
    press();
    keepLinksInUse(db);
    await flush();
    expect(head()).toMatchObject({link_url: url, format: 'link'});
    expect(await opens(url)).toBe(true);
  });

  it('keeps its link when books from a copy use it while the customer is asked', async () => {
    const {db, standIn, press, flush, head, url, opens} = await takeBack();
    const restore = takeCopy(db);
    press();
    // Holds the status answer so that the books are replaced in mid-flush. isBeingWithdrawn,
    // checked right after it, then keeps the DELETE from going out.
    const answer = standIn.faults.hold(ASKING);
    const closing = flush();
    await answer.arrived;
    restore();
    keepLinksInUse(db);
    answer.release();
    await closing;
    expect(head()).toMatchObject({link_url: url, format: 'link'});
    expect(await opens(url)).toBe(true);
  });

  it('while a new link is made gets no new link', async () => {
    const {standIn, press, send, head, flush} = await takeBack();
    // The withdrawal falls between the request for the new link and its answer. The sending must
    // then fail, and the draft's total stays 1_000_00 despite the price of 5_00.
    const answer = standIn.faults.hold('POST /reports');
    const sending = send({price: 5_00});
    await answer.arrived;
    press();
    answer.release();
    await expect(sending).rejects.toThrow('отчёт изменился, и она отменена');
    await flush();
    expect(head()).toMatchObject(DRAFT);
  });
});
