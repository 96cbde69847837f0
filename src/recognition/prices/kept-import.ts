import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {ImportOutcome} from './apply-import';
import type {ImportPlan} from './price-import';

/** A price list under review. */
export interface OpenImport {
  plan: ImportPlan;
  /** The result on the server, for a price list from a computer. */
  pendingId?: number;
  /** What earlier goes have written, where the plan is only the rest. */
  saved: readonly ImportOutcome[];
  isAnswered?: boolean;
  /** Set on what was left unfinished. */
  savedAt?: string;
}

const SETTING = 'price_import';

/** As it is stored; empty for none. */
export const importText = (db: Database) => getSetting(db, SETTING) ?? '';

export function isImportKept(db: Database): boolean {
  return importText(db) !== '';
}

export function keptImport(db: Database): OpenImport | null {
  const kept = storedJson(importText(db)) as OpenImport | null;
  return Array.isArray(kept?.plan?.rows) ? kept : null;
}

export function keepImport(db: Database, opened: OpenImport | null, deps: ServiceDeps): void {
  // One from a computer is on the server, as long as nothing was answered in it.
  const isLost = opened?.pendingId === undefined || opened.isAnswered;
  const value = opened && isLost ? JSON.stringify({...opened, savedAt: deps.now()}) : '';
  if (value || isImportKept(db)) setSetting(db, SETTING, value, deps);
}
