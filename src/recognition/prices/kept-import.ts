import {inArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {settings} from '#/db/schema/records';
import {getJsonSetting, getSetting, setSetting, settingChangedAt} from '#/db/settings';
import {openRows, reviewChanges} from '#/domain';
import {idNow} from '#/ledger/successors';
import type {ImportOutcome} from './apply-import';
import type {ImportPlan} from './price-import';
import {PRICE_LINES} from './price-lines';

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

/** When it was last kept or given up. */
export const importKeptAt = (db: Database) => settingChangedAt(db, SETTING);

export function isImportKept(db: Database): boolean {
  return Boolean(getSetting(db, SETTING));
}

export function keptImport(db: Database): OpenImport | null {
  const kept = getJsonSetting(db, SETTING) as OpenImport | null;
  return Array.isArray(kept?.plan?.rows) ? kept : null;
}

/** Whether the list has anything to save or to ask; one without changes is finished when it is left. */
function isUnfinished({rows, materials, norms}: ImportPlan): boolean {
  const {updates, creates} = reviewChanges(rows);
  return (
    updates.length + creates.length + norms.length + openRows(rows).size > 0 ||
    materials.some(({existingId}) => !existingId)
  );
}

export function keepImport(db: Database, left: OpenImport | null, deps: ServiceDeps): void {
  const opened = left && isUnfinished(left.plan) ? left : null;
  // One from a computer is on the server, as long as nothing was answered in it.
  const isLost = opened?.pendingId === undefined || opened.isAnswered;
  const idsNow = (_: string, part: unknown) => (typeof part === 'string' ? idNow(db, part) : part);
  const value = opened && isLost ? JSON.stringify({...opened, savedAt: deps.now()}, idsNow) : '';
  if (value || isImportKept(db)) setSetting(db, SETTING, value, deps);
}

/**
 * The kept one goes on with the work or material that another was merged into, as do the one on the
 * screen and the lists loaded later. Part of the caller's transaction.
 */
export function renameInImport(tx: Database, fromId: string, toId: string): void {
  tx.update(settings)
    .set({value: sql`replace(${settings.value}, ${fromId}, ${toId})`})
    .where(inArray(settings.key, [SETTING, PRICE_LINES]))
    .run();
}
