import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {isWorthReminding} from '#/domain';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {customerAccounts} from '#/ledger/objects/object-finance';
import type {ObjectBalance} from './home-money';

/** Done work that waits for a bill, by the user's own objects: what was paid for on the spot doesn't. */
export function workToBill(
  db: Database,
  balances: ReadonlyMap<string, ObjectBalance>,
): Map<string, Money> {
  const ofOwners = brigadeObjectIds(db);
  const unbilled = [...balances].filter(
    ([id, balance]) => balance.unbilled > 0 && !ofOwners.has(id),
  );
  const accounts = customerAccounts(
    db,
    unbilled.map(([id]) => id),
  );
  return new Map(
    unbilled.flatMap(([id, balance]) => {
      const {due, received} = accounts.get(id)!;
      return isWorthReminding(due - received) ? [[id, balance.unbilled] as const] : [];
    }),
  );
}
