import {and, eq, gt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {materials, writeoffs} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {getSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {CustomerMaterial, ReportModel} from '#/domain';
import {hasAgreedTo} from '#/ledger/bills/billing';
import type {LinkComment} from '#/ledger/bills/link-comments';
import {earlierComments} from '#/ledger/bills/link-comments';
import {getObject} from '#/ledger/objects/objects';

/** What a bill says beside its lines. */
export interface ReportWords extends Pick<
  ReportModel,
  'performer' | 'customer' | 'foreman' | 'object'
> {
  /** The customer's own material, by its card. */
  materials: Record<string, Pick<CustomerMaterial, 'name' | 'unit'>>;
}

/** As the report went out with them, and all else as the books have it today. */
export function reportWords(db: Database, objectId: string, reportId?: string): ReportWords {
  const today = wordsToday(db, objectId);
  const sent = reportId === undefined ? null : sentWords(db, reportId);
  if (!sent) return today;
  return {
    ...sent,
    // The screen goes on asking for a name that was missing.
    performer: sent.performer.name ? sent.performer : today.performer,
    materials: {...today.materials, ...sent.materials},
  };
}

function wordsToday(db: Database, objectId: string): ReportWords {
  const object = getObject(db, objectId);
  if (!object) throw new DomainError('Объект не найден');
  const phone = getSetting(db, 'profile_phone');
  const supplied = db
    .selectDistinct({id: materials.id, name: materials.name, unit: materials.unit})
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(and(eq(writeoffs.object_id, objectId), gt(writeoffs.customer_qty, 0)))
    .all();
  return {
    performer: {name: getSetting(db, 'profile_name') ?? '', phone: phone || null},
    customer: {name: object.customer_name ?? '', phone: object.customer_phone},
    foreman: {name: object.foreman_name ?? '', phone: object.foreman_phone},
    object: {name: object.name, address: object.address},
    materials: Object.fromEntries(supplied.map(({id, ...words}) => [id, words])),
  };
}

interface SentWords extends ReportWords {
  /** With the time of the sending: another device may have sent the report anew since. */
  sent_at: string;
  /** Whether the customer had agreed to the version before: its prices stay settled until he accepts this one. */
  had_agreed: boolean;
  /** What the customer has written under the versions before. */
  comments: LinkComment[];
}

function sentWords(db: Database, reportId: string): SentWords | null {
  const report = findRow(db, reports, reportId);
  const stored = storedJson(report?.sent_words) as SentWords | null;
  return stored && stored.sent_at === report!.sent_at ? stored : null;
}

/** For the row of a report that takes a new form; `report` is as it was before. */
export function wordsToStore(
  db: Database,
  report: typeof reports.$inferSelect,
  sent_at: string,
): string {
  const {id, object_id} = report;
  const had_agreed = report.sent_at !== null && hasAgreedTo(db, object_id, id);
  const words = reportWords(db, object_id, id);
  const comments = earlierComments(report);
  return JSON.stringify({...words, sent_at, had_agreed, comments} satisfies SentWords);
}
