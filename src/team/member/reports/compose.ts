import {and, eq, inArray, lt, ne, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {brigadeReports} from '#/db/schema/team';
import type {Money, Period} from '#/domain';
import {formatDate, isWithin, sumKopecks} from '#/domain';
import type {CrewRecord} from '#/ledger/crews/guards';
import type {CrewEntity} from '#/ledger/crews/links';
import {brigadeLink} from '#/ledger/crews/links';
import type {AcceptedVersion, RecordEntry} from '#/ledger/crews/potential';
import {earlierRecords, isDelivered, objectRecords} from '#/ledger/crews/potential';
import {ACTIVE_REPORT_STATUSES, isAcceptedRecord} from '#/ledger/crews/revisions';
import {PASSING_ERRORS} from '#/team/member/membership';

export interface ComposedEntry {
  entity: CrewEntity;
  localId: string;
  date: string;
  /** Null while the record has not reached the owner. */
  requestId: string | null;
  amount: Money;
  counted: boolean;
  /** In place of the record as it stands: the member has changed it after the acceptance. */
  accepted: AcceptedVersion | null;
}

export interface Composition {
  entries: ComposedEntry[];
  works: Money;
  materials: Money;
  total: Money;
  requestIds: string[];
  unsynced: number;
  /** Why a record will not arrive by itself, and what to do about it. */
  refusal: string | null;
  rejected: number;
  /** Records that go as the owner has accepted them, without what was changed since. */
  outrun: number;
  /** What the member could add by taking it over from an earlier account. */
  earlier: CrewRecord[];
}

/** What a report for the period would hold if it were sent now. */
export function composeBrigadeReport(db: Database, objectId: string, period: Period): Composition {
  const records = unbilledRecords(objectRecords, db, objectId, period);
  const earlier = unbilledRecords(earlierRecords, db, objectId, period);
  const billable = records.filter(isBillable);
  const entries = billable.map(entryOf);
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
    refusal: refusalOf(
      billable.filter(({entity, id}, i) => {
        // Of an accepted record only the accepted lines are missing, and the next pass brings them.
        return entries[i]!.requestId === null && !isAcceptedRecord(db, entity, id);
      }),
    ),
    rejected: records.filter(({draft}) => draft?.status === 'rejected').length,
    outrun: entries.filter(({accepted}) => accepted).length,
    earlier: earlier
      .filter(record => isBillable(record) && !isAcceptedRecord(db, record.entity, record.id))
      .map(({entity, id}) => ({entity, id})),
  };
}

/**
 * Days that were accepted can't be reported again, nor those that an earlier account has reported: what
 * they still lack goes with a later report.
 */
function unbilledRecords(
  read: typeof objectRecords,
  db: Database,
  objectId: string,
  period: Period,
): RecordEntry[] {
  const {object_id, account, status, period_from, period_to} = brigadeReports;
  const isOthers = ne(account, brigadeLink(db, objectId)?.account ?? 0);
  const isClosed = or(
    eq(status, 'accepted'),
    and(isOthers, inArray(status, ACTIVE_REPORT_STATUSES)),
  );
  const closed = db
    .select({from: period_from, to: period_to})
    .from(brigadeReports)
    .where(and(eq(object_id, objectId), isClosed, lt(period_from, period.from)))
    .orderBy(period_from)
    .all();
  const periods = [period, ...closed];
  const span = {from: closed[0]?.from ?? period.from, to: period.to};
  return read(db, objectId, span, ACTIVE_REPORT_STATUSES).filter(({date}) =>
    periods.some(days => isWithin(date, days)),
  );
}

function isBillable({entity, draft}: RecordEntry): boolean {
  if (!draft) return entity !== 'writeoffs';
  return draft.status !== 'rejected' && draft.status !== 'cancelled';
}

function entryOf(record: RecordEntry): ComposedEntry {
  const {entity, id, date, amount, counted, draft, accepted} = record;
  const requestId = accepted?.requestId ?? (isDelivered(record) ? draft!.request_id : null);
  return {entity, localId: id, date, requestId, amount, counted, accepted};
}

/** A bad network is none: without it the record goes as soon as there is a better one. */
function refusalOf(waiting: readonly RecordEntry[]): string | null {
  const refused = waiting.filter(({draft}) => draft?.error);
  const own = refused.find(({draft}) => !PASSING_ERRORS.includes(draft!.error!));
  if (!own) return refused[0]?.draft?.error ?? null;
  const reason = own.draft!.error!.replace(/\.$/, '');
  return `Отчёт держит запись за ${formatDate(own.date)}: ${reason}. Исправьте её или удалите.`;
}
