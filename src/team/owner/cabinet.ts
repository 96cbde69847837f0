import {count, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamCommands} from '#/db/schema/team';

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
