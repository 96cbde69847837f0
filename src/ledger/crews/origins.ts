import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isOneOf} from '#/db/one-of';
import {teamApplied} from '#/db/schema/team';

/** The crew request or web command that a ledger record came from. */
export interface RecordOrigin {
  member_id: string | null;
  brigade: string | null;
  request_id: string;
}

/** A row of the books, by the name of its table. */
export interface RecordRef {
  entity: string;
  id: string;
}

function recordsOf(json: string): RecordRef[] {
  return (jsonList(json) as (Partial<RecordRef> | null)[]).filter(
    (record): record is RecordRef => typeof record?.id === 'string',
  );
}

/** The tables whose rows a feed marks with their origin. */
const MARKED = ['outputs', 'purchases', 'writeoffs'];

// No index reaches into the journal's lists, so it is read through once and followed from then on.
// These are leads only: the row itself decides, and a lead that an undo or a rollback left does no harm.
const requestsNaming = new Map<string, string[]>();
const readThrough = new WeakSet<Database>();

function noteLead(recordId: string, requestId: string): void {
  const known = requestsNaming.get(recordId) ?? [];
  if (!known.includes(requestId)) requestsNaming.set(recordId, [...known, requestId]);
}

function noteLeads(records: readonly RecordRef[], requestId: string): void {
  for (const {entity, id} of records) if (MARKED.includes(entity)) noteLead(id, requestId);
}

function leadsTo(db: Database, recordIds: readonly string[]): string[] {
  if (!readThrough.has(db)) {
    const {request_id, records} = teamApplied;
    const rows = db.select({request_id, records}).from(teamApplied).all();
    for (const row of rows) noteLeads(recordsOf(row.records), row.request_id);
    readThrough.add(db);
  }
  return recordIds.flatMap(id => requestsNaming.get(id) ?? []);
}

/** Origins by the id of the ledger record: all, or at least those of these outputs, purchases and write-offs. */
export function recordOrigins(
  db: Database,
  recordIds?: readonly string[],
): Map<string, RecordOrigin> {
  const origins = new Map<string, RecordOrigin>();
  const leads = recordIds && leadsTo(db, recordIds);
  if (leads?.length === 0) return origins;
  const {request_id, member_id, brigade, records} = teamApplied;
  const rows = db
    .select({request_id, member_id, brigade, records})
    .from(teamApplied)
    .where(leads && isOneOf(request_id, leads))
    .all();
  for (const {records: list, ...origin} of rows) {
    // A command that touches a crew's record doesn't take the crew's name off it.
    for (const {id} of recordsOf(list)) if (!origins.get(id)?.member_id) origins.set(id, origin);
  }
  return origins;
}

/** The one way a row enters the journal. */
export function addToJournal(
  db: Database,
  row: Omit<typeof teamApplied.$inferInsert, 'records'>,
  records: readonly RecordRef[],
): void {
  db.insert(teamApplied)
    .values({...row, records: JSON.stringify(records)})
    .run();
  noteLeads(records, row.request_id);
}

/** What replaces a record takes its place in the journal, so that undoing the request still finds it. */
export function replaceAppliedRecord(db: Database, oldId: string, newIds: readonly string[]): void {
  const rows = db
    .select({request_id: teamApplied.request_id, records: teamApplied.records})
    .from(teamApplied)
    .where(sql`instr(${teamApplied.records}, ${oldId}) > 0`)
    .all();
  for (const {request_id, records} of rows) {
    const renewed = recordsOf(records).flatMap(record =>
      record.id === oldId ? newIds.map(id => ({...record, id})) : record,
    );
    db.update(teamApplied)
      .set({records: JSON.stringify(renewed)})
      .where(eq(teamApplied.request_id, request_id))
      .run();
    noteLeads(renewed, request_id);
  }
}
