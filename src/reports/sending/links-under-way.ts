import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {Listeners} from '#/domain/waiting/listeners';

// Only memory knows of them: an app that was killed can't take the answer, and must not wait for it.
const reports = new WeakMap<Database, Set<string>>();
const listeners = new Listeners();

/** Whether a link to the report is being made, whatever screen asked for it. */
export function isLinkUnderWay(db: Database, reportId: string): boolean {
  return reports.get(db)?.has(reportId) ?? false;
}

export const onLinksUnderWay = listeners.add;

/** Makes one link to a report at a time: a second would end the first, which the customer may hold. */
export async function withLinkUnderWay<T>(
  db: Database,
  reportId: string,
  make: () => Promise<T>,
): Promise<T> {
  if (isLinkUnderWay(db, reportId)) {
    throw new DomainError('Ссылка на этот отчёт уже готовится - дождитесь её.');
  }
  const underWay = reports.get(db) ?? new Set();
  reports.set(db, underWay);
  underWay.add(reportId);
  listeners.tell();
  try {
    return await make();
  } finally {
    underWay.delete(reportId);
    listeners.tell();
  }
}
