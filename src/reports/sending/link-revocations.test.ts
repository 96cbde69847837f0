/*
 * Runs the queue of links to be closed on an in-memory database, against a server object that
 * notes each request and can refuse chosen links. Every test starts with a new database, an empty
 * record and no refusals.
 */
import {sql} from 'drizzle-orm';
import {beforeEach, describe, expect, it} from 'vitest';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {
  flushLinkRevocations,
  pendingLinkRevocations,
  queueLinkRevocation,
} from './link-revocations';

describe('links to be closed', () => {
  let db: ReturnType<typeof memoryDb>;
  const deps = fixedDeps('2026-04-01T10:00:00.000Z');
  const asked: number[] = [];
  const server = {
    refuses: new Set<number>(),
    revokeReportLink(id: number) {
      // Noted before the refusal, so asked holds failed attempts as well.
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
    // Same link, later time, other report: the row from the first call must stay as it was.
    queueLinkRevocation(db, 7, 'april', deps);
    queueLinkRevocation(db, null, 'march', deps);
    expect(db.all(sql`select * from report_link_revocations`)).toEqual([
      {link_id: 7, report_id: 'march', created_at: '2026-04-01T10:00:00.000Z'},
    ]);
  });

  it('wait for the next flush when the server could not be reached', async () => {
    for (const link of [9, 7, 8]) queueLinkRevocation(db, link, `report ${link}`, deps);
    server.refuses.add(8);
    expect(await flushLinkRevocations(db, server)).toBe(2);
    expect(asked).toEqual([7, 8, 9]);
    expect(pendingLinkRevocations(db)).toBe(1);
    expect(pendingLinkRevocations(db, 'report 8')).toBe(1);
    expect(pendingLinkRevocations(db, 'report 7')).toBe(0);

    server.refuses.clear();
    expect(await flushLinkRevocations(db, server)).toBe(1);
    expect(await flushLinkRevocations(db, server)).toBe(0);
    // 8 comes up twice, refused in the first flush and closed in the second. The third flush finds
    // nothing to ask for.
    expect(asked).toEqual([7, 8, 9, 8]);
  });

  it('are asked for once by callers at the same time', async () => {
    queueLinkRevocation(db, 7, 'march', deps);
    const first = flushLinkRevocations(db, server);
    // Queued after the flush began, so it is left for a later one; both callers still get the 1
    // that stands for link 7.
    queueLinkRevocation(db, 8, 'march', deps);
    expect(await Promise.all([first, flushLinkRevocations(db, server)])).toEqual([1, 1]);
    expect(asked).toEqual([7]);
    expect(pendingLinkRevocations(db, 'march')).toBe(1);
  });
});
