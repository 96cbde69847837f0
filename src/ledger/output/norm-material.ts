/*
 * Works out which materials, and how much of them, the consumption norms imply for given volumes
 * of work. Price lines are first resolved to work types, the norms of those types are read
 * together with their materials, and the domain's proposal turns them into quantities. The result
 * is keyed by material and keeps the order of names, which the draft write-offs rely on. Nothing
 * is written to the database.
 */
import {and, eq, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {consumptionNorms, materials, objectWorks} from '#/db/schema/ledger';
import {getConsumablesMode} from '#/db/settings';
import {storageOrder} from '#/db/storage-order';
import type {Quantity} from '#/domain';
import {groupBy, inRussian, proposeWriteoffs, summedQty} from '#/domain';
import type {Material} from '#/ledger/stock/materials';
import type {OutputLine} from './outputs';

/** Some of a work, by its line in the object's price list. */
export type WorkVolume = Pick<OutputLine, 'object_work_id' | 'qty'>;

export const qtyByWork = (volumes: readonly WorkVolume[]): Map<string, Quantity> =>
  summedQty(volumes.map(line => [line.object_work_id, line.qty]));

export interface DraftWriteoff {
  material_id: string;
  name: string;
  unit: string;
  qty: Quantity;
}

interface NormMaterial {
  material: Material;
  qty: Quantity;
  /** The first of its norms for this work. */
  normId: string;
  /** When the first of its norms for this work was made, and when one was last changed. */
  madeAt: string;
  changedAt: string;
}

/** By material. */
export type NormMaterials = ReadonlyMap<string, NormMaterial>;

/** The material that the consumption norms imply for the work, in the order of its names. */
export function normMaterials(db: Database, volumes: readonly WorkVolume[]): NormMaterials {
  // Lines without a positive quantity imply no material, and with none left the database is not
  // asked at all.
  const worked = volumes.filter(line => line.qty > 0);
  if (worked.length === 0) return new Map();
  const workTypeOf = workTypes(db, worked);
  // A line whose id finds no work type is dropped silently rather than failing the whole proposal.
  const works = worked.flatMap(({object_work_id, qty}) => {
    const work_type_id = workTypeOf.get(object_work_id);
    return work_type_id ? [{work_type_id, qty}] : [];
  });
  // A norm counts only while neither it nor its material is deleted. The storage order decides
  // which norm comes first for a material.
  const rows = db
    .select({norm: consumptionNorms, material: materials})
    .from(consumptionNorms)
    .innerJoin(materials, eq(materials.id, consumptionNorms.material_id))
    .where(
      and(
        inArray(consumptionNorms.work_type_id, [...workTypeOf.values()]),
        isNull(consumptionNorms.deleted_at),
        isNull(materials.deleted_at),
      ),
    )
    .orderBy(storageOrder(consumptionNorms))
    .all();
  // The join repeats a material for each of its norms. Grouping hands every material over once and
  // keeps its norms together for the dates below.
  const rowsOf = groupBy(rows, ({material}) => material.id);
  const proposed = proposeWriteoffs(
    works,
    rows.map(({norm}) => norm),
    Array.from(rowsOf.values(), ([row]) => row.material),
    getConsumablesMode(db),
  ).map(({material_id, qty}) => {
    const own = rowsOf.get(material_id)!;
    // Sorted as text, which is chronological as long as the timestamps share one format. The
    // earliest is taken here and the latest change below.
    const [madeAt] = own.map(({norm}) => norm.created_at).sort();
    const changedAt = own
      .map(({norm}) => norm.updated_at)
      .sort()
      .at(-1);
    // The first row in storage order gives the id, independently of the sorting by date above.
    const [{norm, material}] = own;
    return {material, qty, normId: norm.id, madeAt: madeAt!, changedAt: changedAt!};
  });
  proposed.sort((a, b) => inRussian(a.material.name, b.material.name));
  // A Map iterates in insertion order, so sorting has to come before this.
  return new Map(proposed.map(line => [line.material.id, line]));
}

export function draftWriteoffs(db: Database, volumes: readonly WorkVolume[]): DraftWriteoff[] {
  return Array.from(normMaterials(db, volumes).values(), ({material, qty}) => {
    const {id: material_id, name, unit} = material;
    return {material_id, name, unit, qty};
  });
}

/** By their lines in price lists. */
export function workTypes(db: Database, volumes: readonly WorkVolume[]): Map<string, string> {
  const ids = volumes.map(line => line.object_work_id);
  // Deleted price lines are not filtered out, so work recorded on one still finds its type.
  const works = db
    .select({id: objectWorks.id, workType: objectWorks.work_type_id})
    .from(objectWorks)
    .where(inArray(objectWorks.id, ids))
    .all();
  return new Map(works.map(({id, workType}) => [id, workType]));
}
