import {and, eq, inArray} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {teamCommands} from '#/db/schema/team';

/** What this phone has made of a command. All but "retry" is final. */
export type CommandRow = typeof teamCommands.$inferSelect;

export interface Outcome extends Partial<
  Pick<CommandRow, 'error' | 'records' | 'attempts' | 'next_at' | 'reported'>
> {
  status: 'applied' | 'failed' | 'retry' | 'skipped';
}

export function commandRow(db: Database, id: string): CommandRow | undefined {
  return findRow(db, teamCommands, id);
}

/** What the outcome doesn't name stays as it was. */
export function writeOutcome(
  db: Database,
  {id, ...command}: Pick<CommandRow, 'id' | 'kind' | 'object_id'>,
  outcome: Outcome,
  now: string,
): void {
  const set = {...command, ...outcome, updated_at: now};
  db.insert(teamCommands)
    .values({id, ...set, created_at: now})
    .onConflictDoUpdate({target: teamCommands.id, set})
    .run();
}

export function markCommandReported(db: Database, id: string, now: string): void {
  changeRow(db, teamCommands, id, {reported: 1, updated_at: now});
}

/** The outcomes that the server has yet to hear of. */
export function unreportedCommands(db: Database): CommandRow[] {
  const {reported, status} = teamCommands;
  const isUnheard = and(eq(reported, 0), inArray(status, ['applied', 'failed']));
  return db.select().from(teamCommands).where(isUnheard).all();
}
