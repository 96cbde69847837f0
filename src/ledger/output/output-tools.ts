import {and, eq, isNull, ne} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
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
import type {MaterialUse} from '#/ledger/stock/reusable';
import {retireUse, useAgain} from '#/ledger/stock/reusable';
import type {Output, OutputInput} from './outputs';

/** The use of a reusable material that an output booked on its object. */
interface ToolUse extends MaterialUse {
  /** Whether an edit can name the material: it is on the list and still reusable. */
  listed: boolean;
}

export function toolUses(db: Database, outputId: string, objectId: string): ToolUse[] {
  return db
    .select({use: materialUses, reusable: materials.is_reusable, gone: materials.deleted_at})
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
    .map(({reusable, gone, use}) => ({...use, listed: reusable && !gone}));
}

/**
 * An edit hands its uses on to the new version, at their cost, so that they end with it. What the new version
 * no longer takes is left to other work. On another object it has booked its own, but for what no form names.
 */
export function handOnUses(
  tx: Database,
  uses: readonly ToolUse[],
  old: Output,
  edited: Pick<OutputInput, 'object_id' | 'work_date' | 'writeoffs'> & {id: string},
  deps: ServiceDeps,
): void {
  if (edited.object_id !== old.object_id) {
    const {id: output_id, object_id, work_date: use_date} = edited;
    for (const {listed, ...use} of uses) {
      if (!listed) useAgain(tx, use, {output_id, object_id, use_date}, deps);
    }
    return;
  }
  const taken = new Set(edited.writeoffs.flatMap(line => (line.qty > 0 ? line.material_id : [])));
  const isTaken = ({listed, material_id}: ToolUse) => !listed || taken.has(material_id);
  for (const use of uses.filter(isTaken)) handOn(tx, use, old, edited, deps);
  const left = uses.filter(use => !isTaken(use));
  leaveUses(tx, left, old, edited.id, deps);
}

/** When an output goes from its object. Part of the caller's transaction. */
export function revertOutputUses(tx: Database, outputId: string, deps: ServiceDeps): void {
  const output = findRow(tx, outputs, outputId);
  if (output) leaveUses(tx, toolUses(tx, outputId, output.object_id), output, outputId, deps);
}

/** Uses end with their work, unless a norm says that other work on the object needs the tool: then they are its. */
function leaveUses(
  tx: Database,
  uses: readonly ToolUse[],
  old: Output,
  exceptId: string,
  deps: ServiceDeps,
): void {
  const ended = uses.filter(use => {
    const heir = otherWorkNeeding(tx, use.material_id, old.object_id, exceptId);
    if (heir) handOn(tx, use, old, heir, deps);
    return !heir;
  });
  const materials = ended.map(use => use.material_id);
  changePast(tx, materials, deps, () => {
    for (const {id} of ended) retireUse(tx, id, deps);
    return {gone: ended.map(({id}) => id)};
  });
}

type Work = Pick<Output, 'id' | 'work_date'>;

function handOn(tx: Database, use: ToolUse, old: Work, heir: Work, deps: ServiceDeps): void {
  const use_date = use.use_date === old.work_date ? heir.work_date : use.use_date;
  changeRow(tx, materialUses, use.id, {output_id: heir.id, use_date, updated_at: deps.now()});
}

function otherWorkNeeding(
  tx: Database,
  materialId: string,
  objectId: string,
  exceptId: string,
): Work | undefined {
  return tx
    .select({id: outputs.id, work_date: outputs.work_date})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(consumptionNorms, eq(consumptionNorms.work_type_id, objectWorks.work_type_id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        ne(outputs.id, exceptId),
        isNull(outputs.deleted_at),
        isNull(outputItems.deleted_at),
        eq(consumptionNorms.material_id, materialId),
        isNull(consumptionNorms.deleted_at),
      ),
    )
    .orderBy(outputs.work_date, outputs.created_at, outputs.id)
    .limit(1)
    .all()[0];
}
