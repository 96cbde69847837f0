import {and, desc, eq, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {consumptionNorms, objectWorks, outputItems, outputs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {qtyOn, usedForNorm} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {placesBefore} from '#/ledger/past/history';
import {lyingFor} from '#/ledger/stock/lying-stock';
import type {Material} from '#/ledger/stock/materials';
import {availableForObject, placeQty} from '#/ledger/stock/places';
import {takenInstead} from './corrected-material';
import type {DraftWriteoff} from './norm-material';
import {draftWriteoffs} from './norm-material';
import {getOutputForEdit, takenMaterial} from './output-edits';
import {qtyByMaterial} from './outputs';

type Cards = ReadonlyMap<string, Material>;

const LAST_RECORDS = 3;

/**
 * By what the norms propose, what new work on the object takes in its place: the same as last time, else what was
 * brought there and may be the very material, before the warehouse gives its namesake. `edited` is entered anew.
 */
export function usualInstead(
  db: Database,
  objectId: string,
  proposals: readonly DraftWriteoff[],
  cards: Cards,
  edited?: string,
): Record<string, string> {
  // All norms of a work ask for the same few records.
  const read = new Map<string, Recorded>();
  const recordsOf = (id: string): Recorded[] => {
    if (id === edited) return [];
    const record = read.get(id) ?? readRecord(db, id);
    read.set(id, record);
    return [record];
  };
  return inPlaceOf(
    proposals,
    cards,
    asked => likelyFor(db, objectId, asked, cards, recordsOf),
    id => availableForObject(db, id, objectId),
  );
}

interface Likely {
  id: string;
  /** As last time: it stands, though its receipt may come later than the work, and the form names what is lacking. */
  isUsual?: boolean;
}

/** By what the norms propose, the first of the likely ones of which there is enough; none stands for two. */
export function inPlaceOf(
  proposals: readonly DraftWriteoff[],
  cards: Cards,
  likely: (asked: DraftWriteoff) => readonly Likely[],
  thereIs: (id: string) => Quantity,
): Record<string, string> {
  const instead: Record<string, string> = {};
  const known = new Set(proposals.map(line => line.material_id));
  for (const asked of proposals) {
    if (cards.get(asked.material_id)?.is_reusable) continue;
    const found = likely(asked).find(({id, isUsual}) => {
      const card = cards.get(id);
      const qty = card && !known.has(id) ? qtyOn(card, asked) : null;
      if (qty === null) return false;
      // A norm only guesses, and the last of it goes with the rest of the work, unless there is enough of its own.
      const isOwnThere = thereIs(asked.material_id) >= asked.qty;
      return isUsual === true || thereIs(id) >= (isOwnThere ? qty : qty / 2);
    })?.id;
    if (!found) continue;
    known.add(found);
    instead[asked.material_id] = found;
  }
  return instead;
}

type Recorded = ReturnType<typeof readRecord>;

function readRecord(db: Database, outputId: string) {
  const saved = getOutputForEdit(db, outputId)!;
  const used = qtyByMaterial(takenMaterial(saved));
  return {at: saved.output.created_at, used, byNorm: draftWriteoffs(db, saved.items)};
}

function likelyFor(
  db: Database,
  objectId: string,
  {material_id: id, ...asked}: DraftWriteoff,
  cards: Cards,
  recordsOf: (id: string) => Recorded[],
): Likely[] {
  const {own, customer} = placeQty(db, id, objectId);
  const isThere = own > 0 || customer > 0 || isBrigadeObject(db, objectId);
  // A scrap wasn't laid, and what has a norm of its own lies there for that work.
  const isMeant = (card: {id: string; qty: Quantity}) =>
    card.qty * 2 >= asked.qty &&
    !hasLive(db, consumptionNorms, eq(consumptionNorms.material_id, card.id));
  const alike = usedForNorm(asked.unit);
  const lying = (since = '') => {
    const there = isThere ? [] : lyingFor(db, objectId, {id, ...asked}, {alike, since});
    return there.filter(isMeant);
  };
  // What was typed in another quantity doesn't tell in place of what it was taken: an earlier record may.
  for (const {at, used, byNorm} of lastWorkWith(db, objectId, id).flatMap(recordsOf)) {
    // Whoever has taken the proposed one while the other lay there means it.
    if (used.has(id)) return lying(at);
    const before = takenInstead(used, byNorm, cards).get(id);
    if (before) {
      const hasOwnHere = own + customer >= asked.qty;
      const needed = byNorm.find(line => line.material_id === id)!.qty;
      // It was lacking last time, and was brought since.
      if (hasOwnHere && layBefore(db, id, objectId, at) < Math.min(needed, own + customer)) {
        return [];
      }
      return [{id: before}, ...lying(at), {id: before, isUsual: !hasOwnHere}];
    }
  }
  return lying();
}

function layBefore(db: Database, id: string, objectId: string, at: string): Quantity {
  const {own, customer} = placesBefore(db, id, at).get(objectId) ?? {own: 0, customer: 0};
  return own + customer;
}

/** The last records on the object of work that takes the material by its norm, the latest first. */
function lastWorkWith(db: Database, objectId: string, materialId: string): string[] {
  const {work_type_id, material_id, deleted_at} = consumptionNorms;
  const normed = db
    .select({work_type_id})
    .from(consumptionNorms)
    .where(and(eq(material_id, materialId), isNull(deleted_at)));
  return db
    .selectDistinct({id: outputs.id, day: outputs.work_date, at: outputs.created_at})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        isNull(outputs.deleted_at),
        inArray(objectWorks.work_type_id, normed),
      ),
    )
    .orderBy(desc(outputs.work_date), desc(outputs.created_at))
    .limit(LAST_RECORDS)
    .all()
    .map(({id}) => id);
}
