import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isOneOf} from '#/db/one-of';
import {teamApplied} from '#/db/schema/team';
import {ancestors} from '#/ledger/trash/versions';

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

export function recordRefs(json: string | null): RecordRef[] {
  return (jsonList(json) as (Partial<RecordRef> | null)[]).filter(
    (record): record is RecordRef => typeof record?.id === 'string',
  );
}

/** The tables whose rows a feed marks with their origin. */
const MARKED = {outputs: 'output', purchases: 'purchase', writeoffs: 'writeoff'} as const;

// No index reaches into the journal's lists, so it is read through once and followed from then on.
// These are leads only: the row itself decides, and a lead that an undo or a rollback left does no harm.
const requestsNaming = new Map<string, string[]>();
const readThrough = new WeakSet<Database>();

function noteLeads(records: readonly RecordRef[], requestId: string): void {
  for (const {entity, id} of records) {
    const known = requestsNaming.get(id) ?? [];
    if (entity in MARKED && !known.includes(requestId)) {
      requestsNaming.set(id, [...known, requestId]);
    }
  }
}

function readJournal(db: Database): void {
  if (readThrough.has(db)) return;
  const {request_id, records} = teamApplied;
  const rows = db.select({request_id, records}).from(teamApplied).all();
  for (const row of rows) noteLeads(recordRefs(row.records), row.request_id);
  readThrough.add(db);
}

/** Origins of these outputs, purchases and write-offs, by their ids, whatever edits have made of them. */
export function recordOrigins(
  db: Database,
  recordIds: readonly string[],
): Map<string, RecordOrigin> {
  const origins = new Map<string, RecordOrigin>();
  readJournal(db);
  if (requestsNaming.size === 0) return origins;
  const earlier = Object.values(MARKED).map(kind => ancestors(db, kind, recordIds));
  const lines = recordIds.map(id => [id, ...earlier.flatMap(of => [...of.get(id)!])]);
  const leads = lines.flat().flatMap(id => requestsNaming.get(id) ?? []);
  if (leads.length === 0) return origins;
  const {request_id, member_id, brigade, records} = teamApplied;
  const rows = db
    .select({request_id, member_id, brigade, records})
    .from(teamApplied)
    .where(isOneOf(request_id, leads))
    .all();
  const journaled = new Map<string, RecordOrigin>();
  for (const {records: list, ...origin} of rows) {
    // A command that touches a crew's record doesn't take the crew's name off it.
    for (const {id} of recordRefs(list)) {
      if (!journaled.get(id)?.member_id) journaled.set(id, origin);
    }
  }
  for (const line of lines) {
    const found = line.flatMap(id => journaled.get(id) ?? []);
    const origin = found.find(({member_id}) => member_id) ?? found[0];
    if (origin) origins.set(line[0]!, origin);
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
