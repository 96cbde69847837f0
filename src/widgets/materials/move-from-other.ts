import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {onOtherObjects} from '#/ledger/stock/elsewhere';
import {qtyToInput} from '#/ui/numbers/typed-numbers';

/** How the form of a move begins that fetches the material; null where no other object has any. */
export function moveFromOther(db: Database, to: string, materialId: string, lacking: Quantity) {
  const [there] = onOtherObjects(db, to, materialId);
  if (!there || there.free <= 0) return null;
  const qty = lacking > 0 ? qtyToInput(Math.min(lacking, there.free)) : '';
  return {to, materialId, from: there.object, qty};
}
