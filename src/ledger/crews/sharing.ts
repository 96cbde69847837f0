import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {objects} from '#/db/schema/ledger';

/** Whether the owner has opened the object to crews. */
export function isObjectShared(db: Database, objectId: string): boolean {
  return Boolean(findRow(db, objects, objectId)?.shared_at);
}

type OpenObject = (tx: Database, objectId: string, deps: ServiceDeps) => void;

let autoOpen: OpenObject | null = null;

/** The team hands this in while new objects are to be opened as they are made. */
export function setObjectOpener(open: OpenObject | null): void {
  autoOpen = open;
}

/** Part of creating an object; a refusal undoes the creation. */
export function autoOpenObjectTx(tx: Database, objectId: string, deps: ServiceDeps): void {
  autoOpen?.(tx, objectId, deps);
}
