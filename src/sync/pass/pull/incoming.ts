import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {BATCH_RECORDS} from '#/server/formats/team-records';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';
import type {Slice} from './slices';

/**
 * What the pulls of one space keep for as long as the process lives: the records that wait to be
 * applied, in a temporary table, so that neither their number nor a broken connection matters.
 */
export class Incoming {
  /** The revision up to which pages have been fetched. */
  private fetched = 0;
  /** The phone's cursor when the first of them was. */
  private from: number | null = null;
  private holdsRecords = false;

  constructor(
    private readonly db: Database,
    readonly space: string,
    /** The highest revision that the phone holds for any record. */
    public maxVersion: number,
  ) {
    dropIncoming(db);
  }

  /** Where a pull goes on: after the pages of one that failed, else at the phone's cursor. */
  resume(cursor: number): number {
    if (this.from !== cursor) {
      this.clear();
      this.from = this.fetched = cursor;
    }
    return this.fetched;
  }

  /** A later state of a record replaces the earlier one, in its place. */
  add(records: readonly RemoteRecord[], pageCursor: number): void {
    if (records.length > 0) {
      if (!this.holdsRecords) this.createTable();
      this.db.run(sql`
        INSERT INTO temp._team_incoming (entity, record_id, deleted, body)
        SELECT value ->> 'entity', value ->> 'id', value ->> 'deleted', value
        FROM json_each(${JSON.stringify(records)}) WHERE 1
        ON CONFLICT (entity, record_id) DO UPDATE SET deleted = excluded.deleted, body = excluded.body`);
    }
    this.fetched = pageCursor;
  }

  /** All records, unless there are more than that. */
  few(): RemoteRecord[] | null {
    if (!this.holdsRecords) return [];
    const rows = this.db.values<[string]>(
      sql`SELECT body FROM temp._team_incoming ORDER BY rowid LIMIT ${BATCH_RECORDS + 1}`,
    );
    return rows.length > BATCH_RECORDS ? null : rows.map(([body]) => parsed(body));
  }

  /** In the order of applying, for as long as their entity is wanted. */
  *slices(isWanted: (entity: Entity) => boolean = () => true): Generator<Slice> {
    if (!this.holdsRecords) return;
    for (const entity of ENTITY_ORDER) {
      for (const deleted of [1, 0]) {
        for (let after = 0; isWanted(entity);) {
          const rows = this.db.values<[number, string]>(sql`
            SELECT rowid, body FROM temp._team_incoming
            WHERE entity = ${entity} AND deleted = ${deleted} AND rowid > ${after}
            ORDER BY rowid LIMIT ${BATCH_RECORDS}`);
          if (rows.length === 0) break;
          after = rows.at(-1)![0];
          yield {entity, records: rows.map(([, body]) => parsed(body))};
        }
      }
    }
  }

  /** For records that are dealt with: to drop a full table would hold the screen for a second. */
  remove({entity, records}: Slice): void {
    const ids = JSON.stringify(records.map(({id}) => id));
    this.db.run(sql`
      DELETE FROM temp._team_incoming
      WHERE entity = ${entity} AND record_id IN (SELECT value FROM json_each(${ids}))`);
  }

  noteRevisions(records: readonly {revision: number}[]): void {
    this.maxVersion = Math.max(this.maxVersion, ...records.map(({revision}) => revision));
  }

  clear(): void {
    if (this.holdsRecords) dropIncoming(this.db);
    this.holdsRecords = false;
    this.from = null;
  }

  private createTable(): void {
    this.db.run(sql`
      CREATE TABLE IF NOT EXISTS temp._team_incoming (
        entity text NOT NULL,
        record_id text NOT NULL,
        deleted integer NOT NULL,
        body text NOT NULL,
        PRIMARY KEY (entity, record_id)
      )`);
    this.db.run(
      sql`CREATE INDEX IF NOT EXISTS temp._team_incoming_order ON _team_incoming (entity, deleted)`,
    );
    this.holdsRecords = true;
  }
}

const parsed = (body: string) => JSON.parse(body) as RemoteRecord;

function dropIncoming(db: Database): void {
  db.run(sql`DROP TABLE IF EXISTS temp._team_incoming`);
}

const kept = new WeakMap<Database, Incoming>();

export function incomingOf(db: Database, space: string, maxVersion: () => number): Incoming {
  let incoming = kept.get(db);
  if (incoming?.space !== space) {
    incoming = new Incoming(db, space, maxVersion());
    kept.set(db, incoming);
  }
  return incoming;
}

export function forgetIncoming(db: Database): void {
  kept.get(db)?.clear();
  kept.delete(db);
}
