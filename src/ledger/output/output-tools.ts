import {and, eq, isNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {
  consumptionNorms,
  materials,
  materialUses,
  objectWorks,
  outputItems,
  outputs,
} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {changePast} from '#/ledger/past/corrections';
import type {Output, OutputInput} from './outputs';

/** The use of a reusable material that an output booked on its object. */
export interface ToolUse {
  id: string;
  material_id: string;
  use_date: string;
  /** Whether an edit can name the material: it is on the list and still reusable. */
  listed: boolean;
}

export function toolUses(db: Database, outputId: string, objectId: string): ToolUse[] {
  return db
    .select({
      id: materialUses.id,
      material_id: materialUses.material_id,
      use_date: materialUses.use_date,
      reusable: materials.is_reusable,
      gone: materials.deleted_at,
    })
    .from(materialUses)
    .innerJoin(materials, eq(materials.id, materialUses.material_id))
    .where(
      and(
        // Uses are found by their object: the output has no index.
        eq(materialUses.object_id, objectId),
        eq(materialUses.output_id, outputId),
        isNull(materialUses.deleted_at),
      ),
    )
    .orderBy(storageOrder(materialUses))
    .all()
    .map(({reusable, gone, ...use}) => ({...use, listed: reusable && !gone}));
}

/**
 * An edit on the same object hands its uses on to the new version, at their cost, so that they end
 * with it. What the new version no longer takes goes, unless a norm says that other work there needs it.
 */
export function handOnUses(
  tx: Database,
  uses: readonly ToolUse[],
  old: Pick<Output, 'work_date'>,
  edited: Pick<OutputInput, 'object_id' | 'work_date' | 'writeoffs'> & {id: string},
  deps: ServiceDeps,
): void {
  const taken = new Set(edited.writeoffs.flatMap(line => (line.qty > 0 ? line.material_id : [])));
  const updated_at = deps.now();
  const change = (id: string, values: Partial<typeof materialUses.$inferInsert>) =>
    tx
      .update(materialUses)
      .set({...values, updated_at})
      .where(eq(materialUses.id, id))
      .run();
  const isTaken = ({listed, material_id}: ToolUse) => !listed || taken.has(material_id);
  for (const use of uses.filter(isTaken)) {
    const use_date = use.use_date === old.work_date ? edited.work_date : use.use_date;
    change(use.id, {output_id: edited.id, use_date});
  }
  const left = uses.filter(use => !isTaken(use) && !isNeededByOthers(tx, use.material_id, edited));
  const materials = left.map(use => use.material_id);
  changePast(tx, materials, deps, () => {
    for (const {id} of left) change(id, {deleted_at: updated_at});
    return {gone: left.map(({id}) => id)};
  });
}

function isNeededByOthers(
  tx: Database,
  materialId: string,
  {id, object_id}: Pick<Output, 'id' | 'object_id'>,
): boolean {
  const others = tx
    .select({id: outputs.id})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(consumptionNorms, eq(consumptionNorms.work_type_id, objectWorks.work_type_id))
    .where(
      and(
        eq(outputs.object_id, object_id),
        ne(outputs.id, id),
        isNull(outputs.deleted_at),
        isNull(outputItems.deleted_at),
        eq(consumptionNorms.material_id, materialId),
        isNull(consumptionNorms.deleted_at),
      ),
    )
    .limit(1)
    .all();
  return others.length > 0;
}
