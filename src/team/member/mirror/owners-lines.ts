import {eq, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {brigadeWorks} from '#/db/schema/team';
import type {MemberRequest} from '#/server/formats/team/requests';
import {TEXT_MAX} from '#/server/formats/team/requests';

export type OwnersLine = Pick<MemberRequest['lines'][number], 'ref' | 'name' | 'unit'>;

/**
 * Finds the member's price line for one that the owner's request names. Of two lines for one work his
 * devices keep one, and a request may go on naming the other, which this phone may never have had:
 * then the work's own name tells.
 */
export function ownersLines(
  db: Database,
  objectId: string,
): (line: OwnersLine) => string | undefined {
  const mirrored = db
    .select({
      id: objectWorks.id,
      ref: brigadeWorks.remote_id,
      name: workTypes.name,
      unit: workTypes.unit,
    })
    .from(brigadeWorks)
    .innerJoin(objectWorks, eq(objectWorks.id, brigadeWorks.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(eq(brigadeWorks.object_id, objectId))
    .orderBy(isNotNull(objectWorks.deleted_at))
    .all();
  return ({ref, name, unit}) => {
    if (!ref) return undefined;
    const isNamed = (work: (typeof mirrored)[number]) =>
      work.name === name?.slice(0, TEXT_MAX.name) && work.unit === unit?.slice(0, TEXT_MAX.unit);
    return (mirrored.find(work => work.ref === ref) ?? mirrored.find(isNamed))?.id;
  };
}
