import type {SQL} from 'drizzle-orm';
import {desc, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {brigadeHandovers, brigadeReturns} from '#/db/schema/team';
import type {Quantity} from '#/domain';

/** How feeds call material that came from the owner of the object, and what went back to him. */
export const HANDOVER_SOURCE = 'Получено от заказчика';
export const RETURN_SOURCE = 'Возвращено заказчику';

export interface HandoverLine {
  /** The material on this phone. */
  material_id: string;
  /** The owner's id of it. */
  remote_id: string;
  name: string;
  unit: string;
  qty: Quantity;
}

export type MemberHandover = typeof brigadeHandovers.$inferSelect & {parsed: HandoverLine[]};
export type MemberReturn = typeof brigadeReturns.$inferSelect & {parsed: HandoverLine[]};

function handoverLine(stored: unknown): HandoverLine[] {
  const line = (stored ?? {}) as {[Field in keyof HandoverLine]?: unknown};
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  if (typeof line.material_id !== 'string' || typeof line.qty !== 'number') return [];
  const {material_id, qty} = line;
  const [remote_id, name, unit] = [text(line.remote_id), text(line.name), text(line.unit)];
  return [{material_id, remote_id, name, unit, qty}];
}

function handoversWhere(db: Database, condition: SQL | undefined): MemberHandover[] {
  return db
    .select()
    .from(brigadeHandovers)
    .where(condition)
    .orderBy(desc(brigadeHandovers.created_at))
    .all()
    .map(handover => ({...handover, parsed: jsonList(handover.lines).flatMap(handoverLine)}));
}

function returnsWhere(db: Database, condition: SQL | undefined): MemberReturn[] {
  return db
    .select()
    .from(brigadeReturns)
    .where(condition)
    .orderBy(desc(brigadeReturns.created_at))
    .all()
    .map(returned => ({...returned, parsed: jsonList(returned.lines).flatMap(handoverLine)}));
}

/** What the owner handed over, on one object or on all; newest first. */
export function memberHandovers(db: Database, objectId?: string | null): MemberHandover[] {
  return handoversWhere(db, objectId ? eq(brigadeHandovers.object_id, objectId) : undefined);
}

/** Those that wait for the member's answer. */
export function pendingHandovers(db: Database, objectId?: string | null): MemberHandover[] {
  return memberHandovers(db, objectId).filter(({status}) => status === 'sent');
}

/** What went back to the owner, on one object or on all; newest first. */
export function memberReturns(db: Database, objectId?: string | null): MemberReturn[] {
  return returnsWhere(db, objectId ? eq(brigadeReturns.object_id, objectId) : undefined);
}

export function memberHandover(db: Database, id: string): MemberHandover | undefined {
  return handoversWhere(db, eq(brigadeHandovers.id, id))[0];
}

export function memberReturn(db: Database, id: string): MemberReturn | undefined {
  return returnsWhere(db, eq(brigadeReturns.id, id))[0];
}
