import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {isCountedAlike, likeFirst, similarMaterials, unitsAgree} from '#/domain';
import type {FeedDay} from '#/ledger/feeds/events';
import {getMaterialFeed} from '#/ledger/feeds/stock-feed';
import type {Material} from '#/ledger/stock/materials';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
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

export function findMaterial(db: Database, id: string): Material | null {
  try {
    return getMaterialOrThrow(db, id);
  } catch (error) {
    if (error instanceof DomainError) return null;
    throw error;
  }
}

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
