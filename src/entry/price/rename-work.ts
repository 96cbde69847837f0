/*
 * Renames a work type, or merges it with the one that already has the name. A plain rename is
 * written at once, while a merge waits for the user's confirmation, and both writes go through the
 * caller's `attempt`.
 */
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {formatRub} from '#/domain';
import {joinedByName, renameWorkType} from '#/ledger/prices/work-types';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';

/** Whoever gives a work the name of another one may have the same work twice. */
export function renameWork(
  db: Database,
  workTypeId: string,
  name: string,
  attempt: (write: () => void) => unknown,
  deps: ServiceDeps,
): void {
  // `keep` and `drop` are decided by `joinedByName`, so the work being renamed isn't assumed to be
  // the one that goes.
  const joined = joinedByName(db, workTypeId, name);
  if (!joined) return void attempt(() => renameWorkType(db, workTypeId, name, deps));
  const {keep, drop} = joined;
  const [stays, goes] = [keep, drop].map(work => formatRub(work.default_price));
  const price = stays === goes ? '' : ` Цена ${goes} пропадёт, останется ${stays}.`;
  askBeforeLoss(
    'Объединить?',
    `«${keep.name}» уже есть в прайсе. «${drop.name}» сольётся с ней: выработки и нормы.${price} Отменить нельзя.`,
    'Объединить',
    () => attempt(() => mergeWorkTypes(db, keep.id, drop.id, deps)),
  );
}
