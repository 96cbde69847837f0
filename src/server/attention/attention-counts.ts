/*
 * Gives React one shared store of attention counts. Each count reads the personal database and
 * adds the last known number of waiting price lists, without asking the server. Changes in the
 * tables, the queue or the imports prompt a recount.
 */
import {useSyncExternalStore} from 'react';
import {appDb, onAppTableChange} from '#/db/app-db';
import {subscribeQueueCounts} from '#/server/queue/queue-runner';
import type {AttentionCounts} from './attention';
import {attentionCounts, attentionItems} from './attention';
import {ATTENTION_TABLES, AttentionStore} from './attention-store';
import {lastPendingImportCount, subscribePendingImports} from './price-imports';

const store = new AttentionStore(
  () => attentionCounts(attentionItems(appDb), lastPendingImportCount()),
  onChange => {
    // All three have to be ended together, or a forgotten one would go on starting recounts with
    // nobody looking.
    const stops = [
      onAppTableChange(ATTENTION_TABLES, onChange),
      subscribeQueueCounts(onChange),
      subscribePendingImports(onChange),
    ];
    return () => stops.forEach(stop => stop());
  },
);

/** Follows the personal books, whichever workspace is open. */
export function useAttentionCounts(): AttentionCounts {
  return useSyncExternalStore(store.subscribe, store.snapshot);
}

/**
 * Counts at once instead of waiting for the end of a burst; works detached from the store because
 * it is an arrow field.
 */
export const recountAttention = store.recount;
