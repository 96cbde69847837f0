import type {SQL} from 'drizzle-orm';
import {and, eq, gte, isNull, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {outputPhotos, purchasePhotos, purchases} from '#/db/schema/ledger';
import {llmJobs, trash} from '#/db/schema/records';
import {teamDrafts} from '#/db/schema/team';
import {jobFiles, listJobs} from '#/ledger/jobs/jobs';
import {trashCutoff} from '#/ledger/trash/trash';

/** Whether a job or a record names the file, also a record that can be brought back from the trash. */
export function isPhotoInUse(db: Database, uri: string, {now}: Pick<ServiceDeps, 'now'>): boolean {
  const restorable = and(
    isNull(trash.restored_at),
    isNull(trash.deleted_at),
    gte(trash.created_at, trashCutoff(now())),
  );
  const isNamedBy = (
    table: typeof outputPhotos | typeof purchasePhotos | typeof purchases,
    photo: SQLiteColumn,
    record: SQLiteColumn,
  ) =>
    db
      .select({found: sql`1`})
      .from(table)
      .leftJoin(trash, and(eq(trash.record_id, record), restorable))
      .where(and(eq(photo, uri), or(isNull(table.deleted_at), sql`${trash.id} is not null`)))
      .limit(1)
      .all().length > 0;
  return (
    isNamedBy(outputPhotos, outputPhotos.uri, outputPhotos.output_id) ||
    isNamedBy(purchasePhotos, purchasePhotos.uri, purchasePhotos.purchase_id) ||
    isNamedBy(purchases, purchases.photo_uri, purchases.id) ||
    isOnWayToOwner(db, uri) ||
    isOfDiscardedJob(db, uri, restorable) ||
    listJobs(db).some(job => jobFiles(job).includes(uri))
  );
}

/** It comes back with its form, and with the photos that were taken for that. */
function isOfDiscardedJob(db: Database, uri: string, restorable: SQL | undefined): boolean {
  const {id, payload_uri, context_json, draft_json} = llmJobs;
  const isIn = (text: SQLiteColumn) => sql`instr(${text}, ${uri}) > 0`;
  return (
    db
      .select({id})
      .from(llmJobs)
      .innerJoin(trash, and(eq(trash.record_id, id), restorable))
      .where(or(isIn(payload_uri), isIn(context_json), isIn(draft_json)))
      .limit(1)
      .all().length > 0
  );
}

/** A crew member's record is sent with its files some time after it was saved. */
function isOnWayToOwner(db: Database, uri: string): boolean {
  return hasAny(db, teamDrafts, sql`instr(${teamDrafts.body}, ${uri}) > 0`);
}
