import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {objectWorks} from '#/db/schema/ledger';
import type {MemberRequest, ProposalLine} from '#/server/formats/team/requests';
import type {MirroredObject} from './price-list';
import {addLine, mirroredLine, mirrorWorkTypes} from './price-list';

// Works that an owner's price list lacks, and records of earlier phones still name.

/**
 * Puts a work that the owner has removed among the removed ones of the object, for a record that names
 * it. Which of his works it was the line learns when he offers it again.
 */
export function addRemovedLine(
  db: Database,
  object: MirroredObject,
  {ref, name, unit, price}: MemberRequest['lines'][number],
  now: string,
): string {
  if (!ref) throw new DomainError('В записи нет работы');
  const work = {id: ref, work_type_id: ref, name: name ?? '', unit: unit ?? '', price};
  const line = mirroredLine(object.space, work);
  mirrorWorkTypes(db, [line], now);
  addLine(db, object, line, now, now);
  return line.id;
}

/** Puts a work that the member has proposed on the object again, under its id. */
export function addProposedLine(
  db: Database,
  object_id: string,
  {id, name, unit, price}: ProposalLine,
  now: string,
): void {
  const line = mirroredLine(object_id, {id, work_type_id: id, name, unit, price});
  mirrorWorkTypes(db, [line], now);
  const row = {id, object_id, work_type_id: line.work_type_id, price: line.price};
  db.insert(objectWorks)
    .values({...row, created_at: now, updated_at: now})
    .onConflictDoNothing({target: objectWorks.id})
    .run();
}
