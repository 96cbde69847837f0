/*
 * Checks when closeRetiredLinks hands queued links to runQueue, which is mocked so that its calls
 * are merely counted: not after a complete flush, but once for each call that leaves a link
 * behind.
 */
import {expect, test, vi} from 'vitest';
import {runQueue} from '#/server/queue/queue-runner';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {closeRetiredLinks} from './close-links';
import {flushLinkRevocations} from './link-closing';
import {queueLinkRevocation} from './link-revocations';

vi.mock('#/server/queue/queue-runner', () => ({runQueue: vi.fn()}));

test('the background pass takes over only what a flush has left', async () => {
  const db = memoryDb();
  const deps = fixedDeps();
  const retire = (link: number) => queueLinkRevocation(db, link, 'march', deps);
  const server = {revokeReportLink: vi.fn(() => Promise.resolve()), reportLinkStatus: vi.fn()};
  retire(1);
  await closeRetiredLinks(db, server, deps);
  expect(runQueue).not.toHaveBeenCalled();

  retire(2);
  server.revokeReportLink.mockRejectedValueOnce(new Error('busy'));
  await closeRetiredLinks(db, server, deps);
  expect(runQueue).toHaveBeenCalledTimes(1);

  // This flush reads its list, link 2 alone, before it first waits. Link 3 comes too late for it,
  // and closeRetiredLinks joins it, so 3 stays pending.
  void flushLinkRevocations(db, server, deps);
  retire(3);
  await closeRetiredLinks(db, server, deps);
  expect(runQueue).toHaveBeenCalledTimes(2);
});
