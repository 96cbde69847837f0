import {and, desc, eq, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {jsonList} from '#/db/json-list';
import {objectWorks, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {brigadeReports, teamDrafts, teamState} from '#/db/schema/team';
import type {BrigadeLink, CrewEntity} from './links';
import {brigadeLink, isBrigadeObject, OWNER_PRICES} from './links';

const ACCEPTED = 'Заказчик уже принял эту запись. Чтобы изменить её - «Попросить отменить приёмку»';
const IN_REPORT = 'Запись в отчёте заказчику: чтобы изменить её, сначала отзовите отчёт';

let ownerApplying = false;

/** Whether the owner's own version of a record is being written, which the guards let through. */
export const isOwnerApplying = (): boolean => ownerApplying;

export function asOwnerVersion<T>(write: () => T): T {
  ownerApplying = true;
  try {
    return write();
  } finally {
    ownerApplying = false;
  }
}

export function assertBrigadeWritable(db: Database, link: BrigadeLink): void {
  if (ownerApplying) return;
  if (link.revoked_at) {
    throw new DomainError(
      'Заказчик закрыл доступ к этому объекту бригады: новые записи недоступны',
    );
  }
  if (link.disabled_at) {
    throw new DomainError('Объекты бригады временно недоступны: записи - после обновления');
  }
  const state = db.select({account: teamState.member_account}).from(teamState).get();
  if ((state?.account ?? null) !== link.account) {
    throw new DomainError('Войдите в аккаунт участника бригады, чтобы вести записи на её объекте');
  }
}

const RECORDS = {outputs, purchases, writeoffs};

function linkOfRecord(db: Database, entity: CrewEntity, recordId: string): BrigadeLink | null {
  const table = RECORDS[entity];
  const record = db
    .select({object: table.object_id})
    .from(table)
    .where(eq(table.id, recordId))
    .get();
  return brigadeLink(db, record?.object);
}

export type RequestDraft = typeof teamDrafts.$inferSelect;

/** The newest revision of what was prepared for the owner of this record. */
export function latestDraft(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): RequestDraft | null {
  const newest = db
    .select()
    .from(teamDrafts)
    .where(and(eq(teamDrafts.record_entity, entity), eq(teamDrafts.local_id, recordId)))
    .orderBy(desc(teamDrafts.rev))
    .get();
  return newest ?? null;
}

/** Whether the owner has accepted any revision of the record. */
export function isAcceptedRecord(db: Database, entity: CrewEntity, recordId: string): boolean {
  const chain = latestDraft(db, entity, recordId)?.record_id;
  if (!chain) return false;
  const accepted = db
    .select({id: teamDrafts.id})
    .from(teamDrafts)
    .where(
      and(eq(teamDrafts.record_id, chain), inArray(teamDrafts.status, ['approved', 'applied'])),
    )
    .limit(1)
    .all();
  return accepted.length > 0;
}

const HOLDING = ['queued', 'submitted', 'withdrawing', 'accepted'];

/** The member's report to the owner that holds the record; an accepted one goes first. */
export function recordReport(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): {id: string; status: string} | null {
  const chain = latestDraft(db, entity, recordId)?.record_id;
  if (!chain) return null;
  const revisions = db
    .select({request: teamDrafts.request_id})
    .from(teamDrafts)
    .where(eq(teamDrafts.record_id, chain))
    .all();
  const requests = new Set<unknown>(revisions.map(revision => revision.request));
  const holding = db
    .select({
      id: brigadeReports.id,
      status: brigadeReports.status,
      requests: brigadeReports.request_ids,
    })
    .from(brigadeReports)
    .where(inArray(brigadeReports.status, HOLDING))
    .all()
    .filter(report => jsonList(report.requests).some(id => requests.has(id)));
  const report = holding.find(({status}) => status === 'accepted') ?? holding[0];
  return report ? {id: report.id, status: report.status} : null;
}

export function assertNotInReport(db: Database, entity: CrewEntity, recordId: string): void {
  const report = recordReport(db, entity, recordId);
  if (report) throw new DomainError(report.status === 'accepted' ? ACCEPTED : IN_REPORT);
}

/** Before a record is edited or deleted; a record of the member's own objects passes. */
export function assertBrigadeRecordChangeable(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): void {
  if (ownerApplying) return;
  const link = linkOfRecord(db, entity, recordId);
  if (!link) return;
  if (isAcceptedRecord(db, entity, recordId)) throw new DomainError(ACCEPTED);
  assertNotInReport(db, entity, recordId);
  assertBrigadeWritable(db, link);
}

export function assertNoBrigadeMove(
  db: Database,
  from: string | null | undefined,
  to: string | null | undefined,
): void {
  if ((from ?? null) === (to ?? null)) return;
  if (isBrigadeObject(db, from) || isBrigadeObject(db, to)) {
    throw new DomainError('Запись объекта бригады не переносится на другой объект');
  }
}

export function assertNotBrigadeObjectWork(db: Database, objectWorkId: string): void {
  const line = db
    .select({object: objectWorks.object_id})
    .from(objectWorks)
    .where(eq(objectWorks.id, objectWorkId))
    .get();
  if (isBrigadeObject(db, line?.object)) throw new DomainError(OWNER_PRICES);
}
