import type {Database} from '#/db/database';
import {isWorthReminding, MONEY_TOLERANCE} from '#/domain';
import {billOfRest} from '#/ledger/bills/billing';
import {listObjects} from '#/ledger/objects/objects';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {CashInput} from './cash';
import {customerAccounts} from './home-money';

/**
 * The user's own objects that are out of work while their customers have not paid all of it, or too much: the
 * last money often comes later.
 */
export function unsettledObjects(db: Database): string[] {
  const accounts = customerAccounts(db);
  return listObjects(db, ['done', 'archived']).flatMap(({id}) => {
    const {owner, due, received} = accounts.get(id)!;
    return owner === undefined && isWorthReminding(Math.abs(due - received)) ? id : [];
  });
}

/** The only object on which just that much is owed, where a payment is to stand on another one. */
export function owedOnOther(db: Database, {category, amount, object_id}: CashInput): string | null {
  if (category !== 'customer_payment' || !object_id) return null;
  const owing = [...customerAccounts(db)].flatMap(([id, {owner, due, received}]) =>
    owner === undefined && Math.abs(due - received - amount) <= MONEY_TOLERANCE ? id : [],
  );
  const [other] = owing;
  const isOther = other && owing.length === 1 && other !== object_id;
  return isOther && !billOfRest(db, object_id, amount) ? placeName(objectNames(db), other) : null;
}
