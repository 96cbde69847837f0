import {and, asc, count, eq, exists, gt, isNotNull, lt, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {objects} from '#/db/schema/ledger';
import {storedJson} from '#/db/stored-json';
import {DAY_MS} from '#/domain';
import {teamDirty, teamPending, teamQuarantine as setAside, teamState} from '#/db/schema/team';

/**
 * Whether a run settles what was changed on both sides, until it has come to its end. With `edits` it still stops at
 * an object that others have deleted, or what went with one: the user has to agree to that.
 */
export type Settles = false | 'all' | 'edits';

const SETTLING: readonly Settles[] = [false, 'all', 'edits'];

export const settlingAs = (settles: Settles) => SETTLING.indexOf(settles);

export interface TeamState {
  /** Whose the space is, also while a lost one is being built anew. */
  account: number | null;
  space: string | null;
  space_confirmed: boolean;
  /** The server's revision up to which all is applied here. */
  cursor: number;
  /** Grows with every capture. */
  sequence: number;
  suppressed: boolean;
  armed: boolean;
  status: 'ok' | 'conflict';
  last_error: string | null;
  attempts: number;
  retry_at: string | null;
  settling: Settles;
  /** The books come from a copy, and what was done since has yet to be heard from the server. */
  restored: boolean;
}

export function readTeamState(db: Database): TeamState {
  const row = db.select().from(teamState).where(eq(teamState.id, 1)).get();
  if (!row) throw new DomainError('Очередь общего учёта не подготовлена');
  const {account, space, cursor, sequence, last_error, attempts, retry_at} = row;
  return {
    ...{account, space, cursor, sequence, last_error, attempts, retry_at},
    space_confirmed: row.space_confirmed === 1,
    suppressed: row.suppressed === 1,
    armed: row.armed === 1,
    settling: SETTLING[row.settling] ?? false,
    restored: row.restored === 1,
    status: row.status === 'conflict' ? 'conflict' : 'ok',
  };
}

export function writeTeamState(db: Database, values: Partial<typeof teamState.$inferInsert>): void {
  db.update(teamState).set(values).where(eq(teamState.id, 1)).run();
}

/**
 * False after a restore and on a new phone, until the server's rows have come in whole. Till then the
 * books lack records and have old stock, and nothing is to be entered on the server's word.
 */
export function hasPulled(db: Database): boolean {
  return hasAny(db, teamState, or(gt(teamState.cursor, 0), eq(teamState.pulled, 1)));
}

const DAYS_IN_USE = 45;
/** The books that a new device gets are often those of a phone that it replaces. */
const DAYS_BEFORE_THIS = 7;

/** Another device has entered something. The server keeps no list of them: their records alone tell. */
export function noteOtherDevice(tx: Database, enteredAt: string, now: string): void {
  const days = readTeamState(tx).cursor === 0 ? DAYS_BEFORE_THIS : DAYS_IN_USE;
  const since = Math.min(Date.parse(enteredAt), Date.parse(now));
  const until = new Date(since + days * DAY_MS).toISOString();
  tx.update(teamState)
    .set({other_device: 1, other_device_until: until})
    .where(and(eq(teamState.id, 1), sql`coalesce(other_device_until, '') < ${until}`))
    .run();
}

/** Only who has just heard the server can tell that the other device is silent. */
export function noteSilence(db: Database, now: string): void {
  const isSilent = and(eq(teamState.id, 1), lt(teamState.other_device_until, now));
  if (hasAny(db, teamState, isSilent)) writeTeamState(db, {other_device_until: null});
}

/** For what the server has sent: it is no change of this phone's, to be sent on. */
export function withoutCapture<T>(db: Database, write: () => T): T {
  const found = db.select({suppressed: teamState.suppressed}).from(teamState).get();
  writeTeamState(db, {suppressed: 1});
  try {
    return write();
  } finally {
    writeTeamState(db, {suppressed: found?.suppressed ?? 0});
  }
}

/** The space, once the server is known to hold it. */
export function teamSpace(db: Database): string | null {
  const row = db.select({space: teamState.space}).from(teamState);
  return row.where(and(eq(teamState.id, 1), eq(teamState.space_confirmed, 1))).get()?.space ?? null;
}

/** Null also where the books belong to another account. */
export function spaceOf(db: Database, account: number | null): string | null {
  return readTeamState(db).account === account ? teamSpace(db) : null;
}

/** Whether the server has said that it offers payouts, to the owner or to the member. */
export function payoutsEnabled(db: Database): boolean {
  return hasAny(db, teamState, and(eq(teamState.id, 1), eq(teamState.payouts, 1)));
}

export function setPayoutsEnabled(db: Database, enabled = false): void {
  if (payoutsEnabled(db) !== enabled) writeTeamState(db, {payouts: Number(enabled)});
}

export function hasSharedObjects(db: Database): boolean {
  return hasAny(db, objects, isNotNull(objects.shared_at));
}

export function teamHasOutgoing(db: Database): boolean {
  return hasAny(db, teamDirty) || hasAny(db, teamPending);
}

export function teamSyncNeeded(db: Database): boolean {
  return hasSharedObjects(db) || teamHasOutgoing(db);
}

export function teamDirtyCount(db: Database): number {
  return db.select({rows: count()}).from(teamDirty).get()?.rows ?? 0;
}

/** A record that was changed here and on the server. */
export interface Clash {
  entity: string;
  id: string;
  /** Another device has deleted it. */
  deleted?: boolean;
}

/** The one at which the sync has stopped. */
export function clashingRecord(db: Database): Clash | null {
  const row = db.select({clash: teamState.clash}).from(teamState).where(eq(teamState.id, 1)).get();
  const [entity, id, deleted] = (storedJson(row?.clash) ?? []) as [string?, string?, boolean?];
  return entity && id ? {entity, id, deleted: deleted === true} : null;
}

/** A changed record that can't be sent as it is. */
export interface QuarantinedRecord {
  entity: string;
  id: string;
  reason: string;
}

/** A record changed since it was set aside is free again. */
export function quarantineInForce(db: Database) {
  const {entity, record_id, seq} = setAside;
  const same = [eq(teamDirty.entity, entity), eq(teamDirty.record_id, record_id)];
  const waiting = db.select({seq: teamDirty.seq}).from(teamDirty);
  return exists(waiting.where(and(...same, eq(teamDirty.seq, seq))));
}

export function teamQuarantine(db: Database): QuarantinedRecord[] {
  const {entity, record_id: id, reason} = setAside;
  return db
    .select({entity, id, reason})
    .from(setAside)
    .where(quarantineInForce(db))
    .orderBy(asc(entity), asc(id))
    .all();
}
