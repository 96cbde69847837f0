import {and, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, purchaseItems} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {CashKind, Money, Period, Quantity} from '#/domain';
import {groupBy, roundQty} from '#/domain';
import type {LinkComment} from '#/ledger/bills/link-comments';
import type {RequestChip} from '#/ledger/crews/chips';
import type {ShownRequest} from '#/ledger/crews/inbox';
import type {RecordOrigin} from '#/ledger/crews/origins';
import type {OutputDetails} from '#/ledger/output/outputs';

/** An object, or the warehouse. */
interface FeedPlace {
  objectId: string | null;
  name: string;
}

/** The crew request that a record came from, and the crew's wish to have it back. */
export interface FeedOrigin extends RecordOrigin {
  ask?: RequestChip;
  reason?: string | null;
}

interface EventOf<Kind extends string> {
  kind: Kind;
  id: string;
  date: string;
  /** Given by feeds that span several places. */
  at?: FeedPlace;
}

interface MaterialQty {
  name: string;
  unit: string;
  qty: Quantity;
}

export interface OutputEvent extends EventOf<'output'>, OutputDetails {
  total: Money;
  note?: string | null;
  origin?: FeedOrigin;
}

interface PurchasePreview {
  lines: MaterialQty[];
  /** How many lines are not listed. */
  more: number;
}

export interface PurchaseEvent extends EventOf<'purchase'> {
  supplier: string | null;
  total: Money;
  photo_uri: string | null;
  photos: string[];
  customer: boolean;
  no_document?: boolean;
  items?: PurchasePreview;
  /** In the feed of one material: its part of the purchase. */
  line?: MaterialQty & {place: string};
  origin?: FeedOrigin;
}

export interface WriteoffEvent extends EventOf<'writeoff'>, MaterialQty {
  cost: Money;
  customer_qty: Quantity;
  output_id?: string | null;
  place?: string;
  origin?: FeedOrigin;
}

export interface MoveEvent extends EventOf<'move'>, MaterialQty {
  direction: 'in' | 'out';
  /** The place at the other end. */
  other: string;
  route?: string;
  /** Set when the move carried a handover to a crew or back. */
  label?: string;
}

export interface HandoverEvent extends EventOf<'handover'>, MaterialQty {
  direction: 'in' | 'out';
  label: string;
}

export interface UseEvent extends EventOf<'use'> {
  name: string;
  cost: Money;
  /** What the tool costs today; 0 while its receipt is still to come. */
  avg_price: Money;
}

interface CashEvent extends EventOf<'cash'> {
  cashKind: CashKind;
  category: string;
  amount: Money;
  note: string | null;
}

export interface ReportEvent extends EventOf<'report'> {
  status: 'sent' | 'accepted' | 'paid';
  period: Period;
  total: Money;
  paid: Money;
  unheard?: boolean;
  format: string | null;
  link_url: string | null;
  link_status: string | null;
  accepted_by: string | null;
  accepted_at: string | null;
  /** Changed since it was sent: the customer holds the version before, and its link shows that. */
  edited: boolean;
  /** Records of crews wait on its days, by which the next version may change again. */
  crewsWait?: boolean;
  comments: LinkComment[];
}

/** A crew's request that waits for the owner. */
export interface BrigadeEvent extends EventOf<'brigade'>, Omit<ShownRequest, 'request'> {
  brigade: string | null;
  member_id: string;
  /** Where the crew has worked, in its own words. */
  note?: string | null;
  recordKind: string;
}

export type FeedEvent =
  | BrigadeEvent
  | OutputEvent
  | PurchaseEvent
  | MoveEvent
  | HandoverEvent
  | WriteoffEvent
  | UseEvent
  | CashEvent
  | ReportEvent;

export type FeedKind = FeedEvent['kind'];

export interface FeedDay {
  date: string;
  events: FeedEvent[];
}

/** The place of each kind in a day. */
export const ORDER: Record<FeedKind, number> = {
  brigade: -1,
  output: 0,
  purchase: 1,
  move: 2,
  handover: 2,
  writeoff: 3,
  use: 4,
  cash: 5,
  report: 6,
};

/** Newest days first; events of equal rank keep their order. */
export function groupByDay(events: readonly FeedEvent[]): FeedDay[] {
  const ranked = [...events].sort((a, b) => ORDER[a.kind] - ORDER[b.kind]);
  return [...groupBy(ranked, event => event.date)]
    .map(([date, ofDay]) => ({date, events: ofDay}))
    .sort((a, b) => (a.date < b.date ? 1 : -1));
}

const PREVIEW_LINES = 3;

export function purchasePreviews(
  db: Database,
  purchaseIds: readonly string[],
): (purchaseId: string) => PurchasePreview {
  const rows = db
    .select({
      purchase_id: purchaseItems.purchase_id,
      name: materials.name,
      unit: materials.unit,
      // One line of a receipt may stand at two prices, a kopeck apart.
      qty: sql<Quantity>`sum(${purchaseItems.qty})`,
    })
    .from(purchaseItems)
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(and(isOneOf(purchaseItems.purchase_id, purchaseIds), isNull(purchaseItems.deleted_at)))
    .groupBy(purchaseItems.purchase_id, purchaseItems.material_id)
    .orderBy(sql`min(${storageOrder(purchaseItems)})`)
    .all();
  const linesOf = groupBy(rows, row => row.purchase_id);
  return purchaseId => {
    const lines = linesOf.get(purchaseId) ?? [];
    return {
      lines: lines
        .slice(0, PREVIEW_LINES)
        .map(({name, unit, qty}) => ({name, unit, qty: roundQty(qty)})),
      more: Math.max(0, lines.length - PREVIEW_LINES),
    };
  };
}

export function purchasePreview(db: Database, purchaseId: string): PurchasePreview {
  return purchasePreviews(db, [purchaseId])(purchaseId);
}
