import {and, eq, inArray, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import type {Money, Period, Quantity} from '#/domain';
import {
  debtAfterWork,
  isWithin,
  kopecks,
  lineAmount,
  mapById,
  sumKopecks,
  writeoffDay,
} from '#/domain';
import {owedToEarlierAccounts} from '#/ledger/bills/billing';
import type {CrewEntity} from './links';
import {brigadeLink, brigadeObjectIds, isOfEarlierAccount} from './links';
import type {RequestDraft} from './revisions';
import {
  ACTIVE_REPORT_STATUSES,
  isAccepted,
  isAcceptedRecord,
  isListed,
  LATEST_FIRST,
  OF_EARLIER_ACCOUNT,
  recordRevisions,
} from './revisions';
import type {MaterialTerms} from './terms';
import {materialTerms} from './terms';
import {HEARD_REPORT_STATUSES, unheardRequests} from './unheard';

export interface AcceptedItem {
  name: string;
  unit: string;
  qty: Quantity;
  price: Money;
}

/** What the owner has accepted of a record that says something else by now. */
export interface AcceptedVersion {
  requestId: string;
  items: AcceptedItem[];
}

/** A member's record on an owner's object, and what it brings him. */
export interface RecordEntry {
  entity: CrewEntity;
  id: string;
  date: string;
  /** 0 unless it is counted. */
  amount: Money;
  counted: boolean;
  /** The one that speaks for the record. */
  draft: Pick<RequestDraft, 'request_id' | 'status' | 'error'> | null;
  /** In place of the record as it stands: a change that came too late brings nothing. */
  accepted: AcceptedVersion | null;
}

interface StoredRecord {
  entity: CrewEntity;
  id: string;
  day: string | null;
  created_at: string;
  total: Money;
  supplied: number;
  request_id: string | null;
  /** Entered from an account that had the object before the present one. */
  earlier: number;
  status: string;
  error: string | null;
  body: string | null;
}

interface StoredRequest extends PurchaseRequest {
  customer?: unknown;
  srv?: PurchaseRequest['srv'] & {accepted_lines?: AcceptedItem[]};
}

interface PurchaseRequest {
  paid_by?: unknown;
  /** What the server fixed for this purchase, before the terms of the object. */
  srv?: {material_terms?: unknown; consent?: unknown} | null;
}

/** Whether the owner pays the member back for the purchase. */
export function compensablePurchase(
  purchase: {paid_by: unknown; is_customer_supplied: boolean},
  terms: MaterialTerms = 'compensate',
  consent = false,
): boolean {
  return (
    purchase.paid_by === 'member' &&
    !purchase.is_customer_supplied &&
    (terms === 'compensate' || (terms === 'given_only' && consent))
  );
}

export function paidBy({paid_by}: PurchaseRequest): 'member' | 'owner' {
  return paid_by === 'member' ? 'member' : 'owner';
}

function purchaseTerms(
  {srv}: PurchaseRequest,
  objectTerms: unknown,
): {terms: MaterialTerms; consent: boolean} {
  return srv?.material_terms
    ? {terms: materialTerms(srv.material_terms), consent: srv.consent === true}
    : {terms: materialTerms(objectTerms), consent: false};
}

/** Whether the owner pays the member back, as the member's phone knows it. */
export function isRepaid(
  request: PurchaseRequest,
  is_customer_supplied: boolean,
  objectTerms: unknown,
): boolean {
  const {terms, consent} = purchaseTerms(request, objectTerms);
  const {paid_by} = request;
  return compensablePurchase({paid_by, is_customer_supplied}, terms, consent);
}

/**
 * What the member has entered from the account that has the object now, by day, and without what lies
 * in a report to the owner whose status is among `exceptIn`.
 */
export function objectRecords(
  db: Database,
  objectId: string,
  period?: Period | null,
  exceptIn?: readonly string[],
): RecordEntry[] {
  return entriesOf(db, objectId, 0, period, exceptIn);
}

/** The same from his earlier accounts. */
export function earlierRecords(
  db: Database,
  objectId: string,
  period?: Period | null,
  exceptIn?: readonly string[],
): RecordEntry[] {
  return entriesOf(db, objectId, 1, period, exceptIn);
}

function entriesOf(
  db: Database,
  objectId: string,
  earlier: 0 | 1,
  period: Period | null = null,
  exceptIn: readonly string[] = [],
): RecordEntry[] {
  const objectTerms = brigadeLink(db, objectId)?.material_terms;
  return storedRecords(db, objectId, period, exceptIn)
    .filter(record => record.earlier === earlier)
    .map(record => entryOf(db, record, objectTerms))
    .filter(({date}) => !period || isWithin(date, period))
    .sort((a, b) => (a.date < b.date || (a.date === b.date && a.id < b.id) ? -1 : 1));
}

/** Whether the owner has the record as it stands. */
export function isDelivered({draft}: Pick<RecordEntry, 'draft'>): boolean {
  return draft !== null && !draft.error && (draft.status === 'pending' || isAccepted(draft));
}

const isRefused = ({draft}: RecordEntry) =>
  draft?.status === 'rejected' || draft?.status === 'cancelled';

/** What the member has done on an object and no accepted report bills, by what he can expect of it. */
interface OpenWork {
  /** The owner has yet to accept it, or the report that lists it. */
  waiting: Money;
  /** Accepted, and the member has yet to report it. */
  toReport: Money;
  /** Accepted when the access ended: no report can bill it. */
  unbilled: Money;
  /** Sent before the access ended, and perhaps decided since: he may not have heard of it. */
  unheard: Money;
}

function openWork(db: Database, objectId: string): OpenWork {
  const link = brigadeLink(db, objectId);
  if (link && isOfEarlierAccount(db, link)) {
    return {waiting: 0, toReport: 0, unbilled: 0, unheard: 0};
  }
  const recordsOutside = (reports: readonly string[]) =>
    objectRecords(db, objectId, null, reports).filter(record => !isRefused(record));
  const sumOf = (records: readonly RecordEntry[]) =>
    sumKopecks(records.map(record => record.amount));
  const open = recordsOutside(['accepted']);
  if (!link?.revoked_at) {
    // An edit that came after the acceptance changes nothing about it.
    const isTaken = ({entity, id, draft}: RecordEntry) =>
      draft !== null &&
      (isAccepted(draft) || (draft.status === 'draft' && isAcceptedRecord(db, entity, id)));
    const taken = new Set(open.filter(isTaken).map(({id}) => id));
    const unreported = taken.size > 0 ? recordsOutside(ACTIVE_REPORT_STATUSES) : [];
    const toReport = sumOf(unreported.filter(({id}) => taken.has(id)));
    return {waiting: sumOf(open) - toReport, toReport, unbilled: 0, unheard: 0};
  }

  const unreported = recordsOutside(HEARD_REPORT_STATUSES);
  const {space, object_id} = teamDrafts;
  const ofObject = and(eq(space, link.space), eq(object_id, link.owner_object_id));
  const requests = unheardRequests(db, ofObject);
  const isUnbilled = ({entity, id, draft}: RecordEntry) =>
    draft !== null && (isAccepted(draft) || isAcceptedRecord(db, entity, id));
  const unbilled = new Set(unreported.filter(isUnbilled));
  const unheard = unreported.filter(
    record => !unbilled.has(record) && (!record.draft || requests.has(record.draft.request_id)),
  );
  return {
    waiting: sumOf(open) - sumOf([...unbilled, ...unheard]),
    toReport: 0,
    unbilled: sumOf([...unbilled]),
    unheard: sumOf(unheard.filter(({draft}) => draft?.status === 'pending')),
  };
}

/** What the member has coming on the object for what lies with the owner. */
export function brigadePotential(db: Database, objectId: string): Money {
  return openWork(db, objectId).waiting;
}

/** What the owner has accepted there, and the member has yet to report. */
export function acceptedToReport(db: Database, objectId: string): Money {
  return openWork(db, objectId).toReport;
}

/** What the owner has accepted on an object that he has closed to the member since, and no report bills. */
export function acceptedWithoutReport(db: Database, objectId: string): Money {
  return openWork(db, objectId).unbilled;
}

/**
 * What is owed on any object, below zero for an advance. Once the owner has closed it to the member,
 * accepted work is owed without a report, and payments for what he may have accepted unheard are no advance. What an
 * earlier account is owed is no debt here: nobody would hear that it was paid.
 */
export function debtAfterAccess(db: Database, objectId: string, debt: Money): Money {
  const link = brigadeLink(db, objectId);
  if (!link) return debt;
  if (isOfEarlierAccount(db, link)) return 0;
  const owed = kopecks(debt - owedToEarlierAccounts(db, objectId));
  if (!link.revoked_at) return owed;
  const {unbilled, unheard} = openWork(db, objectId);
  return debtAfterWork(kopecks(owed + unbilled), unheard);
}

/** Work that the owner has refused. It stays in the member's revenue until he corrects or deletes it. */
export function refusedWork(db: Database, objectId: string): Money {
  return sumKopecks(
    objectRecords(db, objectId)
      .filter(({entity, draft}) => entity === 'outputs' && draft?.status === 'rejected')
      .map(record => record.amount),
  );
}

/** The member's work on the object that he has yet to report to the owner, by day. */
export function workToReport(db: Database, objectId: string): RecordEntry[] {
  return objectRecords(db, objectId, null, ACTIVE_REPORT_STATUSES).filter(
    record => record.entity === 'outputs' && !isRefused(record),
  );
}

export function brigadeMoneyOfObjects(db: Database): Map<string, OpenWork> {
  return new Map([...brigadeObjectIds(db)].map(id => [id, openWork(db, id)]));
}

function storedRecords(
  db: Database,
  objectId: string,
  period: Period | null,
  exceptIn: readonly string[],
): StoredRecord[] {
  const isLive = (table: typeof outputs | typeof purchases | typeof writeoffs) =>
    and(eq(table.object_id, objectId), isNull(table.deleted_at));
  // The day of a write-off that has none of its own depends on the phone's time zone.
  const mayBeInPeriod = period
    ? sql`(day is null or day between ${period.from} and ${period.to})`
    : sql`true`;
  const isExcepted = isListed(
    sql`record.entity`,
    sql`record.id`,
    and(eq(brigadeReports.object_id, objectId), inArray(brigadeReports.status, [...exceptIn])),
  );
  const {record_entity, local_id, request_id, status, error, body} = teamDrafts;
  const rows = db.all<StoredRecord>(sql`
    with record (entity, id, day, created_at, total, supplied) as materialized (
      select 'outputs', id, work_date, null, total, 0 from ${outputs} where ${isLive(outputs)}
      union all
      select 'purchases', id, doc_date, null, total, is_customer_supplied from ${purchases}
        where ${isLive(purchases)}
      union all
      select 'writeoffs', id, nullif(for_date, ''), created_at, 0, 0 from ${writeoffs}
        where ${isLive(writeoffs)} and output_id is null
    )
    select record.*, ${OF_EARLIER_ACCOUNT} as earlier, ${request_id}, ${status}, ${error},
      iif(record.entity = 'purchases', ${body}, null) as body
    from record
    left join ${teamDrafts} on ${record_entity} = record.entity and ${local_id} = record.id
    where ${mayBeInPeriod} and not ${isExcepted}
    order by ${LATEST_FIRST}`);
  // A record comes with each of its drafts, and a map keeps the last.
  return [...mapById(rows.reverse()).values()];
}

function entryOf(db: Database, record: StoredRecord, objectTerms: unknown): RecordEntry {
  const {entity, id, day, created_at, request_id, status, error, supplied} = record;
  const isCounted = (request: PurchaseRequest, isSupplied: boolean) =>
    entity === 'purchases' ? isRepaid(request, isSupplied, objectTerms) : entity === 'outputs';
  const entry = {
    ...{entity, id, date: day ?? writeoffDay({for_date: null, created_at})},
    draft: request_id === null ? null : {request_id, status, error},
  };
  const isChanged = entry.draft !== null && !isDelivered(entry);
  const revision = isChanged ? recordRevisions(db, entity, id).find(isAccepted) : undefined;
  const sent = storedJson(revision?.body ?? null) as StoredRequest | null;
  const items = sent?.srv?.accepted_lines;
  if (!revision || !items) {
    const request = (storedJson(record.body) ?? {}) as PurchaseRequest;
    const counted = isCounted(request, supplied === 1);
    return {...entry, counted, amount: counted ? record.total : 0, accepted: null};
  }
  const counted = isCounted(sent, sent.customer === true);
  const amount = counted ? sumKopecks(items.map(({qty, price}) => lineAmount(qty, price))) : 0;
  return {...entry, counted, amount, accepted: {requestId: revision.request_id, items}};
}
