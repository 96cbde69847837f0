import {and, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {reports} from '#/db/schema/records';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import type {ReportFormat} from '#/reports/sending/sent-reports';
import type {ReportContent} from './records';

/**
 * A document on its way to the customer. The phone may end the app behind the messenger, so this lies in
 * the books until the user has said whether it got there.
 */
export interface HandedOver extends ReportContent {
  format: ReportFormat;
}

const SETTING = 'reports_handed_over';

/** By report. */
const readAll = (db: Database) =>
  (getJsonSetting(db, SETTING) ?? {}) as Partial<Record<string, HandedOver>>;

export function handedOver(db: Database, reportId: string): HandedOver | null {
  return readAll(db)[reportId] ?? null;
}

/** The reports on whose screens the user is still to be asked. */
export function unansweredReports(db: Database): {objectId: string; id: string}[] {
  return db
    .select({objectId: reports.object_id, id: reports.id})
    .from(reports)
    .where(and(isOneOf(reports.id, Object.keys(readAll(db))), isNull(reports.deleted_at)))
    .all();
}

export function storeHandedOver(
  db: Database,
  reportId: string,
  version: HandedOver | null,
  deps: ServiceDeps,
): void {
  const {[reportId]: before, ...others} = readAll(db);
  if (!version && !before) return;
  setJsonSetting(db, SETTING, {...others, ...(version && {[reportId]: version})}, deps);
}
