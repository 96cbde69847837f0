import type {Database} from '#/db/database';
import {isWorthReminding} from '#/domain';
import {listObjects} from '#/ledger/objects/objects';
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
