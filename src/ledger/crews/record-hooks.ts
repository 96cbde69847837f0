import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {linkOfRecord} from './guards';
import type {CrewEntity} from './links';

/** What the crew engine does with a record of an owner's object inside the ledger's transactions; a refusal undoes them. */
export interface CrewRecordHooks {
  saved(
    tx: Database,
    entity: CrewEntity,
    recordId: string,
    deps: ServiceDeps,
    replaces: string | null,
  ): void;
  deleting(tx: Database, entity: CrewEntity, recordId: string, deps: ServiceDeps): void;
}

let hooks: CrewRecordHooks | null = null;

export function setCrewRecordHooks(engine: CrewRecordHooks | null): void {
  hooks = engine;
}

/** The last step of saving a record; `replaces` names the version that an edit took out, or that lies in the trash. */
export function brigadeRecordSaved(
  tx: Database,
  entity: CrewEntity,
  recordId: string,
  deps: ServiceDeps,
  replaces: string | null = null,
): void {
  if (hooks && linkOfRecord(tx, entity, recordId)) {
    hooks.saved(tx, entity, recordId, deps, replaces);
  }
}

/** Before a record is deleted. */
export function brigadeRecordDeleting(
  tx: Database,
  entity: CrewEntity,
  recordId: string,
  deps: ServiceDeps,
): void {
  if (hooks && linkOfRecord(tx, entity, recordId)) hooks.deleting(tx, entity, recordId, deps);
}
