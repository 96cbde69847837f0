import type {Database} from '#/db/database';
import {runQueue} from '#/server/queue/queue-runner';
import type {LinkRevoker} from './link-revocations';
import {flushLinkRevocations, pendingLinkRevocations} from './link-revocations';

/**
 * Has the server close the links that a screen has just retired. What is left goes to the background
 * pass, which alone tries again by itself. Never fails; false when the flush broke off.
 */
export async function closeRetiredLinks(db: Database, client: LinkRevoker): Promise<boolean> {
  try {
    await flushLinkRevocations(db, client);
    if (pendingLinkRevocations(db) > 0) void runQueue();
    return true;
  } catch {
    void runQueue();
    return false;
  }
}
