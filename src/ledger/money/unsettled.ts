import type {Database} from '#/db/database';
import {isWorthReminding} from '#/domain';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {customerAccounts} from '#/ledger/objects/object-finance';
import {listObjects} from '#/ledger/objects/objects';

/**
 * The user's own objects that are out of work while their customers have not paid all of it, or too much: the
 * last money often comes later.
 */
export function unsettledObjects(db: Database): string[] {
  const ofOwners = brigadeObjectIds(db);
  const closed = listObjects(db, ['done', 'archived']).flatMap(({id}) =>
    ofOwners.has(id) ? [] : id,
  );
  return [...customerAccounts(db, closed)].flatMap(([id, {due, received}]) =>
    isWorthReminding(Math.abs(due - received)) ? id : [],
  );
}
