import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {objectWorks} from '#/db/schema/ledger';
import {brigadeLinks, brigadeWorks} from '#/db/schema/team';
import {getSetting, setSetting} from '#/db/settings';

export const PROPOSALS_SETTING = 'razu_team_proposals';

/** Whether a crew member may record a work that the owner's price list lacks. */
export function memberProposalsEnabled(db: Database): boolean {
  return getSetting(db, PROPOSALS_SETTING) === '1';
}

export function setMemberProposalsEnabled(db: Database, enabled: boolean, deps: ServiceDeps): void {
  if (enabled === memberProposalsEnabled(db)) return;
  setSetting(db, PROPOSALS_SETTING, enabled ? '1' : '0', deps);
}

/** The works on an owner's object that are the member's own. */
export function proposedWorkIds(db: Database, objectId: string): Set<string> {
  const proposed = db
    .select({id: objectWorks.id})
    .from(objectWorks)
    .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, objectWorks.object_id))
    .leftJoin(brigadeWorks, eq(brigadeWorks.object_work_id, objectWorks.id))
    .where(
      and(
        eq(objectWorks.object_id, objectId),
        isNull(objectWorks.deleted_at),
        isNull(brigadeWorks.remote_id),
      ),
    )
    .all();
  return new Set(proposed.map(({id}) => id));
}
