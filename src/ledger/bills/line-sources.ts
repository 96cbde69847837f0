import {
  and,
  eq,
  exists,
  gt,
  inArray,
  isNotNull,
  isNull,
  notExists,
  notInArray,
  or,
  sql,
} from 'drizzle-orm';
import type {SQL} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {alias} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny, hasLive} from '#/db/has-rows';
import {materials, objectWorks, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {isOwnObject} from '#/ledger/crews/links';

type Kind = 'work' | 'material';

/** A work or a material. */
interface Card {
  id: string;
  name: string;
  unit: string;
}

/**
 * The lines of a report know their work or material by its id. Those of older versions only have its
 * name, so they get the id before that changes. Part of the caller's transaction.
 */
export function identifyLines(
  tx: Database,
  kind: Kind,
  card: Card,
  deps: ServiceDeps,
  mergedWith: string = card.id,
): void {
  const {id, name, unit} = card;
  if (hasNamesake(tx, kind, card, [id, mergedWith])) return;
  const isCalledSo = and(eq(reportLines.name, name), eq(reportLines.unit, unit));
  setSource(tx, kind, id, and(isNull(reportLines.source_id), isCalledSo), deps);
}

/**
 * What was typed for the dropped card goes over to the kept one, but where both have one line in a draft:
 * that keeps what is its own, and the other's is told to be gone. A report that went out keeps both lines.
 * Part of the caller's transaction.
 */
export function mergeLines(
  tx: Database,
  kind: Kind,
  keep: Card,
  drop: Card,
  deps: ServiceDeps,
): void {
  identifyLines(tx, kind, keep, deps, drop.id);
  identifyLines(tx, kind, drop, deps, keep.id);
  const twin = alias(reportLines, 'twin');
  const twins = tx
    .select({id: twin.id})
    .from(twin)
    .where(
      and(
        eq(twin.report_id, reportLines.report_id),
        eq(twin.source_id, keep.id),
        eq(twin.price_fact, reportLines.price_fact),
        eq(twin.is_stock, reportLines.is_stock),
        sql`${twin.zone} is ${reportLines.zone}`,
        // One that is out of the bill must not take the work of the other out as well.
        or(gt(twin.qty_billed, 0), eq(reportLines.qty_billed, 0)),
        isNull(twin.deleted_at),
      ),
    );
  const sent = tx.select({id: reports.id}).from(reports).where(isNotNull(reports.sent_at));
  const isOnItsOwn = or(inArray(reportLines.report_id, sent), notExists(twins));
  setSource(tx, kind, keep.id, and(eq(reportLines.source_id, drop.id), isOnItsOwn), deps);
}

function setSource(
  tx: Database,
  kind: Kind,
  source_id: string,
  lines: SQL | undefined,
  deps: ServiceDeps,
): void {
  // Reports to an owner stand as he has them.
  const own = tx.select({id: reports.id}).from(reports).where(isOwnObject(reports.object_id));
  const isOwn = inArray(reportLines.report_id, own);
  tx.update(reportLines)
    .set({source_id, updated_at: deps.now()})
    .where(and(eq(reportLines.kind, kind), isNull(reportLines.deleted_at), isOwn, lines))
    .run();
}

/** Whether a line of the name may mean yet another record. */
function hasNamesake(
  tx: Database,
  kind: Kind,
  {name, unit}: Card,
  besides: readonly string[],
): boolean {
  const isOther = (table: Record<keyof Card, SQLiteColumn>) =>
    and(eq(table.name, name), eq(table.unit, unit), notInArray(table.id, [...besides]));
  if (kind === 'material') return hasLive(tx, materials, isOther(materials));
  // Also a work that is hidden from the default price list.
  const isOfWork = eq(objectWorks.work_type_id, workTypes.id);
  const line = tx
    .select()
    .from(objectWorks)
    .where(and(isOfWork, isNull(objectWorks.deleted_at)));
  return hasAny(tx, workTypes, and(isOther(workTypes), exists(line)));
}
