import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {teamApplied} from '#/db/schema/team';

/** The crew request or web command that a ledger record came from. */
export interface RecordOrigin {
  member_id: string | null;
  brigade: string | null;
  request_id: string;
}

interface AppliedRecord {
  entity: string;
  id: string;
}

function appliedRecords(json: string): AppliedRecord[] {
  return (jsonList(json) as (Partial<AppliedRecord> | null)[]).filter(
    (record): record is AppliedRecord => typeof record?.id === 'string',
  );
}

/** Origins by the id of the ledger record. */
export function recordOrigins(db: Database): Map<string, RecordOrigin> {
  const origins = new Map<string, RecordOrigin>();
  for (const {records, member_id, brigade, request_id} of db.select().from(teamApplied).all()) {
    for (const {id} of appliedRecords(records)) origins.set(id, {member_id, brigade, request_id});
  }
  return origins;
}

/** What replaces a record takes its place in the journal, so that undoing the request still finds it. */
export function replaceAppliedRecord(db: Database, oldId: string, newIds: readonly string[]): void {
  const rows = db
    .select({request_id: teamApplied.request_id, records: teamApplied.records})
    .from(teamApplied)
    .where(sql`instr(${teamApplied.records}, ${oldId}) > 0`)
    .all();
  for (const {request_id, records} of rows) {
    const renewed = appliedRecords(records).flatMap(record =>
      record.id === oldId ? newIds.map(id => ({...record, id})) : record,
    );
    db.update(teamApplied)
      .set({records: JSON.stringify(renewed)})
      .where(eq(teamApplied.request_id, request_id))
      .run();
  }
}
