/*
 * Makes the one PendingImports that the app shares and exports its methods singly. They are arrow
 * fields, so they keep their object when called alone.
 */
import {appDb, seedDeps} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import {PendingImports} from './pending-imports';

const imports = new PendingImports(appDb, keloClient(), seedDeps);

export const pendingImportCount = imports.count;
export const fetchPendingImports = imports.fetch;
export const markImportConsumed = imports.markTaken;
export const lastPendingImportCount = imports.last;
export const subscribePendingImports = imports.subscribe;
