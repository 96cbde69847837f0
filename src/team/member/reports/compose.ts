import {and, eq, lt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {brigadeReports} from '#/db/schema/team';
import type {Money, Period} from '#/domain';
import {sumKopecks} from '#/domain';
import type {CrewEntity} from '#/ledger/crews/links';
import type {RecordEntry} from '#/ledger/crews/potential';
import {objectRecords} from '#/ledger/crews/potential';
import {ACCEPTED_STATUSES, ACTIVE_REPORT_STATUSES} from '#/ledger/crews/revisions';

export interface ComposedEntry {
  entity: CrewEntity;
  localId: string;
  date: string;
  /** Null while the record has not reached the owner. */
  requestId: string | null;
  amount: Money;
  counted: boolean;
}

export interface Composition {
  entries: ComposedEntry[];
  works: Money;
  materials: Money;
  total: Money;
  requestIds: string[];
  unsynced: number;
  rejected: number;
}

const DELIVERED = ['pending', ...ACCEPTED_STATUSES];

/** What a report for the period would hold if it were sent now. */
export function composeBrigadeReport(db: Database, objectId: string, period: Period): Composition {
  const records = unbilledRecords(db, objectId, period);
  const entries = records.filter(isBillable).map(entryOf);
  const sumOf = (entity: CrewEntity) =>
    sumKopecks(entries.filter(entry => entry.entity === entity).map(({amount}) => amount));
  const [works, materials] = [sumOf('outputs'), sumOf('purchases')];
  const requestIds = entries.flatMap(({requestId}) => requestId ?? []);
  return {
    entries,
    works,
    materials,
    total: sumKopecks([works, materials]),
    requestIds,
    unsynced: entries.length - requestIds.length,
    rejected: records.filter(({draft}) => draft?.status === 'rejected').length,
  };
}

/** Days that were accepted can't be reported again, so what they still lack goes with a later report. */
function unbilledRecords(db: Database, objectId: string, period: Period): RecordEntry[] {
  const {object_id, status, period_from, period_to} = brigadeReports;
  const closed = db
    .select({from: period_from, to: period_to})
    .from(brigadeReports)
    .where(and(eq(object_id, objectId), eq(status, 'accepted'), lt(period_from, period.from)))
    .orderBy(period_from)
    .all();
  const periods = [period, ...closed];
  const span = {from: closed[0]?.from ?? period.from, to: period.to};
  return objectRecords(db, objectId, span, ACTIVE_REPORT_STATUSES).filter(({date}) =>
    periods.some(({from, to}) => from <= date && date <= to),
  );
}

function isBillable({entity, draft}: RecordEntry): boolean {
  if (!draft) return entity !== 'writeoffs';
  return draft.status !== 'rejected' && draft.status !== 'cancelled';
}

function entryOf({entity, id, date, amount, counted, draft}: RecordEntry): ComposedEntry {
  const isDelivered = draft && DELIVERED.includes(draft.status) && !draft.error;
  const requestId = isDelivered ? draft.request_id : null;
  return {entity, localId: id, date, requestId, amount, counted};
}
