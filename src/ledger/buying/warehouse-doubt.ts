import type {Database} from '#/db/database';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {listObjects} from '#/ledger/objects/objects';
import {usedOfFormer} from '#/ledger/stock/former-warehouse';
import {wantedElsewhere} from './buy-list';

/** Why a purchase of that day, which is to go to the warehouse, may belong elsewhere. */
export function warehouseDoubt(
  db: Database,
  bought: readonly {id: string | null; name: string}[],
  place: string | null,
  day: string | null,
): string | null {
  if (place) return null;
  return usedOfFormer(db, bought, place, day) ?? wantedElsewhere(db, bought, place) ?? forOwner(db);
}

/** A crew member without objects of his own buys for an owner, who hears only of what comes to his objects. */
function forOwner(db: Database): string | null {
  const objects = listObjects(db);
  const owners = brigadeObjectIds(db);
  if (objects.length === 0 || !objects.every(({id}) => owners.has(id))) return null;
  return 'Купили для объекта заказчика? Выберите его: о покупке на склад заказчик не узнает, а со склада туда не списать.';
}
