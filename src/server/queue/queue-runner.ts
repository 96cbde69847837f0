import {appDb, seedDeps} from '#/db/app-db';
import type {QueueCounts} from '#/ledger/jobs/jobs';
import {queueCounts, recoverStuckJobs} from '#/ledger/jobs/jobs';
import {onNetworkChange} from '#/platform/network';

let published: QueueCounts = {waiting: 0, limited: 0, ready: 0, failed: 0};
const listeners = new Set<() => void>();

/** The counts as they were last published. */
export function queueSnapshot(): QueueCounts {
  return published;
}

/** Gives the function that ends the subscription. */
export function subscribeQueueCounts(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function refreshQueueCounts(): void {
  published = queueCounts(appDb);
  for (const listener of [...listeners]) listener();
}

/** What the app does for the server in the background, in this order. */
const passSteps: readonly (() => unknown)[] = [refreshQueueCounts];

/** One pass; its failure concerns nobody who waits for it. */
export async function runQueue(): Promise<void> {
  try {
    for (const step of passSteps) await step();
  } catch (error) {
    console.warn('очередь LLM:', error);
  }
}

/** Begins with a pass and adds one each time the network is back; gives the way to end it. */
export function startQueueRunner(): () => void {
  recoverStuckJobs(appDb, seedDeps);
  void runQueue();
  return onNetworkChange(online => {
    if (online) void runQueue();
  });
}
