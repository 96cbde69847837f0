import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {inBulk} from '#/db/immediately';
import {objects, objectWorks, outputItems, workTypes} from '#/db/schema/ledger';
import {mergeLines} from '#/ledger/bills/line-sources';
import {noteJoined} from '#/ledger/crews/material-names';
import {renameInJobs} from '#/ledger/jobs/merged-records';
import {moveVolumeInDraft} from '#/ledger/output/output-drafts';
import type {WorkType} from '#/ledger/prices/work-types';
import {noteSuccessor} from '#/ledger/successors';
import {renameInImport} from '#/recognition/prices/kept-import';
import {assertSameUnit, mergeNorms} from './merging';

interface Line {
  id: string;
  object_id: string;
  deleted_at: string | null;
  object_deleted_at: string | null;
}

/** The price lines, recorded work and norms of one work go over to another. It can't be undone. */
export function mergeWorkTypes(
  db: Database,
  keepId: string,
  dropId: string,
  clock: ServiceDeps,
): void {
  if (keepId === dropId) throw new DomainError('Нечего объединять');
  inBulk(db, tx => {
    const [keep, drop] = [liveWork(tx, keepId), liveWork(tx, dropId)];
    assertSameUnit(keep, drop);
    replaceWorkType(tx, keep, drop, clock);
  });
}

/** Part of the caller's transaction. The kept work may be a hidden one, which still serves its objects. */
export function replaceWorkType(
  tx: Database,
  keep: WorkType,
  drop: WorkType,
  clock: ServiceDeps,
): void {
  const deps = atOneMoment(clock);
  const now = deps.now();
  const [keepId, dropId] = [keep.id, drop.id];
  mergeLines(tx, 'work', keep, drop, deps);
  const listed = linesOf(tx, keepId).filter(isListed);
  const kept = new Map(listed.map(line => [line.object_id, line.id]));
  for (const line of linesOf(tx, dropId).filter(isListed)) {
    const keptLineId = kept.get(line.object_id);
    if (keptLineId) emptyLine(tx, line, keptLineId, deps);
  }
  tx.update(objectWorks)
    .set({work_type_id: keepId, updated_at: now})
    .where(eq(objectWorks.work_type_id, dropId))
    .run();
  mergeNorms(tx, 'work_type_id', keepId, dropId, now);
  changeRow(tx, workTypes, dropId, {deleted_at: now, updated_at: now});
  renameInImport(tx, dropId, keepId);
  noteJoined(tx, drop, keep, deps, 'works');
  noteSuccessor(dropId, keepId);
}

function liveWork(tx: Database, workTypeId: string): WorkType {
  const work = findLive(tx, workTypes, workTypeId);
  if (!work) throw new DomainError('Работа уже удалена или объединена');
  return work;
}

function linesOf(tx: Database, workTypeId: string): Line[] {
  const {id, object_id, deleted_at} = objectWorks;
  return tx
    .select({id, object_id, deleted_at, object_deleted_at: objects.deleted_at})
    .from(objectWorks)
    .innerJoin(objects, eq(objects.id, object_id))
    .where(eq(objectWorks.work_type_id, workTypeId))
    .all();
}

/** A line that went into the trash with its object is in the price list again when that comes back. */
function isListed({deleted_at, object_deleted_at}: Line): boolean {
  return deleted_at === null || deleted_at === object_deleted_at;
}

function emptyLine(tx: Database, line: Line, keptLineId: string, deps: ServiceDeps): void {
  const now = deps.now();
  tx.update(outputItems)
    .set({object_work_id: keptLineId, updated_at: now})
    .where(eq(outputItems.object_work_id, line.id))
    .run();
  moveVolumeInDraft(tx, line.object_id, line.id, keptLineId, deps);
  renameInJobs(tx, line.id, keptLineId);
  noteSuccessor(line.id, keptLineId);
  // An object comes back from the trash with the lines that carry the very time of its deletion.
  const deleted_at = line.deleted_at ? justBefore(line.deleted_at) : now;
  changeRow(tx, objectWorks, line.id, {deleted_at});
}

function justBefore(moment: string): string {
  return new Date(Date.parse(moment) - 1).toISOString();
}
