import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {isSmallRest, isWorthReminding, kopecks, MONEY_TOLERANCE} from '#/domain';
import {billOfRest} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {listObjects} from '#/ledger/objects/objects';
import {isDrafted} from '#/ledger/output/draft-pool';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {CashInput} from './cash';
import {customerAccounts} from './home-money';
import {namedExpense} from './named-expense';
import {isOfOneCustomer, opLike, ROUND_SUM} from './paid-before';
import {isToldAsAdvance, namesCustomer, owedOn} from './refunds';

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

interface Owing {
  id: string;
  owed: Money;
}

/** What is left to pay on the user's own objects. */
const owingObjects = (db: Database): Owing[] =>
  [...customerAccounts(db)].flatMap(([id, {owner, due, received}]) =>
    owner === undefined && due > received ? {id, owed: kopecks(due - received)} : [],
  );

/** On which other object its customer owes: his payment may stand on the wrong one. */
export function owedByCustomer(db: Database, objectId: string): {name: string; owed: Money} | null {
  const isHis = ({id}: Owing) =>
    id !== objectId && isOfOneCustomer(db, {object_id: objectId}, {object_id: id});
  const other = owingObjects(db).find(isHis);
  return other ? {name: placeName(objectNames(db), other.id), owed: other.owed} : null;
}

function onlyOne(owing: readonly Owing[], isIt: (one: Owing) => boolean): Owing | null {
  const [found, ...more] = owing.filter(isIt);
  return more.length === 0 ? (found ?? null) : null;
}

const isJust = (amount: Money) => (one: Owing) => Math.abs(one.owed - amount) <= MONEY_TOLERANCE;

/** The comment names who owes as much, or more. */
const isNamed =
  (db: Database, {amount, note}: CashInput) =>
  ({id, owed}: Owing) =>
    !isWorthReminding(amount - owed) && namesCustomer(db, id, note);

/** Of whole thousands nobody rounds anything off. */
const ROUND_DEBT = 1_000_00;

/**
 * The object on which what is to be paid on another one is owed: just as much, or more where the comment names its
 * customer, or all but what he rounds off.
 */
export function owedOnOther(db: Database, payment: CashInput): {name: string; owed: Money} | null {
  const {category, amount, object_id, note} = payment;
  if (category !== 'customer_payment' || !object_id || namesCustomer(db, object_id, note)) {
    return null;
  }
  // Who owes as much here pays it here, and an advance is measured by no debt.
  const isAhead = () =>
    !isToldAsAdvance(payment) && isWorthReminding(amount - owedOn(db, object_id));
  const isRoundedOff = ({owed}: Owing) =>
    amount % ROUND_SUM === 0 &&
    owed % ROUND_DEBT !== 0 &&
    owed > amount &&
    isSmallRest(kopecks(owed - amount), owed);
  const owing = owingObjects(db);
  const other =
    onlyOne(owing, isJust(amount)) ??
    onlyOne(owing, isNamed(db, payment)) ??
    (isAhead() ? onlyOne(owing, isRoundedOff) : null);
  const isOwed = () => billOfRest(db, object_id, amount) || isDrafted(db, object_id, amount);
  if (!other || other.id === object_id || isOwed()) return null;
  // Entered twice, it is nobody else's.
  if (opLike(db, payment)) return null;
  return {name: placeName(objectNames(db), other.id), owed: other.owed};
}

/**
 * On which object an expense may be its customer's payment: of about what he owes, or in his name. A new one stands as
 * fuel until another category is chosen, and none of them fits a payment but «Прочее».
 */
export function perhapsPaid(db: Database, expense: CashInput): string | null {
  const {kind, category, amount, object_id, note} = expense;
  const isOther = category === 'other';
  if (kind !== 'out' || !(isOther || category === 'fuel') || namedExpense(note)) return null;
  // Else the comment says what it was, unless it is his name.
  const isOpen = !isOther || !note;
  if (!object_id) {
    const owing = owingObjects(db);
    const just = isOpen ? onlyOne(owing, isJust(amount)) : null;
    return (just ?? onlyOne(owing, isNamed(db, expense)))?.id ?? null;
  }
  if (isBrigadeObject(db, object_id)) return null;
  // He may pay before anything is billed.
  if (namesCustomer(db, object_id, note)) return object_id;
  const owed = owedOn(db, object_id);
  const isHis =
    isSmallRest(Math.abs(owed - amount), amount) || billOfRest(db, object_id, amount) !== null;
  return isOpen && isWorthReminding(owed) && isHis ? object_id : null;
}
