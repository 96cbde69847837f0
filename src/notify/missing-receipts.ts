import {and, eq, gte, inArray, isNull, lt, notInArray, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny, hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {
  consumptionNorms,
  objectWorks,
  outputItems,
  outputs,
  purchases,
  writeoffs,
} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {crewInNote, startOfDay, toIsoDate} from '#/domain';
import {IS_RECEIPT} from '#/ledger/jobs/jobs';
import {overdrawnMaterials} from '#/ledger/stock/overdrawn';

/** Demolition, or laying what the customer has bought: done before, and never with material. */
function needsNone(db: Database, outputId: string, today: string): boolean {
  const {work_type_id} = objectWorks;
  const isLineOf = eq(outputItems.object_work_id, objectWorks.id);
  const works = db
    .select({work_type_id})
    .from(outputItems)
    .innerJoin(objectWorks, isLineOf)
    .where(and(eq(outputItems.output_id, outputId), isNull(outputItems.deleted_at)));
  const recorded = db
    .select({id: outputs.id})
    .from(objectWorks)
    .innerJoin(outputItems, isLineOf)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .where(
      and(inArray(work_type_id, works), lt(outputs.work_date, today), isNull(outputs.deleted_at)),
    )
    .all()
    .map(({id}) => id);
  // What was done beside it may have taken the material.
  const isOther = and(isOneOf(outputItems.output_id, recorded), notInArray(work_type_id, works));
  const mixed = db
    .select({id: outputItems.output_id})
    .from(outputItems)
    .innerJoin(objectWorks, isLineOf)
    .where(and(isOther, isNull(outputItems.deleted_at)))
    .all()
    .map(({id}) => id);
  const isMixed = new Set(mixed);
  const before = recorded.filter(id => !isMixed.has(id));
  const isBoughtFor = and(
    eq(purchases.object_id, outputs.object_id),
    eq(purchases.doc_date, outputs.work_date),
  );
  const bought = db
    .select({id: purchases.id})
    .from(outputs)
    .innerJoin(purchases, isBoughtFor)
    .where(and(isOneOf(outputs.id, before), isNull(purchases.deleted_at)))
    .limit(1)
    .all();
  return (
    before.length > 0 &&
    bought.length === 0 &&
    !hasLive(db, consumptionNorms, inArray(consumptionNorms.work_type_id, works)) &&
    !hasLive(db, writeoffs, isOneOf(writeoffs.output_id, before))
  );
}

/**
 * Whether work of today may have needed a purchase: not what a crew did, nor what has taken all its material from
 * stock, or never takes any. A receipt that was photographed and already dealt with counts as one.
 */
export function hadOutputWithoutReceipts(db: Database, now = new Date()): boolean {
  const today = toIsoDate(now);
  const dayBegan = startOfDay(today);
  // What came today can't have been dealt with before: this leaves out the receipts of all years.
  const isRecent = or(isNull(llmJobs.deleted_at), gte(llmJobs.deleted_at, dayBegan));
  if (
    hasLive(db, purchases, gte(purchases.created_at, dayBegan)) ||
    hasAny(db, llmJobs, and(isRecent, IS_RECEIPT, gte(llmJobs.created_at, dayBegan)))
  ) {
    return false;
  }
  const own = db
    .select({id: outputs.id, note: outputs.note})
    .from(outputs)
    .where(and(eq(outputs.work_date, today), isNull(outputs.deleted_at)))
    .all()
    .flatMap(({id, note}) => (crewInNote(note) ? [] : id));
  return (
    own.some(
      id => !hasLive(db, writeoffs, eq(writeoffs.output_id, id)) && !needsNone(db, id, today),
    ) || overdrawnMaterials(db, inArray(writeoffs.output_id, own)).some(({need}) => !need)
  );
}
