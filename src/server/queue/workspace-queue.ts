/*
 * Hands the queue runner's functions to screens as one object, and redraws a component when the
 * counts change.
 */
import {useSyncExternalStore} from 'react';
import type {QueueCounts} from '#/ledger/jobs/jobs';
import {queueSnapshot, refreshQueueCounts, runQueue, subscribeQueueCounts} from './queue-runner';

/** The queue of recognition jobs as screens reach it. */
const queue = {
  runQueue,
  refreshQueueCounts,
  getSnapshot: queueSnapshot,
  subscribe: subscribeQueueCounts,
};

export function workspaceQueue() {
  return queue;
}

export function useWorkspaceQueue() {
  return workspaceQueue();
}

export function useWorkspaceQueueCounts(): QueueCounts {
  // React compares snapshots by identity, so getSnapshot must give the same object until new
  // counts are published.
  return useSyncExternalStore(queue.subscribe, queue.getSnapshot);
}
