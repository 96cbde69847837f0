import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {objects} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {isSmallRest, isWorthReminding, MONEY_TOLERANCE, nameScore} from '#/domain';
import {billOfRest} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {listObjects} from '#/ledger/objects/objects';
import {isDrafted} from '#/ledger/output/draft-pool';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {CashInput} from './cash';
import {customerAccounts} from './home-money';
import {namedExpense} from './named-expense';
import {owedOn} from './refunds';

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

/** The only object on which just that much is owed. */
function owingJust(db: Database, amount: Money): string | null {
  const owing = [...customerAccounts(db)].flatMap(([id, {owner, due, received}]) =>
    owner === undefined && Math.abs(due - received - amount) <= MONEY_TOLERANCE ? id : [],
  );
  return owing.length === 1 ? owing[0]! : null;
}

/** The object that owes just as much as is to be paid on another one. */
export function owedOnOther(db: Database, {category, amount, object_id}: CashInput): string | null {
  if (category !== 'customer_payment' || !object_id) return null;
  const other = owingJust(db, amount);
  const isOwed = () => billOfRest(db, object_id, amount) || isDrafted(db, object_id, amount);
  const isOther = other && other !== object_id && !isOwed();
  return isOther ? placeName(objectNames(db), other) : null;
}

/**
 * On which object an expense may be its customer's payment: of about what he owes, or in his name. A new one stands as
 * fuel until another category is chosen.
 */
export function perhapsPaid(
  db: Database,
  {kind, category, amount, object_id, note}: CashInput,
): string | null {
  if (kind !== 'out' || category !== 'fuel' || namedExpense(note)) return null;
  if (!object_id) return owingJust(db, amount);
  const owed = isBrigadeObject(db, object_id) ? 0 : owedOn(db, object_id);
  const isHis =
    isSmallRest(Math.abs(owed - amount), amount) ||
    billOfRest(db, object_id, amount) !== null ||
    nameScore(note ?? '', findRow(db, objects, object_id)?.customer_name ?? '') > 0;
  return isWorthReminding(owed) && isHis ? object_id : null;
}
