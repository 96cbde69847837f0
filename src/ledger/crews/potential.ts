import {and, asc, eq, inArray, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs, purchases} from '#/db/schema/ledger';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import type {Money} from '#/domain';
import {sumKopecks} from '#/domain';
import {brigadeLink} from './links';
import type {MaterialTerms} from './terms';
import {materialTerms} from './terms';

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

interface PurchaseRequest {
  paid_by?: unknown;
  /** What the server fixed for this purchase, before the terms of the object. */
  srv?: {material_terms?: unknown; consent?: unknown} | null;
}

/** What the member has coming on the object for records the owner has neither accepted nor refused. */
export function brigadePotential(db: Database, objectId: string): Money {
  const accepted = acceptedRecords(db);
  const isPending = ({status, record}: {status: string | null; record: string | null}) =>
    status !== 'rejected' && status !== 'cancelled' && !accepted.has(record);
  return sumKopecks(
    [...workRecords(db, objectId), ...repaidPurchases(db, objectId)]
      .filter(isPending)
      .map(record => record.amount),
  );
}

/** Records of which the owner accepted some version with a report. */
function acceptedRecords(db: Database): Set<string | null> {
  const ids = brigadeReports.request_ids;
  const requests = sql`(
    select value from ${brigadeReports}, json_each(iif(json_valid(${ids}), ${ids}, '[]'))
    where ${brigadeReports.status} = 'accepted')`;
  const rows = db
    .selectDistinct({record: teamDrafts.record_id})
    .from(teamDrafts)
    .where(inArray(teamDrafts.request_id, requests))
    .all();
  return new Set(rows.map(({record}) => record).filter(record => record !== null));
}

/** A record comes with each of its drafts, the newest last. */
function withNewestDraft<Row extends {id: string}>(rows: Row[]): Row[] {
  return [...new Map(rows.map(row => [row.id, row])).values()];
}

function workRecords(db: Database, objectId: string) {
  const rows = db
    .select({
      id: outputs.id,
      amount: outputs.total,
      status: teamDrafts.status,
      record: teamDrafts.record_id,
    })
    .from(outputs)
    .leftJoin(
      teamDrafts,
      and(eq(teamDrafts.record_entity, 'outputs'), eq(teamDrafts.local_id, outputs.id)),
    )
    .where(and(eq(outputs.object_id, objectId), isNull(outputs.deleted_at)))
    .orderBy(asc(teamDrafts.rev))
    .all();
  return withNewestDraft(rows);
}

function repaidPurchases(db: Database, objectId: string) {
  const objectTerms = brigadeLink(db, objectId)?.material_terms;
  const rows = db
    .select({
      id: purchases.id,
      amount: purchases.total,
      is_customer_supplied: purchases.is_customer_supplied,
      status: teamDrafts.status,
      record: teamDrafts.record_id,
      body: teamDrafts.body,
    })
    .from(purchases)
    .leftJoin(
      teamDrafts,
      and(eq(teamDrafts.record_entity, 'purchases'), eq(teamDrafts.local_id, purchases.id)),
    )
    .where(and(eq(purchases.object_id, objectId), isNull(purchases.deleted_at)))
    .orderBy(asc(teamDrafts.rev))
    .all();
  return withNewestDraft(rows).filter(({is_customer_supplied, body}) => {
    const {paid_by, srv} = (storedJson(body) ?? {}) as PurchaseRequest;
    const terms = materialTerms(srv?.material_terms || objectTerms);
    const consent = Boolean(srv?.material_terms) && srv?.consent === true;
    return compensablePurchase({paid_by, is_customer_supplied}, terms, consent);
  });
}
