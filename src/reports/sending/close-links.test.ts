import {expect, test, vi} from 'vitest';
import {runQueue} from '#/server/queue/queue-runner';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {closeRetiredLinks} from './close-links';
import {flushLinkRevocations, queueLinkRevocation} from './link-revocations';

vi.mock('#/server/queue/queue-runner', () => ({runQueue: vi.fn()}));

test('the background pass takes over only what a flush has left', async () => {
  const db = memoryDb();
  const retire = (link: number) => queueLinkRevocation(db, link, 'march', fixedDeps());
  const server = {revokeReportLink: vi.fn(() => Promise.resolve())};
  retire(1);
  await closeRetiredLinks(db, server);
  expect(runQueue).not.toHaveBeenCalled();

  retire(2);
  server.revokeReportLink.mockRejectedValueOnce(new Error('busy'));
  await closeRetiredLinks(db, server);
  expect(runQueue).toHaveBeenCalledTimes(1);

  void flushLinkRevocations(db, server);
  retire(3);
  await closeRetiredLinks(db, server);
  expect(runQueue).toHaveBeenCalledTimes(2);
});
