import {and, eq} from 'drizzle-orm';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {teamPayouts} from '#/db/schema/team';
import {jsonBytes} from '#/domain';
import {recordsAt} from '#/ledger/past/history';
import type {Entity, PendingBatch, WireRecord} from '#/server/formats/team-records';
import {BATCH_RECORDS} from '#/server/formats/team-records';
import {ENTITY_ORDER, recordKey} from '#/sync/capture/entity-order';
import {FILE_FIELDS, syncColumn, TEAM_REFERENCES} from '#/sync/capture/fields';
import {namesFile, validateTeamRecord} from '#/sync/capture/record-check';
import {CHILDREN} from '#/sync/capture/statements';
import {TeamRecordError} from '#/sync/files/verified-files';
import {isPayoutExpense} from '#/sync/pass/pull/payout-expenses';
import {MOVES_STOCK} from '#/sync/pass/stock/object-stock';
import {errorText} from './failures';
import type {RunParts} from './run-parts';
import type {OutboxRow, SetAside} from './store';
import {outboxRecord, recordFailure} from './store';
import {knownOf} from './versions';

const BATCH_BYTES = 524_288;
/** Whatever is entered meanwhile waits for no more of them. */
const UPLOADS_AT_ONCE = 5;
/** So many failed uploads in a row, and there is no network. */
const MOST_FAILED = 3;

/** In place of a capture's number: its row stays in the outbox, for the photo to follow. */
const STAYING = Number.MAX_SAFE_INTEGER;

/** It passes by itself, whatever the server has said. */
class UploadError extends Error {}

/** Cuts the outbox into the batches of one run, reading no more of it than each carries. */
export class Batches {
  /** The captures that are set aside or held back, by record key. */
  private blocked: Map<string, number>;
  /** Those whose files have yet to go up, by record key: all others go before them. */
  private readonly withFiles = new Map<string, OutboxRow>();
  private readonly failed = new Map<string, number>();
  private failedInRow = 0;
  private failure: UploadError | null = null;
  /** For each entity, the id up to which its rows have been dealt with. */
  private readonly reached = new Map<string, string>();
  private sequence: number | null = null;

  constructor(private readonly parts: RunParts) {
    this.blocked = parts.store.quarantinedSeqs();
  }

  /** Null when nothing is left that can be sent. */
  async next(): Promise<PendingBatch | null> {
    for (;;) {
      const rows = this.nextRows();
      if (rows.length === 0 && this.withFiles.size === 0) break;
      const batch = await (rows.length > 0 ? this.batch(rows) : this.uploaded());
      if (batch) return batch;
      await this.parts.pause();
    }
    if (this.failure) throw this.failure;
    return null;
  }

  /** The newest first, and no photo before the purchase that it belongs to. */
  private async uploaded(): Promise<PendingBatch | null> {
    const place = ({entity}: OutboxRow) => ENTITY_ORDER.indexOf(entity as Entity);
    const rows = [...this.withFiles.values()]
      .sort((a, b) => place(a) - place(b) || b.seq - a.seq)
      .slice(0, UPLOADS_AT_ONCE);
    for (const row of rows) {
      this.withFiles.delete(recordKey(row));
      this.blocked.delete(recordKey(row));
    }
    const batch = await this.batch(rows, true);
    if (batch?.dirty.some(({entity}) => CHILDREN[entity])) this.readAnew();
    return batch;
  }

  /** What was held back may go now. */
  private readAnew(): void {
    const waiting = [...this.withFiles.values()].map(row => [recordKey(row), row.seq] as const);
    this.blocked = new Map([...this.parts.store.quarantinedSeqs(), ...this.failed, ...waiting]);
    this.reached.clear();
  }

  /** Read at one moment and from the first entity on, so that no row overtakes one that it names. */
  private nextRows(): OutboxRow[] {
    const {store} = this.parts;
    const {sequence} = store.state();
    // What was captured meanwhile may stand anywhere.
    if (sequence !== this.sequence) this.reached.clear();
    this.sequence = sequence;
    const rows: OutboxRow[] = [];
    for (const entity of ENTITY_ORDER) {
      const room = BATCH_RECORDS - rows.length;
      if (room > 0) rows.push(...store.outboxRows(entity, this.reached.get(entity) ?? '', room));
    }
    return rows;
  }

  private async batch(rows: readonly OutboxRow[], uploads = false): Promise<PendingBatch | null> {
    const {store, newId} = this.parts;
    const known = knownOf(store.db, rows);
    const changes: PendingBatch['batch']['changes'] = [];
    const dirty: PendingBatch['dirty'] = [];
    const unfit: SetAside[] = [];
    let bytes = 0;
    for (const [i, row] of rows.entries()) {
      const record = await this.sendable(row, unfit, uploads);
      if (record) {
        const change = {...record, base_revision: known[i]!.version};
        bytes += jsonBytes(change);
        if (changes.length > 0 && bytes > BATCH_BYTES) break;
        changes.push(change);
        const seq = this.withFiles.get(recordKey(row)) === row ? STAYING : row.seq;
        dirty.push({entity: record.entity, id: row.id, seq});
        this.blocked.delete(recordKey(row));
        if (uploads) this.failedInRow = 0;
      } else {
        this.blocked.set(recordKey(row), row.seq);
      }
      if (!uploads) this.reached.set(row.entity, row.id);
    }
    store.quarantineAll(unfit);
    return changes.length > 0 ? {batch: {batch_id: newId(), changes}, dirty} : null;
  }

