import {and, eq, inArray, isNull, ne, notExists, notInArray} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {alias} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny, hasLive} from '#/db/has-rows';
import {materials, objectWorks, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {brigadeLinks} from '#/db/schema/team';

/** A work or a material as the lines of a report name it. */
interface Named {
  name: string;
  unit: string;
}

/**
 * A report finds the prices and quantities that were typed on its lines by what a line is called, so
 * its lines are renamed with the work or the material. Part of the caller's transaction.
 */
export function renameInReports(
  tx: Database,
  kind: 'work' | 'material',
  {id, name, unit}: Named & {id: string},
  next: Named,
  deps: ServiceDeps,
): void {
  if ((name === next.name && unit === next.unit) || hasNamesake(tx, kind, {id, name, unit})) return;
  // Reports to an owner stand as he has them.
  const owners = tx.select({id: brigadeLinks.object_id}).from(brigadeLinks);
  const own = tx
    .select({id: reports.id})
    .from(reports)
    .where(notInArray(reports.object_id, owners));
  // Two lines of one name can't be told apart: the one that has it already keeps what was typed on it.
  const twin = alias(reportLines, 'twin');
  const twins = tx
    .select({id: twin.id})
    .from(twin)
    .where(
      and(
        eq(twin.report_id, reportLines.report_id),
        eq(twin.kind, kind),
        eq(twin.name, next.name),
        eq(twin.unit, next.unit),
        eq(twin.price_fact, reportLines.price_fact),
        isNull(twin.deleted_at),
      ),
    );
  tx.update(reportLines)
    .set({name: next.name, unit: next.unit, updated_at: deps.now()})
    .where(
      and(
        eq(reportLines.kind, kind),
        eq(reportLines.name, name),
        eq(reportLines.unit, unit),
        isNull(reportLines.deleted_at),
        inArray(reportLines.report_id, own),
        notExists(twins),
      ),
    )
    .run();
}

/** Whether a line of the name may mean another record, which keeps it. */
function hasNamesake(
  tx: Database,
  kind: 'work' | 'material',
  {id, name, unit}: Named & {id: string},
): boolean {
  const isOther = (table: Record<keyof Named | 'id', SQLiteColumn>) =>
    and(eq(table.name, name), eq(table.unit, unit), ne(table.id, id));
  if (kind === 'material') return hasLive(tx, materials, isOther(materials));
  // Also a work that is hidden from the default price list.
  const priced = tx
    .select({id: objectWorks.work_type_id})
    .from(objectWorks)
    .where(isNull(objectWorks.deleted_at));
  return hasAny(tx, workTypes, and(isOther(workTypes), inArray(workTypes.id, priced)));
}
