import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {consumptionNorms} from '#/db/schema/ledger';
import {unitsAgree} from '#/domain';
import {noteSuccessor} from '#/ledger/successors';

export function assertSameUnit(keep: {unit: string}, drop: {unit: string}): void {
  if (!unitsAgree(keep.unit, drop.unit)) {
    throw new DomainError(`Разные единицы: ${keep.unit} и ${drop.unit} - объединять нельзя`);
  }
}

/** A norm joins a work and a material; where both merged ones have it, the kept one's holds. */
export function mergeNorms(
  tx: Database,
  merged: 'material_id' | 'work_type_id',
  keepId: string,
  dropId: string,
  now: string,
): void {
  const partner = consumptionNorms[merged === 'material_id' ? 'work_type_id' : 'material_id'];
  const normsOf = (id: string) =>
    tx
      .select({id: consumptionNorms.id, partner})
      .from(consumptionNorms)
      .where(and(eq(consumptionNorms[merged], id), isNull(consumptionNorms.deleted_at)))
      .all();
  const taken = new Map(normsOf(keepId).map(norm => [norm.partner, norm.id]));
  for (const norm of normsOf(dropId)) {
    const kept = taken.get(norm.partner);
    if (kept) noteSuccessor(norm.id, kept);
    changeRow(tx, consumptionNorms, norm.id, {
      ...(kept ? {deleted_at: now} : {[merged]: keepId}),
      updated_at: now,
    });
  }
  // What lies in the trash with its material or its work must find the kept one when it comes back.
  tx.update(consumptionNorms)
    .set({[merged]: keepId, updated_at: now})
    .where(and(eq(consumptionNorms[merged], dropId), isNotNull(consumptionNorms.deleted_at)))
    .run();
}
