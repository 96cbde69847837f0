import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {runQueue} from '#/server/queue/queue-runner';
import type {LinkCloser} from './link-closing';
import {flushLinkRevocations} from './link-closing';
import {pendingLinkRevocations} from './link-revocations';

/**
 * Has the server close the links that a screen has just retired. What is left goes to the background
 * pass, which alone tries again by itself. Never fails; false when the flush broke off.
 */
export async function closeRetiredLinks(
  db: Database,
  client: LinkCloser,
  deps: ServiceDeps,
): Promise<boolean> {
  try {
    await flushLinkRevocations(db, client, deps);
    if (pendingLinkRevocations(db) > 0) void runQueue();
    return true;
  } catch {
    void runQueue();
    return false;
  }
}
