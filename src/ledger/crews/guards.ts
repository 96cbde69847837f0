import {eq, getTableColumns, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError, refusalOf} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {prepared} from '#/db/prepared';
import {objectWorks, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import {memberAccount} from './joined-crews';
import type {BrigadeLink, CrewEntity} from './links';
import {brigadeLink, isBrigadeObject, OWNER_PRICES} from './links';
import type {HoldingReport, RequestDraft} from './revisions';
import {isAccepted, recordReport, recordRevisions, reportHolding} from './revisions';

export const ACCEPTED =
  'Заказчик уже принял эту запись. Чтобы изменить её - «Попросить отменить приёмку»';
/** The owner takes back no acceptance that he has been billed for. */
export const IN_ACCEPTED_REPORT =
  'Заказчик уже принял отчёт с этой записью, её не изменить. Ошиблись - скажите заказчику: разницу учтёте в следующей записи';
export const IN_REPORT = 'Запись в отчёте заказчику: чтобы изменить её, сначала отзовите отчёт';
const OTHER_ACCOUNT = 'Войдите в аккаунт участника бригады, чтобы вести записи на её объекте';

/** Of an account that the phone was signed in to before: its work is settled with that one. */
export const EARLIER_ACCOUNT =
  'Заказчик получил эту запись с прежнего аккаунта и уже принял её или проверяет в отчёте. Чтобы изменить её, войдите в тот аккаунт';

/** Who writes: the guards let the owner's own version of a record through. */
type Writer = Pick<ServiceDeps, 'byOwner'>;

export function assertBrigadeWritable(
  db: Database,
  link: BrigadeLink,
  {byOwner}: Writer = {},
): void {
  if (byOwner) return;
  if (link.revoked_at) {
    throw new DomainError(
      'Заказчик закрыл доступ к этому объекту бригады: новые записи недоступны',
    );
  }
  if (link.disabled_at) {
    throw new DomainError('Объекты бригады временно недоступны: записи - после обновления');
  }
  if (memberAccount(db) !== link.account) throw new DomainError(OTHER_ACCOUNT);
}

/** Before a new record; any place but an owner's object passes. */
export function assertPlaceWritable(
  db: Database,
  objectId: string | null | undefined,
  writer: Writer = {},
): void {
  const link = brigadeLink(db, objectId);
  if (link) assertBrigadeWritable(db, link, writer);
}

function linkQuery(records: typeof outputs | typeof purchases | typeof writeoffs) {
  return prepared(db =>
    db
      .select(getTableColumns(brigadeLinks))
      .from(records)
      .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, records.object_id))
      .where(eq(records.id, sql.placeholder('id'))),
  );
}

const LINK_OF = {
  outputs: linkQuery(outputs),
  purchases: linkQuery(purchases),
  writeoffs: linkQuery(writeoffs),
};

/** Null for a record of the member's own objects. */
export function linkOfRecord(db: Database, entity: CrewEntity, id: string): BrigadeLink | null {
  return LINK_OF[entity](db).get({id}) ?? null;
}

function assertNotHeld(report: HoldingReport | null): void {
  if (report) throw new DomainError(report.status === 'accepted' ? IN_ACCEPTED_REPORT : IN_REPORT);
}

export function assertNotInReport(db: Database, entity: CrewEntity, recordId: string): void {
  assertNotHeld(recordReport(db, entity, recordId));
}

/** Refuses a record that the owner has accepted, or that stands in a report to him. */
export function assertRevisable(
  db: Database,
  {account}: BrigadeLink,
  revisions: readonly RequestDraft[],
): void {
  const report = reportHolding(db, revisions);
  const isOthers = revisions.some(revision => revision.account !== account);
  if (isOthers && (report || revisions.some(isAccepted))) throw new DomainError(EARLIER_ACCOUNT);
  if (report?.status !== 'accepted' && revisions.some(isAccepted)) throw new DomainError(ACCEPTED);
  assertNotHeld(report);
}

/** Before a record is edited or deleted; a record of the member's own objects passes. */
export function assertBrigadeRecordChangeable(
  db: Database,
  entity: CrewEntity,
  recordId: string,
  {byOwner}: Writer = {},
): void {
  if (byOwner) return;
  const link = linkOfRecord(db, entity, recordId);
  if (!link) return;
  // First, since without access he can't ask for an undo either.
  assertBrigadeWritable(db, link);
  assertRevisable(db, link, recordRevisions(db, entity, recordId));
}

/** A record of the kinds that go to the object's owner. */
export interface CrewRecord {
  entity: CrewEntity;
  id: string;
}

/** What the guards will say to a change of the record, or to a new one on the object; null for nothing. */
export const crewRefusal = (
  db: Database,
  record: CrewRecord | null,
  objectId: string | null | undefined,
): string | null =>
  refusalOf(() =>
    record
      ? assertBrigadeRecordChangeable(db, record.entity, record.id)
      : assertPlaceWritable(db, objectId),
  );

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
  const line = findRow(db, objectWorks, objectWorkId);
  if (isBrigadeObject(db, line?.object_id)) throw new DomainError(OWNER_PRICES);
}
