import {and, desc, eq, gt, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {groupBy, roundQty} from '#/domain';
import {reserveOf} from '#/ledger/crews/reserve';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty, samePlace} from '#/ledger/stock/places';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {PurchaseForEdit} from './purchase-edits';
import type {PurchaseInput} from './purchases';
import {materialOf} from './same-purchase';

/** A write-off that changes with the purchase; `left` is what stays of it, on the object of the purchase. */
export interface Along extends Pick<Writeoff, 'id' | 'material_id' | 'qty' | 'output_id'> {
  left: Quantity;
  /** The material that was bought in truth, and so used. */
  instead?: string;
}

/** By each material that was chosen wrongly, the one that stands in its place now. */
function exchanged(old: ReadonlyMap<string, Quantity>, next: ReadonlyMap<string, Quantity>) {
  const more = [...next].map(([id, qty]) => ({id, more: roundQty(qty - (old.get(id) ?? 0))}));
  return new Map(
    [...old].flatMap(([id, qty]) => {
      const instead = next.has(id) ? undefined : more.find(line => line.more === qty);
      return instead ? [[id, instead.id]] : [];
    }),
  );
}

/**
 * What was written off of a purchase on its object, and can't have been used there once the purchase is for another
 * one, brings less or something else: who had it wrong has written its material off so, too. Work takes another
 * material, and else stays as it is.
 */
export function writeoffsAlong(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  {object_id: target, items: lines}: Pick<PurchaseInput, 'object_id' | 'items'>,
): Along[] {
  const {object_id: from, is_customer_supplied, entered_at, created_at} = purchase;
  if (!from || !target) return [];
  const isMoved = !samePlace(from, target);
  const [part, taken] = is_customer_supplied
    ? (['customer', writeoffs.customer_qty] as const)
    : (['own', writeoffs.object_own_qty] as const);
  const [old, next] = [materialOf(items), materialOf(lines)];
  const others = isMoved ? new Map<string, string>() : exchanged(old, next);
  return [...old].flatMap(([material_id, qty]) => {
    const now = next.get(material_id) ?? 0;
    const instead = others.get(material_id);
    if (isMoved && now === 0) return [];
    const free = placeQty(db, material_id, from)[part] - reserveOf(db, from, material_id)[part];
    let lacking = roundQty(qty - (isMoved ? 0 : now) - free);
    return db
      .select()
      .from(writeoffs)
      .where(
        and(
          eq(writeoffs.object_id, from),
          eq(writeoffs.material_id, material_id),
          instead ? undefined : isNull(writeoffs.output_id),
          isNull(writeoffs.deleted_at),
          gt(taken, 0),
          sql`coalesce(${writeoffs.entered_at}, ${writeoffs.created_at}) >= ${entered_at ?? created_at}`,
        ),
      )
      .orderBy(desc(writeoffs.created_at))
      .all()
      .flatMap(({id, qty, output_id}) => {
        const isWhole = isMoved || instead !== undefined;
        // What was there before it has its own part in a larger one.
        if (lacking <= 0 || (isWhole && qty > lacking)) return [];
        const less = Math.min(qty, lacking);
        lacking = roundQty(lacking - less);
        const left = isWhole ? qty : roundQty(qty - less);
        return {id, material_id, qty, output_id, left, instead};
      });
  });
}

/** The purchase has been corrected. Part of the caller's transaction. */
export function takeAlong(
  tx: Database,
  along: readonly Along[],
  object_id: PlaceId | undefined,
  clock: ServiceDeps,
): void {
  const next = separateMoments(clock);
  const ofWork = along.filter(({output_id}) => output_id !== null);
  for (const [outputId, uses] of groupBy(ofWork, use => use.output_id!)) {
    const recorded = asSaved(getOutputForEdit(tx, outputId)!);
    const bought = new Map(uses.map(({material_id, instead}) => [material_id, instead]));
    const writeoffs = recorded.writeoffs.map(({material_id, qty}) => {
      return {material_id: bought.get(material_id) ?? material_id, qty};
    });
    updateOutput(tx, outputId, {...recorded, writeoffs}, next());
  }
  for (const {id, output_id, material_id, left: qty, instead = material_id} of along) {
    if (output_id !== null) continue;
    if (qty > 0) updateWriteoff(tx, id, {material_id: instead, qty, object_id}, next());
    else deleteWriteoff(tx, id, next());
  }
}
