/*
 * Builds the app's one ServerPass from the real database, client and timers, and hands out its
 * methods for the rest of the app to share.
 */
import {appDb, seedDeps} from '#/db/app-db';
import {onForeground} from '#/platform/app-state';
import {fileExists} from '#/platform/kept-files';
import {onOnline} from '#/platform/network';
import {keloClient} from '#/server/clients';
import type {PassSteps} from './server-pass';
import {ServerPass} from './server-pass';

const pass = new ServerPass({
  db: appDb,
  client: keloClient(),
  deps: seedDeps,
  fileExists,
  setTimer(fire, delayMs) {
    const timer = setTimeout(fire, delayMs);
    return () => clearTimeout(timer);
  },
});

/**
 * These are called without their object, so ServerPass must not need `this` from the caller.
 */
export const runQueue = pass.run;
export const refreshQueueCounts = pass.refreshCounts;
export const subscribeQueueCounts = pass.subscribe;
export const queueSnapshot = pass.snapshot;

/** Runs now, when the network is back and when the app is; gives the way to stop listening. */
export function startQueueRunner(steps: PassSteps): () => void {
  // Not awaited, so the listeners are in place while the first pass still runs.
  void pass.start(steps);
  const stops = [onOnline(() => void runQueue()), onForeground(() => void runQueue())];
  return () => stops.forEach(stop => stop());
}