  /** Null for a row that stays behind; one that stays by its own fault is added to `unfit`. */
  private async sendable(
    row: OutboxRow,
    unfit: SetAside[],
    uploads: boolean,
  ): Promise<WireRecord | null> {
    if (this.blocked.get(recordKey(row)) === row.seq) return null;
    try {
      const record = asRecordFault(() => outboxRecord(row));
      if (this.isHeldBack(record) || this.waitsForPayout(record)) return null;
      if (record.entity === 'material_stock' && this.isSumOfHeldBack(record)) return null;
      if (!namesFile(record)) return record;
      if (uploads || this.isThere(record)) return await this.prepare(record);
      this.withFiles.set(recordKey(row), row);
      return this.isReceiptOfNew(record) ? await this.prepare(withoutReceipt(record)) : null;
    } catch (error) {
      if (error instanceof TeamRecordError) unfit.push({...row, reason: error.message});
      else if (error instanceof UploadError) this.putOff(row, error);
      else throw error;
      return null;
    }
  }

  /** Whether the space has the files of the record. */
  private isThere({data}: WireRecord): boolean {
    return FILE_FIELDS.every(field => {
      const address = data[field] as string | null | undefined;
      return !address?.startsWith('file:') || Boolean(this.parts.store.fileForUri(address));
    });
  }

  /** What was bought can't wait for a photo: over a bad line nobody else would know of it for hours. */
  private isReceiptOfNew({entity, id, deleted}: WireRecord): boolean {
    return entity === 'purchases' && !deleted && !this.parts.store.version(entity, id);
  }

  /** Till the next run. One failed upload stops no other. */
  private putOff(row: OutboxRow, error: UploadError): void {
    this.failure = error;
    this.failed.set(recordKey(row), row.seq);
    if (++this.failedInRow === MOST_FAILED) throw error;
  }

  /** It names a row that the server lacks and won't get now. */
  private isHeldBack({entity, data}: WireRecord): boolean {
    return TEAM_REFERENCES[entity].some(({field, entity}) => {
      const id = data[field] as string;
      return this.blocked.has(recordKey({entity, id})) && !this.parts.store.version(entity, id);
    });
  }

  /** Every other device sums what it has, so that the two would correct each other for ever. */
  private isSumOfHeldBack({data}: WireRecord): boolean {
    if (this.blocked.size === 0) return false;
    const [object, material] = [data.object_id as string, data.material_id as string];
    return recordsAt(this.parts.store.db, object, [material]).some(({id}) =>
      MOVES_STOCK.some(entity => this.blocked.has(recordKey({entity, id}))),
    );
  }

  /** Were the phone lost in between, the expense would come back without a payout to send or cancel. */
  private waitsForPayout(record: WireRecord): boolean {
    if (!isPayoutExpense(record)) return false;
    const {store} = this.parts;
    const {cash_op_id, space, status} = teamPayouts;
    const isUnsent = and(eq(cash_op_id, record.id), eq(space, store.space()), eq(status, 'queued'));
    return hasAny(store.db, teamPayouts, isUnsent);
  }

  private async prepare(record: WireRecord): Promise<WireRecord> {
    const encoded = await this.encode(record);
    const checked = asRecordFault(() => validateTeamRecord(encoded));
    if (canonical(withoutFiles(record)) !== canonical(withoutFiles(checked))) {
      throw new DomainError('Подготовка файлов изменила учётную запись');
    }
    return checked;
  }

  /** A record goes without a file that it can do without; deleting a photo removes its file. */
  private async encode(record: WireRecord): Promise<WireRecord> {
    const {files, store} = this.parts;
    try {
      return await files.encode(record, store);
    } catch (error) {
      if (!(error instanceof TeamRecordError)) {
        store.requireSameBooks();
        throw new UploadError(errorText(error), {cause: error});
      }
      const {field} = error;
      if (!field || !(field in record.data)) throw error;
      const isOptional = mayBeNull(record.entity, field);
      if (!isOptional && !record.deleted) throw error;
      const data = {...record.data, [field]: isOptional ? null : ''};
      return files.encode({...record, data}, store);
    }
  }
}

const withoutReceipt = (record: WireRecord): WireRecord => ({
  ...record,
  data: {...record.data, photo_uri: null},
});

function mayBeNull(entity: Entity, field: string): boolean {
  return !syncColumn(entity, field).notNull;
}

function asRecordFault(check: () => WireRecord): WireRecord {
  try {
    return check();
  } catch (error) {
    throw new TeamRecordError(recordFailure(error));
  }
}

function withoutFiles(record: WireRecord): WireRecord {
  const data = {...record.data};
  for (const field of FILE_FIELDS) delete data[field];
  return {...record, data};
}

/** The same text for equal values, in whatever order their members stand. */
export function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const members = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([key, item]) => `${JSON.stringify(key)}:${canonical(item)}`).join(',')}}`;
}
