import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {reports} from '#/db/schema/records';
import {getSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {Money, ReportModel} from '#/domain';
import {hasAgreedTo, knowsEarlierVersion} from '#/ledger/bills/billing';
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

type Report = typeof reports.$inferSelect;

interface ToldVersion {
  /** What it tells the customer that he has paid. */
  paid?: Money | undefined;
  /** What it has billed before the report was changed without being sent anew. */
  billed?: Money | null;
  /** By what it is known again then. */
  mark?: string | undefined;
}

/**
 * What the row of a report keeps of the version before: whether the customer had agreed to it, as its prices stay
 * settled until he accepts this one, and what he has written; and what there is to know of this one. Another device may
 * have sent it anew since `sent_at`.
 */
export function wordsToStore(
  db: Database,
  report: Report,
  sent_at: string,
  told: ToldVersion,
): string {
  const {id, object_id} = report;
  const had_agreed = report.sent_at !== null && hasAgreedTo(db, object_id, id);
  return JSON.stringify({sent_at, had_agreed, comments: earlierComments(report), ...told});
}

/** The mark of the version that the customer has of a changed report, unless he has agreed to a later one. */
export function markOfHis(report: Report): string | undefined {
  const words = storedJson(report.sent_words) as (ToldVersion & {sent_at?: string}) | null;
  const isOfThis = words?.sent_at === report.sent_at && knowsEarlierVersion(report);
  return isOfThis ? words?.mark : undefined;
}
