import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, workTypes} from '#/db/schema/ledger';
import {brigadeWorks} from '#/db/schema/team';
import type {Money, Quantity} from '#/domain';
import {brigadeLink} from '#/ledger/crews/links';
import type {RecordEntry} from '#/ledger/crews/potential';
import {compensablePurchase, purchaseTerms} from '#/ledger/crews/potential';
import {isAccepted, recordRevisions} from '#/ledger/crews/revisions';
import type {DraftBody, DraftItem} from '#/team/member/drafts/draft-format';
import {readDraft} from '#/team/member/drafts/draft-format';

export interface Item {
  name: string;
  unit: string;
  qty: Quantity;
  price: Money;
}

/** What the owner has accepted of a record: a change that came too late is no part of it. */
export interface AcceptedVersion {
  requestId: string;
  /** Whether the owner pays for it. */
  counted: boolean;
  items: Item[];
}

export function acceptedVersion(
  db: Database,
  objectId: string,
  {entity, id}: Pick<RecordEntry, 'entity' | 'id'>,
): AcceptedVersion | null {
  const revision = recordRevisions(db, entity, id).find(isAccepted);
  const body = revision && readDraft(revision)?.body;
  if (!body) return null;
  const requestId = revision.request_id;
  if (entity === 'writeoffs') return {requestId, counted: false, items: []};
  if (entity === 'outputs') return {requestId, counted: true, items: workItems(db, id, body.items)};
  return {requestId, counted: isRepaid(db, objectId, body), items: body.items.map(boughtItem)};
}

/** At the prices of the acceptance; a work that the change has taken out is left with today's rate. */
function workItems(db: Database, outputId: string, items: readonly DraftItem[]): Item[] {
  const {remote_id: ref} = brigadeWorks;
  const {price: frozen, output_id, object_work_id, deleted_at} = outputItems;
  const isHere = and(
    eq(object_work_id, objectWorks.id),
    eq(output_id, outputId),
    isNull(deleted_at),
  );
  const works = db
    .select({ref, name: workTypes.name, unit: workTypes.unit, rate: objectWorks.price, frozen})
    .from(brigadeWorks)
    .innerJoin(objectWorks, eq(objectWorks.id, brigadeWorks.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .leftJoin(outputItems, isHere)
    .where(
      isOneOf(
        ref,
        items.flatMap(item => item.ref ?? []),
      ),
    )
    .all();
  const known = new Map(works.map(work => [work.ref, work]));
  return items.flatMap(({ref, qty}) => {
    const work = ref && known.get(ref);
    return work ? [{name: work.name, unit: work.unit, qty, price: work.frozen ?? work.rate}] : [];
  });
}

function isRepaid(db: Database, objectId: string, body: DraftBody): boolean {
  const {terms, consent} = purchaseTerms(body, brigadeLink(db, objectId)?.material_terms);
  const purchase = {paid_by: body.paid_by, is_customer_supplied: body.customer};
  return compensablePurchase(purchase, terms, consent);
}

const boughtItem = ({name = '', unit = '', qty, price = 0}: DraftItem): Item => {
  return {name, unit, qty, price};
};
