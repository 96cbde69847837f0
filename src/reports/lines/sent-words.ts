import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {reports} from '#/db/schema/records';
import {getSetting} from '#/db/settings';
import type {Money, ReportModel} from '#/domain';
import {hasAgreedTo} from '#/ledger/bills/billing';
import {earlierComments} from '#/ledger/bills/link-comments';
import {getObject} from '#/ledger/objects/objects';

/** Who bills whom, and for what. */
export function reportParties(
  db: Database,
  objectId: string,
): Pick<ReportModel, 'performer' | 'customer' | 'foreman' | 'object'> {
  const object = getObject(db, objectId);
  if (!object) throw new DomainError('Объект не найден');
  const phone = getSetting(db, 'profile_phone');
  return {
    performer: {name: getSetting(db, 'profile_name') ?? '', phone: phone || null},
    customer: {name: object.customer_name ?? '', phone: object.customer_phone},
    foreman: {name: object.foreman_name ?? '', phone: object.foreman_phone},
    object: {name: object.name, address: object.address},
  };
}

/**
 * What the row of a report keeps of the version before: whether the customer had agreed to it, as its prices stay
 * settled until he accepts this one, and what he has written; and what this one tells him that he has `paid`, and has
 * `billed` before it was changed without being sent anew. Another device may have sent it anew since `sent_at`.
 */
export function wordsToStore(
  db: Database,
  report: typeof reports.$inferSelect,
  sent_at: string,
  paid?: Money,
  billed?: Money | null,
): string {
  const {id, object_id} = report;
  const had_agreed = report.sent_at !== null && hasAgreedTo(db, object_id, id);
  return JSON.stringify({sent_at, had_agreed, comments: earlierComments(report), paid, billed});
}
