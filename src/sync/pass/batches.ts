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
import {TeamRecordError} from '#/sync/files/verified-files';
import {isPayoutExpense} from '#/sync/pass/pull/payout-expenses';
import {MOVES_STOCK} from '#/sync/pass/stock/object-stock';
import type {RunParts} from './run-parts';
import type {OutboxRow, SetAside} from './store';
import {outboxRecord, recordFailure} from './store';
import {knownOf} from './versions';

const BATCH_BYTES = 524_288;

/** Cuts the outbox into the batches of one run, reading no more of it than each carries. */
export class Batches {
  /** The captures that are set aside or held back, by record key. */
  private readonly blocked: Map<string, number>;
  /** For each entity, the id up to which its rows have been dealt with. */
  private readonly reached = new Map<string, string>();
  private sequence: number | null = null;

  constructor(private readonly parts: RunParts) {
    this.blocked = parts.store.quarantinedSeqs();
  }

  /** Null when nothing is left that can be sent. */
  async next(): Promise<PendingBatch | null> {
    for (let rows = this.nextRows(); rows.length > 0; rows = this.nextRows()) {
      const batch = await this.batch(rows);
      if (batch) return batch;
      await this.parts.pause();
    }
    return null;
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

  private async batch(rows: readonly OutboxRow[]): Promise<PendingBatch | null> {
    const {store, newId} = this.parts;
    const known = knownOf(store.db, rows);
    const changes: PendingBatch['batch']['changes'] = [];
    const dirty: PendingBatch['dirty'] = [];
    const unfit: SetAside[] = [];
    let bytes = 0;
    for (const [i, row] of rows.entries()) {
      const record = await this.sendable(row, unfit);
      if (record) {
        const change = {...record, base_revision: known[i]!.version};
        bytes += jsonBytes(change);
        if (changes.length > 0 && bytes > BATCH_BYTES) break;
        changes.push(change);
        dirty.push({entity: record.entity, id: row.id, seq: row.seq});
        this.blocked.delete(recordKey(row));
      } else {
        this.blocked.set(recordKey(row), row.seq);
      }
      this.reached.set(row.entity, row.id);
    }
    store.quarantineAll(unfit);
    return changes.length > 0 ? {batch: {batch_id: newId(), changes}, dirty} : null;
  }

  /** Null for a row that stays behind; one that stays by its own fault is added to `unfit`. */
  private async sendable(row: OutboxRow, unfit: SetAside[]): Promise<WireRecord | null> {
    if (this.blocked.get(recordKey(row)) === row.seq) return null;
    try {
      const record = asRecordFault(() => outboxRecord(row));
      if (this.isHeldBack(record) || this.waitsForPayout(record)) return null;
      if (record.entity === 'material_stock' && this.isSumOfHeldBack(record)) return null;
      return namesFile(record) ? await this.prepare(record) : record;
    } catch (error) {
      if (!(error instanceof TeamRecordError)) throw error;
      unfit.push({...row, reason: error.message});
      return null;
    }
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
      const field = error instanceof TeamRecordError && error.field;
      if (!field || !(field in record.data)) throw error;
      const isOptional = mayBeNull(record.entity, field);
      if (!isOptional && !record.deleted) throw error;
      const data = {...record.data, [field]: isOptional ? null : ''};
      return files.encode({...record, data}, store);
    }
  }
}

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
