import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {parseQty} from '#/domain';
import type {ListedNorm, Norm} from '#/ledger/prices/norms';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {qtyToInput} from '#/ui/numbers/typed-numbers';

export type NormParams = {
  /** The norm to edit. */
  id?: string;
  /** The work that a new norm is for. */
  workId?: string;
};

export interface NormEntry {
  workId: string | null;
  materialId: string | null;
  qty: string;
}

/** A norm that has been deleted meanwhile is entered as a new one. */
export function openNorm(
  db: Database,
  {id, workId = ''}: NormParams,
): {stored: ListedNorm | null; start: NormEntry} {
  const stored = (id && listNorms(db).find(norm => norm.id === id)) || null;
  return {
    stored,
    start: {
      workId: stored?.work_type_id ?? (workId || null),
      materialId: stored?.material_id ?? null,
      qty: stored ? qtyToInput(stored.qty_per_unit) : '',
    },
  };
}

/** Null until everything is there. */
export function readNorm({workId, materialId, qty}: NormEntry): Norm | null {
  const amount = parseQty(qty);
  if (!workId || !materialId || amount === null || amount <= 0) return null;
  return {work_type_id: workId, material_id: materialId, qty_per_unit: amount};
}

/** For another work or material the norm moves there, onto the one that is there already. */
export function saveNorm(
  db: Database,
  stored: ListedNorm | null,
  norm: Norm,
  deps: ServiceDeps,
): void {
  const isSamePair =
    stored?.work_type_id === norm.work_type_id && stored.material_id === norm.material_id;
  db.transaction(tx => {
    if (stored && !isSamePair) deleteNorm(tx, stored.id, deps);
    upsertNorm(tx, norm, deps);
  });
}

/** What one unit of the work takes, such as «Расход, м на 1 точка». */
export function qtyLabel(materialUnit: string | undefined, workUnit: string | undefined): string {
  const unit = materialUnit ? `, ${materialUnit}` : '';
  return `Расход${unit} на ${workUnit ? `1 ${workUnit}` : 'единицу работы'}`;
}
