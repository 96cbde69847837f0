import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materials} from '#/db/schema/ledger';
import {brigadeGiven} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {inRussian, roundQty} from '#/domain';
import {qtyToStore} from '#/ledger/limits';
import {afterMerge} from '#/ledger/past/merged-cards';
import {crewsOfPerson} from './former-crews';

export const RESERVED_MATERIAL =
  'Этот материал выдан бригаде и ещё у неё - сначала дождитесь списаний или возврата';
/** What the owner can do himself. */
export const TAKE_BACK = '«Материал у бригады» → «Забрать остаток»';
/** Ends a refusal that says how much is lacking. */
export const FREE_RESERVED = `отмените передачу или дождитесь возврата. Забрать самому: ${TAKE_BACK}.`;
export const HANDOVER_MOVE =
  'Это перемещение передачи материала бригаде - его меняет только передача (отмена или возврат)';

export type GivenSource = 'handover' | 'writeoff' | 'return' | 'cancel';
export type GivenRow = typeof brigadeGiven.$inferSelect;

/** Material that a crew received (above zero) or no longer holds (below zero). */
export interface GivenEntry {
  id: string;
  member_id: string;
  object_id: string;
  material_id: string;
  part: 'own' | 'customer';
  qty: Quantity;
  source: GivenSource;
  /** The handover, crew request or return behind it. */
  ref_id: string;
  move_id?: string | null;
}

export interface CrewReserve {
  own: Quantity;
  customer: Quantity;
}

/** One material that one crew member received on one object, and what became of it. */
export interface GivenSummaryLine extends CrewReserve {
  member_id: string;
  object_id: string;
  material_id: string;
  name: string;
  unit: string;
  given: Quantity;
  written: Quantity;
  returned: Quantity;
  cancelled: Quantity;
  /** What the crew still holds. */
  balance: Quantity;
}

const inAll = sql<number>`coalesce(sum(${brigadeGiven.qty}), 0)`;

const held = (sum: number): Quantity => Math.max(0, roundQty(sum));

/** What crews still hold of the material on the object, or these of them. */
export function reserveOf(
  db: Database,
  objectId: string | null | undefined,
  materialId: string,
  crews?: string | readonly string[],
): CrewReserve {
  const reserve = {own: 0, customer: 0};
  if (!objectId) return reserve;
  const parts = db
    .select({part: brigadeGiven.part, qty: inAll})
    .from(brigadeGiven)
    .where(
      and(
        eq(brigadeGiven.object_id, objectId),
        eq(brigadeGiven.material_id, materialId),
        crews ? isOneOf(brigadeGiven.member_id, [crews].flat()) : undefined,
      ),
    )
    .groupBy(brigadeGiven.part)
    .all();
  for (const {part, qty} of parts) reserve[part === 'own' ? 'own' : 'customer'] = held(qty);
  return reserve;
}

/** What the crew may use: also what the same person received before he joined again. */
export function reserveOfPerson(
  db: Database,
  objectId: string,
  materialId: string,
  crew: string,
): CrewReserve {
  return reserveOf(db, objectId, materialId, crewsOfPerson(db, crew));
}

/** Under which of his crews he holds so much, this one first. What nobody holds is this one's, too. */
export function sharesOfPerson(
  db: Database,
  objectId: string,
  materialId: string,
  crew: string,
  part: keyof CrewReserve,
  qty: Quantity,
) {
  let left = qty;
  const shares = crewsOfPerson(db, crew).map(member_id => {
    const share = Math.min(left, reserveOf(db, objectId, materialId, member_id)[part]);
    left = roundQty(left - share);
    return {member_id, qty: share};
  });
  shares[0]!.qty = roundQty(shares[0]!.qty + left);
  return shares.filter(share => share.qty > 0);
}

export function reservedOwnTotal(db: Database, materialId: string): Quantity {
  const total = db
    .select({qty: inAll})
    .from(brigadeGiven)
    .where(and(eq(brigadeGiven.material_id, materialId), eq(brigadeGiven.part, 'own')))
    .get();
  return held(total?.qty ?? 0);
}

/** Whether any crew's account of the material is still open, on either side of zero. */
export function hasReserve(db: Database, materialId: string): boolean {
  const open = db
    .select({part: brigadeGiven.part})
    .from(brigadeGiven)
    .where(eq(brigadeGiven.material_id, materialId))
    .groupBy(brigadeGiven.object_id, brigadeGiven.member_id, brigadeGiven.part)
    .having(sql`abs(sum(${brigadeGiven.qty})) > 0.0005`)
    .limit(1)
    .all();
  return open.length > 0;
}

