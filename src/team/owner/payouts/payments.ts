import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import type {Money} from '#/domain';
import {groupBy, sumKopecks} from '#/domain';
import type {PayoutRow, PayoutValues} from './payout-rows';
import {batchKey, isStanding, valuesOf} from './payout-rows';
import {ALREADY_CANCELLED, cancelPayout, editPayout, listPayouts} from './payouts';

// The owner pays once, and the books spread it over reports and objects: he corrects and cancels the whole.

/** What a crew was given at one time. */
export interface Payment extends Pick<PayoutRow, 'member_id' | 'brigade' | 'pay_date'> {
  id: string;
  amount: Money;
  /** Without those that were cancelled, unless all were. */
  parts: readonly PayoutRow[];
}

/** The newest first; with `object`, those of which it has a part. */
export function listPayments(db: Database, object?: string): Payment[] {
  return [...groupBy(listPayouts(db), batchKey)]
    .filter(([, rows]) => !object || rows.some(({object_id}) => object_id === object))
    .map(([id, rows]) => paymentOf(id, rows));
}

function paymentOf(id: string, rows: readonly [PayoutRow, ...PayoutRow[]]): Payment {
  const left = rows.filter(({status}) => status !== 'cancelled');
  const parts = asPaid(left.length > 0 ? left : rows);
  const standing = parts.filter(isStanding);
  const counted = standing.length > 0 ? standing : parts;
  const {member_id, brigade, pay_date} = parts[0] ?? rows[0];
  return {
    ...{id, member_id, brigade, pay_date},
    ...{amount: sumKopecks(counted.map(({amount}) => amount)), parts},
  };
}

/** As they were made, advances last: another device has heard of them in another order. */
function asPaid(parts: readonly PayoutRow[]): PayoutRow[] {
  const placeOf = ({report_id, id}: PayoutRow) => `${report_id ? 0 : 1} ${id}`;
  return [...parts].sort((a, b) => (placeOf(a) < placeOf(b) ? -1 : 1));
}

/** The parts that stand; none once it is cancelled. */
export function standingParts(db: Database, id: string): PayoutRow[] {
  return asPaid(listPayouts(db, {batch: id}).filter(isStanding));
}

/** The first parts keep what they have, and the last one takes the difference. */
export function spreadAnew<Part extends {amount: Money}>(
  parts: readonly Part[],
  total: Money,
): Part[] {
  let rest = total;
  return parts.map((part, i) => {
    const amount = i === parts.length - 1 ? rest : Math.min(rest, part.amount);
    rest -= amount;
    return {...part, amount};
  });
}

/** Only a payment of one part can go to another object or report. */
export function editPayment(
  db: Database,
  id: string,
  edit: PayoutValues,
  clock: ServiceDeps,
): void {
  const parts = standingParts(db, id);
  if (parts.length === 0) throw new DomainError(ALREADY_CANCELLED);
  const {pay_date, note} = edit;
  immediately(db, tx => {
    for (const [i, part] of spreadAnew(parts, edit.amount).entries()) {
      const values = parts.length > 1 ? {...valuesOf(part), pay_date, note} : edit;
      if (i > 0 && part.amount === 0) cancelPayout(tx, part.id, clock);
      else editPayout(tx, part.id, values, clock);
    }
  });
}

/** Of payments that are alike the first one goes: two devices that each cancel one then cancel the same. */
export function cancelPayment(db: Database, id: string, clock: ServiceDeps): void {
  const saying = (parts: readonly PayoutRow[]) =>
    JSON.stringify(parts.map(part => [part.member_id, part.error, valuesOf(part)]));
  immediately(db, tx => {
    const meant = saying(standingParts(tx, id));
    const standing = groupBy(listPayouts(tx).filter(isStanding), batchKey).values();
    const parts = [...standing].map(asPaid).find(parts => saying(parts) === meant) ?? [];
    for (const part of parts) cancelPayout(tx, part.id, clock);
  });
}
