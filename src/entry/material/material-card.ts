import type {Database} from '#/db/database';
import {findLive} from '#/db/find-row';
import {materials} from '#/db/schema/ledger';
import {
  formatRub,
  isCountedAlike,
  isMeasure,
  likeFirst,
  normalizeName,
  qtyWithUnit,
  similarMaterials,
  unitsAgree,
} from '#/domain';
import type {FeedDay} from '#/ledger/feeds/events';
import {getMaterialFeed} from '#/ledger/feeds/stock-feed';
import type {Material} from '#/ledger/stock/materials';
import type {ReusableState} from '#/ledger/stock/reusable';
import {reusableState} from '#/ledger/stock/reusable';
import {materialHasMovements} from '#/ledger/trash/deletion';

export interface MaterialCardData {
  material: Material;
  /** Of a reusable material only. */
  wear: ReusableState | null;
  feed: FeedDay[];
  /** A material with any can be merged into another, one without can be deleted. */
  hasMovements: boolean;
}

/** Null when the material is gone. */
export function readMaterialCard(db: Database, id: string): MaterialCardData | null {
  const material = findMaterial(db, id);
  return (
    material && {
      material,
      wear: material.is_reusable ? reusableState(db, id) : null,
      feed: getMaterialFeed(db, id),
      hasMovements: materialHasMovements(db, id),
    }
  );
}

export const findMaterial = (db: Database, id: string): Material | null =>
  findLive(db, materials, id);

/** Its records keep their figures: a hundred pieces would be a hundred packs. */
export function unitDoubts(
  {material: {unit, avg_price}, hasMovements}: MaterialCardData,
  chosen: string,
): string[] {
  if (!hasMovements || unitsAgree(chosen, unit)) return [];
  const [was, is] = [unit, chosen].map(one => `${qtyWithUnit(1, one)} за ${formatRub(avg_price)}`);
  return [`Было ${was}, станет ${is}: количество и цена в записях не пересчитаются.`];
}

/** The cards that have this very name: in lists they can't be told apart. */
export function namesakesOf<T extends Pick<Material, 'id' | 'name'>>(
  {id, name}: {id?: string; name: string},
  materials: readonly T[],
): T[] {
  const key = normalizeName(name);
  return materials.filter(other => other.id !== id && normalizeName(other.name) === key);
}

export const stockedName = ({name, stock_qty, unit}: Material): string =>
  `«${name}», остаток ${qtyWithUnit(stock_qty, unit)}`;

type Mergeable = Pick<Material, 'id' | 'name' | 'unit' | 'is_reusable'>;

/** The materials whose books can take over those of this one; what was likely entered twice comes first. */
export function mergeTargets<T extends Mergeable>(
  material: Mergeable,
  materials: readonly T[],
): T[] {
  const targets = materials.filter(other => isCountedAlike(other, material));
  return likeFirst(material.name, targets);
}

/** The card that counts the same material in another unit, such as sacks: no books go over to it. */
export function countedOtherwise<T extends Mergeable>(
  {name, unit}: Mergeable,
  materials: readonly T[],
): T | undefined {
  return similarMaterials(
    name,
    materials.filter(other => !unitsAgree(other.unit, unit)),
  )[0];
}

/**
 * The last purchase of the one that isn't measured, wherever it stands: with it, all that was used goes over to the
 * card that is kept.
 */
export function recountedPurchase<T extends Mergeable>(
  db: Database,
  material: T,
  materials: readonly T[],
): {id: string; kept: T; other: T} | null {
  const otherwise = countedOtherwise(material, materials);
  if (!otherwise) return null;
  const [kept, other] = isMeasure(material.unit) ? [material, otherwise] : [otherwise, material];
  const events = getMaterialFeed(db, other.id).flatMap(day => day.events);
  const purchase = events.find(({kind}) => kind === 'purchase');
  return purchase ? {id: purchase.id, kept, other} : null;
}
