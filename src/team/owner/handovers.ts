import {and, desc, eq, isNotNull, ne, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamHandovers} from '#/db/schema/team';

/** Returns that a crew has sent, and material that it says it never got; newest first. */
export function handoversNeedingOwner(db: Database, objectId: string): {member_id: string}[] {
  const {member_note: note} = teamHandovers;
  const isDisputed = and(isNotNull(note), ne(note, ''));
  return db
    .select({member_id: teamHandovers.member_id})
    .from(teamHandovers)
    .where(
      and(
        eq(teamHandovers.object_id, objectId),
        eq(teamHandovers.status, 'sent'),
        or(eq(teamHandovers.kind, 'return'), isDisputed),
      ),
    )
    .orderBy(desc(teamHandovers.created_at))
    .all();
}
