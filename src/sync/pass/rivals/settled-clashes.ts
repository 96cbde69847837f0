import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamState} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import {writeTeamState} from '#/sync/capture/state';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import {isWiped} from './wiped';

/** What a field of the record said on either side. */
export type Difference = [field: string, here: unknown, there: unknown];

/** A record that two devices had changed, and of which one change has given way. */
export interface SettledClash {
  entity: string;
  id: string;
  differs: readonly Difference[];
}

/** Not so where he has started over, or deleted an object with which the record went. */
export function isOwnChange(db: Database, {record, here}: Arrival): boolean {
  const along = db.values(sql`
    SELECT 1 FROM trash WHERE kind = 'object'
      AND created_at = ${here?.updated_at ?? null} AND record_id <> ${record.id} LIMIT 1`);
  return along.length === 0 && !isWiped(db, record);
}

/** Those that the user hasn't put away, in their order. */
export function settledClashes(db: Database): SettledClash[] {
  const row = db.select({told: teamState.settled}).from(teamState).where(eq(teamState.id, 1)).get();
  return (storedJson(row?.told) ?? []) as SettledClash[];
}

/** In the transaction that settles it. */
export function tellSettled(tx: Database, clash: SettledClash): void {
  store(tx, [...settledClashes(tx).filter(({id}) => id !== clash.id), clash]);
}

/** With those before it, of which there was nothing to say. */
export function putAwaySettled(db: Database, id: string): void {
  const all = settledClashes(db);
  store(db, all.slice(all.findIndex(clash => clash.id === id) + 1));
}

function store(db: Database, clashes: readonly SettledClash[]): void {
  writeTeamState(db, {settled: clashes.length > 0 ? JSON.stringify(clashes) : null});
}