/** Whether the crew still holds anything that the owner gave it, on any object or on one of these. */
export function memberHasGiven(
  db: Database,
  memberId: string | readonly string[],
  objectIds?: readonly string[],
): boolean {
  const {member_id, object_id} = brigadeGiven;
  const there = objectIds && isOneOf(object_id, objectIds);
  const total = db
    .select({qty: inAll})
    .from(brigadeGiven)
    .where(and(isOneOf(member_id, [memberId].flat()), there))
    .get();
  return (total?.qty ?? 0) > 0.0005;
}

export function isHandoverMove(db: Database, moveId: string): boolean {
  return hasAny(db, brigadeGiven, eq(brigadeGiven.move_id, moveId));
}

/** An id that is there already adds nothing: the same event may arrive twice. */
export function addGiven(db: Database, entry: GivenEntry, createdAt: string): void {
  const qty = qtyToStore(roundQty(entry.qty));
  if (qty === 0) return;
  db.insert(brigadeGiven)
    .values({...entry, qty, move_id: entry.move_id ?? null, created_at: createdAt})
    .onConflictDoNothing({target: brigadeGiven.id})
    .run();
}

/** For when there are no crews any more: what they held stays on its object, free to be used. */
export function releaseReserves(db: Database, deps: ServiceDeps): void {
  for (const {member_id, object_id, material_id, ...line} of givenSummary(db)) {
    for (const part of ['own', 'customer'] as const) {
      const id = deps.newId();
      const entry = {id, member_id, object_id, material_id, part, ref_id: id};
      addGiven(db, {...entry, qty: -line[part], source: 'return'}, deps.now());
    }
  }
}

export function givenRowsOf(db: Database, refId: string, source?: GivenSource | null): GivenRow[] {
  return db
    .select()
    .from(brigadeGiven)
    .where(
      and(eq(brigadeGiven.ref_id, refId), source ? eq(brigadeGiven.source, source) : undefined),
    )
    .all();
}

/** When a crew request that wrote off given material is reversed. */
export function dropWriteoffGiven(db: Database, refId: string): void {
  db.delete(brigadeGiven)
    .where(and(eq(brigadeGiven.ref_id, refId), eq(brigadeGiven.source, 'writeoff')))
    .run();
}

/** At a merge of materials: an undo may yet give a crew back what it has used up. */
export function moveGiven(db: Database, fromId: string, toId: string, now: string): void {
  const {material_id, merged_at} = brigadeGiven;
  db.update(brigadeGiven)
    .set({material_id: toId, merged_at: afterMerge(merged_at, now)})
    .where(eq(material_id, fromId))
    .run();
}

/** By crew and material, or by material alone for the crews that are asked for. */
export function givenSummary(
  db: Database,
  filter: {memberId?: string | readonly string[]; objectId?: string | null} = {},
): GivenSummaryLine[] {
  const qtyOf = (condition: ReturnType<typeof sql>) =>
    sql`sum(case when ${condition} then ${brigadeGiven.qty} else 0 end)`.mapWith(roundQty);
  const takenBy = (source: GivenSource) => qtyOf(sql`${brigadeGiven.source} = ${source}`);
  const lines = db
    .select({
      member_id: brigadeGiven.member_id,
      object_id: brigadeGiven.object_id,
      material_id: brigadeGiven.material_id,
      name: sql<string>`coalesce(${materials.name}, 'Материал')`,
      unit: sql<string>`coalesce(${materials.unit}, '')`,
      given: takenBy('handover'),
      written: takenBy('writeoff'),
      returned: takenBy('return'),
      cancelled: qtyOf(sql`${brigadeGiven.source} not in ('handover', 'writeoff', 'return')`),
      own: qtyOf(sql`${brigadeGiven.part} = 'own'`),
      customer: qtyOf(sql`${brigadeGiven.part} <> 'own'`),
    })
    .from(brigadeGiven)
    .leftJoin(materials, eq(materials.id, brigadeGiven.material_id))
    .where(
      and(
        filter.memberId ? isOneOf(brigadeGiven.member_id, [filter.memberId].flat()) : undefined,
        filter.objectId ? eq(brigadeGiven.object_id, filter.objectId) : undefined,
      ),
    )
    .groupBy(
      ...(filter.memberId ? [] : [brigadeGiven.member_id]),
      ...[brigadeGiven.object_id, brigadeGiven.material_id],
    )
    .all();
  return lines
    .map(line => ({
      ...line,
      written: roundQty(-line.written),
      returned: roundQty(-line.returned),
      cancelled: roundQty(-line.cancelled),
      balance: roundQty(line.own + line.customer),
    }))
    .sort((a, b) => inRussian(a.name, b.name));
}
