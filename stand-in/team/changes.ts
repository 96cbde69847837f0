/*
 * Keeps the records of a team space and syncs them with phones by revision number. A pushed batch
 * is checked as a whole, then its records are numbered from the space's revision and stored over
 * their earlier states. Phones pull pages of what lies above the revision they hold. Accepted
 * batches are remembered by id and digest, so a batch sent again is answered without being saved
 * again. The revision in the `spaces` row must move together with the stored records, as
 * numbering, conflict checks and paging all rest on it.
 */
import {z} from 'zod';
import {DomainError} from '#/db/domain-error';
import type {PushChange, PushResult, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {BATCH_RECORDS, PushBatch} from '#/server/formats/team-records';
import {recordKey} from '#/sync/capture/entity-order';
import {FILE_REFERENCE} from '#/domain/file-reference';
import {FILE_FIELDS} from '#/sync/capture/fields';
import {validateTeamRecord} from '#/sync/capture/record-check';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {MIB, readJson, readQuery} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import {digestOf} from '../frame/secrets';
import type {Store} from '../frame/store';
import {findSpaceFile} from './space-files';
import type {TeamSpace} from './spaces';
import {ownSpace} from './spaces';

/**
 * Query values arrive as text, so they are coerced to numbers before the range checks. Without
 * parameters, a phone reads from the start in the largest pages.
 */
const PageSchema = z.object({
  after: z.coerce.number().int().min(0).default(0),
  limit: z.coerce.number().int().min(1).max(BATCH_RECORDS).default(BATCH_RECORDS),
});

/**
 * The latest state of each record. A batch or a page passes through one statement as JSON text:
 * a first sync brings half a million records, and each call of the binding is dear.
 */
export const changes: Family = {
  tables: `
    CREATE TABLE space_records (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      entity TEXT NOT NULL,
      id TEXT NOT NULL,
      revision INTEGER NOT NULL,
      record TEXT NOT NULL,
      PRIMARY KEY (space_id, entity, id)
    );
    CREATE UNIQUE INDEX space_records_by_revision ON space_records (space_id, revision);
    CREATE TABLE space_past_prices (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      line_id TEXT NOT NULL,
      price INTEGER NOT NULL,
      until TEXT NOT NULL
    );
    CREATE INDEX space_past_prices_by_line ON space_past_prices (space_id, line_id, until);
    CREATE TABLE space_batches (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      id TEXT NOT NULL,
      digest TEXT NOT NULL,
      revision_before INTEGER NOT NULL,
      PRIMARY KEY (space_id, id)
    );`,
  routes: [
    route('POST /razu/spaces/:space/changes', {
      access: 'account',
      maxBytes: MIB,
      read: incoming => ({space: incoming.params.space, batch: readJson(incoming, PushBatch)}),
      answer: (call, {space, batch}) => takeBatch(call.store, ownSpace(call, space), batch),
    }),
    route('GET /razu/spaces/:space/changes', {
      access: 'account',
      read: incoming => ({space: incoming.params.space, ...readQuery(incoming, PageSchema)}),
      answer: (call, {space, after, limit}) =>
        pageOf(call.store, ownSpace(call, space), after, limit),
    }),
  ],
};

/** Each record gets the space's next revision. */
export function saveRecords(store: Store, space: TeamSpace, records: readonly WireRecord[]): void {
  // At revision 7, three records get 8, 9 and 10. Numbers above the space's revision are unused,
  // which matters because the unique index would let a REPLACE push out another record with the
  // same number.
  const numbered = records.map((record, i) => ({...record, revision: space.revision + i + 1}));
  // Has to come before the insert below, which overwrites the prices that it compares with.
  keepPastPrices(store, space.id, records);
  store.run(
    `INSERT OR REPLACE INTO space_records
      SELECT ?, value ->> 'entity', value ->> 'id', value ->> 'revision', value FROM json_each(?)`,
    space.id,
    JSON.stringify(numbered),
  );
  // The row moves on, but the object passed in is not touched here; `takeBatch` goes on to read
  // `space.revision` as the number before the batch.
  store.run('UPDATE spaces SET revision = revision + ? WHERE id = ?', records.length, space.id);
}

/** Crews are paid by the prices of the day of their work. */
function keepPastPrices(store: Store, space: string, records: readonly WireRecord[]): void {
  const lines = records.filter(({entity}) => entity === 'object_works');
  if (lines.length === 0) return;
  // The join finds just those lines that are already stored, so a new line leaves no past price.
  // If 35050 is stored and 40000 arrives, 35050 is kept with the new record's `updated_at` as its
  // end. An equal price adds no row, nor does a missing one, since `<>` with NULL is not true.
  store.run(
    `INSERT INTO space_past_prices
      SELECT space_id, stored.id, record ->> '$.data.price', value ->> 'updated_at'
      FROM json_each(?) JOIN space_records AS stored ON stored.id = value ->> 'id'
      WHERE space_id = ? AND entity = 'object_works'
        AND record ->> '$.data.price' <> value ->> '$.data.price'`,
    JSON.stringify(lines),
    space,
  );
}

/** By revision, deleted ones too. */
export function listRecords(store: Store, space: string): RemoteRecord[] {
  const sql = 'SELECT record FROM space_records WHERE space_id = ? ORDER BY revision';
  return store.all<{record: string}>(sql, space).map(row => JSON.parse(row.record) as RemoteRecord);
}

/**
 * All checks come before the first write, so a refused batch changes no record and its id stays
 * free for another try.
 */
function takeBatch(store: Store, space: TeamSpace, {batch_id, changes}: PushBatch): PushResult {
  // The digest covers the changes alone; the batch id is the key that it is looked up by.
  const digest = digestOf(JSON.stringify(changes));
  const known = store.get<{digest: string; revision_before: number}>(
    'SELECT digest, revision_before FROM space_batches WHERE space_id = ? AND id = ?',
    space.id,
    batch_id,
  );
  if (known && known.digest !== digest) {
    throw new Refusal(409, 'Под этим номером уже принята другая пачка.');
  }
  // The answer is rebuilt from the revision that the batch started at, not from the present one. A
  // batch of three taken at revision 10 is again told 11, 12 and 13, though the space may have
  // moved on since.
  if (known) return confirmation(changes, known.revision_before);

  const records = changes.map(change => soundRecord(store, space, change));
  // Two changes to one record would both pass the check against the stored revision, and the later
  // would silently replace the earlier.
  if (new Set(records.map(recordKey)).size < records.length) {
    throw new Refusal(422, 'Запись повторяется в пачке.');
  }
  if (hasStaleChange(store, space, changes)) {
    throw new Refusal(409, 'Запись уже изменена на сервере.');
  }
  saveRecords(store, space, records);
  const sql = 'INSERT INTO space_batches VALUES (?, ?, ?, ?)';
  // Stores the revision from before the save, which a repeat of this batch needs for its
  // confirmation.
  store.run(sql, space.id, batch_id, digest, space.revision);
  return confirmation(changes, space.revision);
}

/**
 * Works out the same numbers that `saveRecords` gives, from position alone. The two formulas, and
 * the order of the changes, have to stay in step.
 */
function confirmation(changes: readonly PushChange[], revisionBefore: number): PushResult {
  return {
    saved: changes.map(({entity, id}, i) => ({entity, id, revision: revisionBefore + i + 1})),
    server_revision: revisionBefore + changes.length,
  };
}

/**
 * Copies the fields by name, so `base_revision` serves the conflict check but does not end up in
 * the stored record.
 */
function soundRecord(store: Store, space: TeamSpace, change: PushChange): WireRecord {
  const {entity, id, data, updated_at, deleted} = change;
  const record = {entity, id, data, updated_at, deleted};
  try {
    validateTeamRecord(record);
  } catch (error) {
    // A `DomainError` has its own message for the user; anything else thrown by the check gets a
    // general one.
    throw new Refusal(422, error instanceof DomainError ? error.message : 'Неверная запись.');
  }
  for (const field of FILE_FIELDS) {
    // Cuts off the reference prefix to leave the id of the file. Absent and null fields pass, but
    // a named file has to be uploaded to this space before the record that refers to it.
    const file = (data[field] as string | null | undefined)?.slice(FILE_REFERENCE.length);
    if (file && !findSpaceFile(store, space.id, file)) {
      throw new Refusal(422, 'Файл записи не загружен.');
    }
  }
  return record;
}

/**
 * A change is stale when its base is not exactly the stored revision: base 5 against a stored 7 is
 * refused. A record that the space lacks counts as 0, so a new one has to come with base 0. The
 * triples are read by position: entity, id, base.
 */
function hasStaleChange(store: Store, space: TeamSpace, changes: readonly PushChange[]): boolean {
  const stale = store.all(
    `SELECT 1 FROM json_each(?) AS change WHERE change.value ->> 2 <> coalesce((
      SELECT revision FROM space_records
      WHERE space_id = ? AND entity = change.value ->> 0 AND id = change.value ->> 1
    ), 0) LIMIT 1`,
    JSON.stringify(changes.map(({entity, id, base_revision}) => [entity, id, base_revision])),
    space.id,
  );
  return stale.length > 0;
}

function pageOf(store: Store, space: TeamSpace, after: number, limit: number): Response {
  // An aggregate without GROUP BY returns one row even for an empty page, with both values null,
  // so the result is there to destructure. The inner query applies the limit before the records
  // are joined.
  const {records, last} = store.get<{records: string | null; last: number | null}>(
    `SELECT group_concat(record ORDER BY revision) AS records, max(revision) AS last FROM (
      SELECT record, revision FROM space_records
      WHERE space_id = ? AND revision > ? ORDER BY revision LIMIT ?
    )`,
    space.id,
    after,
    limit,
  )!;
  // Some record always holds the space's revision, so a page that ends below it has more after it.
  const cursor = last ?? space.revision;
  // An empty page puts the cursor at the space's revision, which makes `has_more` false and ends
  // the phone's loop.
  const rest = {cursor, has_more: cursor < space.revision, server_revision: space.revision};
  // The records are JSON text already and are joined with commas without parsing. `slice(1)` drops
  // the opening brace of `rest`, so its fields continue the object begun by `{"records":[`.
  return new Response(`{"records":[${records ?? ''}],${JSON.stringify(rest).slice(1)}`, {
    headers: {'Content-Type': 'application/json'},
  });
}

/**
 * A record marked deleted still counts, because its row stays in the table.
 */
export function hasRecord(store: Store, space: string, entity: string, id: string): boolean {
  const sql = 'SELECT 1 FROM space_records WHERE space_id = ? AND entity = ? AND id = ?';
  return store.get(sql, space, entity, id) !== undefined;
}
