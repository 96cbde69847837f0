import {and, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {teamDirty} from '#/db/schema/team';

/** Stands in what waits to be sent while it holds no change of the user's. */
export const HEARD = 'heard';

/**
 * Writes into a shared bill what any device can hear from the server. It travels, but whatever another device has
 * made of the bill outlasts it. The user's next change captures the bill anew, without the mark.
 */
export function noteHeard(tx: Database, reportId: string, write: () => void): void {
  const isWaiting = and(eq(teamDirty.entity, 'reports'), eq(teamDirty.record_id, reportId));
  const heard = sql`iif(json_valid(body), body ->> ${HEARD}, NULL)`;
  const isChanged = hasAny(tx, teamDirty, and(isWaiting, isNull(heard)));
  write();
  if (isChanged) return;
  tx.update(teamDirty)
    .set({body: sql`json_set(body, ${`$.${HEARD}`}, json('true'))`})
    .where(isWaiting)
    .run();
}
