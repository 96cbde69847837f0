import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {parseQty} from '#/domain';
import type {ListedNorm, Norm} from '#/ledger/prices/norms';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {findNow} from '#/ledger/successors';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {ReadForm} from '#/widgets/forms/form-state';

export type NormParams = {
  /** The norm to edit. */
  id?: string;
  /** The work that a new norm is for. */
  workId?: string;
};

interface NormEntry {
  workId: string | null;
  materialId: string | null;
  qty: string;
}

export interface OpenedNorm {
  stored: ListedNorm | null;
  start: NormEntry;
}

/** Reads what the form stands on, whenever the books have changed. */
export function readNormForm(db: Database, {id, ...params}: NormParams): ReadForm<OpenedNorm> {
  return (_, filled) => {
    const opened = id
      ? findNow(id, at => {
          const found = openNorm(db, {...params, id: at});
          return found.stored && found;
        })
      : null;
    return opened ?? (filled?.opened.stored ? null : openNorm(db, params));
  };
}

/** A norm that was deleted before is entered as a new one. */
export function openNorm(db: Database, {id, workId = ''}: NormParams): OpenedNorm {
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
    if (stored && !openNorm(tx, stored).stored) throw new DomainError('Норма уже удалена');
    if (stored && !isSamePair) deleteNorm(tx, stored.id, deps);
    upsertNorm(tx, norm, deps);
  });
}

/** Not rounded, as other quantities are: of «0,0004 кг/м²» nothing would be left. */
export function normText({qty_per_unit, material_unit, work_unit}: ListedNorm): string {
  return `${qtyToInput(qty_per_unit)}\u00a0${material_unit}/${work_unit}`;
}

/** What one unit of the work takes, such as «Расход, м на 1 точка». */
export function qtyLabel(materialUnit: string | undefined, workUnit: string | undefined): string {
  const unit = materialUnit ? `, ${materialUnit}` : '';
  return `Расход${unit} на ${workUnit ? `1 ${workUnit}` : 'единицу работы'}`;
}
