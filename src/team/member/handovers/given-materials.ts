/*
 * Ties the owner's materials to cards of this phone and moves their quantity on an object.
 * mirrorLines derives a local id for each line, keeps a live card under it and stores the pair of
 * ids, which brigadeMaterialRemote reads back when a return is checked. moveLines then changes the
 * customer's stock by those local ids, so the lines must have been mirrored before they are moved.
 */
import {and, eq, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {materials} from '#/db/schema/ledger';
import {brigadeMaterials} from '#/db/schema/team';
import {qtyWithUnit, roundQty} from '#/domain';
import type {HandoverLine} from '#/ledger/crews/member-handovers';
import {moveCustomerStock} from '#/ledger/stock/places';
import type {MemberHandover as HandoverView} from '#/server/formats/team/handovers';
import {uuid5} from '#/sync/name-ids';
import {namedMaterial} from '#/team/member/drafts/request-lines';

type Named = {name?: string | null; unit?: string | null; qty: number};

export function brigadeMaterialId(space: string, ownerMaterialId: string): string {
  // The same pair gives the same id, so a second handover of a material lands on its first card,
  // and two spaces never share one.
  return uuid5(space, ownerMaterialId);
}

/** Whose a material is that came by a handover, and its id in his books. */
export function brigadeMaterialRemote(db: Database, materialId: string) {
  const {material_id, remote_id, space} = brigadeMaterials;
  const row = db.select({remote_id, space}).from(brigadeMaterials);
  return row.where(eq(material_id, materialId)).get() ?? null;
}

export function linesText(lines: readonly Named[]): string {
  return lines
    .map(({name, qty, unit}) => `${name || 'материал'} ${qtyWithUnit(qty, unit)}`)
    .join(', ');
}

/** The owner's reason, as it follows a text. */
export const inBrackets = (reason: string | null | undefined) => (reason ? ` (${reason})` : '');

/** The lines under this phone's ids, each with a live card named as the owner names it. */
export function mirrorLines(db: Database, view: HandoverView, now: string): HandoverLine[] {
  const {space_id: space} = view;
  return view.lines.map(({material_id: remote_id, name, unit, qty}) => {
    const material_id = brigadeMaterialId(space, remote_id);
    // The stored line keeps the owner's words, with '' for a missing one, while the card gets what
    // namedMaterial makes of them.
    const sent = {name: name ?? '', unit: unit ?? ''};
    const named = namedMaterial(sent);
    keepCard(db, material_id, named, now);
    db.insert(brigadeMaterials)
      .values({material_id, space, remote_id, ...named})
      .onConflictDoUpdate({target: brigadeMaterials.material_id, set: named})
      .run();
    return {material_id, remote_id, ...sent, qty: roundQty(qty)};
  });
}

function keepCard(db: Database, id: string, named: {name: string; unit: string}, now: string) {
  const card = findRow(db, materials, id);
  if (card && !card.deleted_at && card.name === named.name && card.unit === named.unit) return;
  // An existing card keeps its created_at and is_consumable, since the conflict branch sets just
  // these columns.
  const current = {...named, deleted_at: null, updated_at: now};
  db.insert(materials)
    .values({id, is_consumable: false, created_at: now, ...current})
    .onConflictDoUpdate({target: materials.id, set: current})
    .run();
}

/** Puts the lines on the object or takes them off. A card that was deleted while empty comes back. */
export function moveLines(
  db: Database,
  objectId: string,
  lines: readonly HandoverLine[],
  direction: 'in' | 'out',
  deps: ServiceDeps,
): void {
  for (const {material_id, qty} of lines) {
    // A live card doesn't match, so its updated_at stays as it was.
    db.update(materials)
      .set({deleted_at: null, updated_at: deps.now()})
      .where(and(eq(materials.id, material_id), isNotNull(materials.deleted_at)))
      .run();
    // Quantities in lines are positive, and the direction gives the sign: 15 going out of 40 is
    // passed as -15 and leaves 25.
    moveCustomerStock(db, material_id, objectId, direction === 'in' ? qty : -qty, deps);
  }
}
