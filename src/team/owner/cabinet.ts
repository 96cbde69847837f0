import {and, count, desc, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamCommands} from '#/db/schema/team';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordRefs} from '#/ledger/crews/origins';
import {commandName} from './commands/command-names';

/** What became of the changes that were made to the object in the web cabinet. */
export interface CabinetSummary {
  applied: number;
  failed: number;
}

export function cabinetSummary(db: Database, objectId: string): CabinetSummary {
  const counts = db
    .select({status: teamCommands.status, count: count()})
    .from(teamCommands)
    .where(eq(teamCommands.object_id, objectId))
    .groupBy(teamCommands.status)
    .all();
  const of = (status: string) => counts.find(row => row.status === status)?.count ?? 0;
  return {applied: of('applied'), failed: of('failed')};
}

/** A change from the web cabinet that the books have refused. */
interface CabinetFailure {
  id: string;
  /** What the user did. */
  name: string;
  /** What he did it to, where it was there before. */
  record: RecordRef | undefined;
  reason: string;
  /** When the phone tried it. */
  at: string;
}

/** The latest first. */
export function cabinetFailures(db: Database, objectId: string): CabinetFailure[] {
  const {id, kind, error, records, created_at, object_id, status} = teamCommands;
  return db
    .select({id, kind, records, reason: error, at: created_at})
    .from(teamCommands)
    .where(and(eq(object_id, objectId), eq(status, 'failed')))
    .orderBy(desc(created_at))
    .all()
    .map(({kind: done, records: named, reason, ...failure}) => ({
      ...failure,
      name: commandName(done),
      record: recordRefs(named)[0],
      reason: reason ?? '',
    }));
}
