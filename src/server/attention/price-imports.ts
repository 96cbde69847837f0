import {appDb, seedDeps} from '#/db/app-db';
import type {ImportClient} from './pending-imports';
import {PendingImports} from './pending-imports';

/** This build doesn't reach the server that reads price lists: nothing waits there. */
const client: ImportClient = {
  importPending: () => Promise.resolve([]),
  importConsume: () => Promise.resolve(),
};

const imports = new PendingImports(appDb, client, seedDeps);

export const pendingImportCount = imports.count;
export const fetchPendingImports = imports.fetch;
export const markImportConsumed = imports.markTaken;
export const lastPendingImportCount = imports.last;
export const subscribePendingImports = imports.subscribe;
