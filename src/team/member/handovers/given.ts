/*
 * Sums up, per material, what the owner has handed over on one object and where it is now. Applied
 * handovers and returns under way are added line by line into one entry per material, while the
 * stock and the rejected write-offs are looked up when the entry is made. It only reads, so each
 * call counts afresh.
 */
import {and, eq, gt, isNull, notExists, or, sql} from 'drizzle-orm';
import {alias} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {writeoffs} from '#/db/schema/ledger';
import {teamDrafts} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {inRussian, roundQty} from '#/domain';
import type {HandoverLine} from '#/ledger/crews/member-handovers';
import {memberHandovers, memberReturns} from '#/ledger/crews/member-handovers';
import {returnable} from './returns';

/** One material that the owner has handed over on an object. */
export interface GivenMaterial extends Pick<HandoverLine, 'material_id' | 'name' | 'unit'> {
  /**
   * A running total: later returns and write-offs are not taken off it.
   */
  received: Quantity;
  here: Quantity;
  /** On its way back to the owner. */
  returning: Quantity;
  /** Off this phone's stock, but still the crew's by the owner's books. */
  rejected_writeoffs: Quantity;
}

export function memberGiven(db: Database, objectId: string): GivenMaterial[] {
  const rejected = rejectedWriteoffs(db, objectId);
  const entries = new Map<string, GivenMaterial>();
  function add(figure: 'received' | 'returning', {material_id, name, unit, qty}: HandoverLine) {
    // The first line of a material makes its entry and later ones add to a single figure:
    // handovers of 40 and 20 give received 60. A rejected write-off alone makes no entry.
    const entry = entries.get(material_id) ?? {
      ...{material_id, name, unit, received: 0, returning: 0},
      here: returnable(db, objectId, material_id),
      rejected_writeoffs: rejected.get(material_id) ?? 0,
    };
    entries.set(material_id, {...entry, [figure]: roundQty(entry[figure] + qty)});
  }
  for (const {applied_at, parsed} of memberHandovers(db, objectId)) {
    // Without applied_at the material has not entered the stock, so it is not received yet.
    if (applied_at) parsed.forEach(line => add('received', line));
  }
  for (const {status, parsed} of memberReturns(db, objectId)) {
    // An accepted return is over and a rejected one lies on the object again, so neither is on its
    // way.
    if (status === 'queued' || status === 'sent') parsed.forEach(line => add('returning', line));
  }
  return [...entries.values()].sort((a, b) => inRussian(a.name, b.name));
}

function rejectedWriteoffs(db: Database, objectId: string): Map<string, Quantity> {
  const {id, output_id, object_id, material_id, customer_qty, deleted_at} = writeoffs;
  const {local_id, record_entity, rev, status} = teamDrafts;
  const later = alias(teamDrafts, 'later');
  // A record that has been corrected since waits for the owner again.
  const correction = db
    .select({id: later.id})
    .from(later)
    .where(
      and(eq(later.record_entity, record_entity), eq(later.local_id, local_id), gt(later.rev, rev)),
    );
  // Once a record has revision 2, its rejected revision 1 no longer counts, whatever the status of
  // 2.
  const isRejected = and(eq(status, 'rejected'), notExists(correction));
  // A draft's local_id may be the id of a write-off or of its output, hence the two ways to join.
  const rows = db
    .select({material_id, qty: sql`sum(${customer_qty})`.mapWith(roundQty)})
    .from(teamDrafts)
    .innerJoin(writeoffs, or(eq(id, local_id), eq(output_id, local_id)))
    .where(and(isRejected, eq(object_id, objectId), isNull(deleted_at)))
    .groupBy(material_id)
    .all();
  return new Map(rows.map(row => [row.material_id, row.qty]));
}
