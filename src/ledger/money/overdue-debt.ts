import {insightsConfig} from '#/content/insights-config';
import type {Database} from '#/db/database';
import type {Balance, Money} from '#/domain';
import {daysSince, formatRub, isWorthReminding, sumKopecks} from '#/domain';
import {openBills} from '#/ledger/bills/billing';
import {lastPayments} from './cash';
import {objectBalances} from './home-money';

/** What customers owe, by object. */
type Debts = ReadonlyMap<string, Pick<Balance, 'debt' | 'owner'>>;

export interface OverdueDebt {
  objectId: string;
  debt: Money;
  /** Without what later bills have added to it. */
  amount: Money;
  /** Since the last payment, or since the bill that made the debt if that went out later. */
  days: number;
  hasPaid: boolean;
  /** Those that are owed for so long, the first made first. */
  billIds: readonly string[];
}

/** An owner of crews' objects pays for all of them together: what he has paid ahead on one settles another. */
function debtInAll({debt, owner}: Pick<Balance, 'debt' | 'owner'>, debts: Debts): Money {
  if (owner === undefined) return debt;
  const same = [...debts.values()].filter(other => other.owner === owner);
  return sumKopecks(same.map(other => other.debt));
}

/** What the owner of a crew's object owes on all of his; null where that is no other sum than on this one. */
export function inAllNote(objectId: string, debts: Debts): string | null {
  const balance = debts.get(objectId);
  const inAll = balance && debtInAll(balance, debts);
  if (inAll === undefined || inAll === balance?.debt) return null;
  return `${inAll < 0 ? 'аванс' : 'долг'} по всем его объектам: ${formatRub(Math.abs(inAll))}`;
}

/** Those of the debts on which the customer has paid nothing for long. */
export function overdueDebts(db: Database, now: Date, debts: Debts): OverdueDebt[] {
  const owing = [...debts]
    .map(([objectId, balance]) => {
      return {objectId, debt: Math.min(balance.debt, debtInAll(balance, debts))};
    })
    .filter(({debt}) => isWorthReminding(debt));
  if (owing.length === 0) return [];
  const {debt_days} = insightsConfig(db);
  const objectIds = owing.map(({objectId}) => objectId);
  const payments = lastPayments(db, objectIds);
  const billed = openBills(db, objectIds);
  return owing.flatMap(({objectId, debt}) => {
    const payment = payments.get(objectId);
    const late = (billed.get(objectId) ?? [])
      .map(({id, since, rest}) => ({
        id,
        days: daysSince(payment && payment > since ? payment : since, now),
        rest,
      }))
      .filter(({days}) => days >= debt_days);
    if (late.length === 0) return [];
    const asked = sumKopecks(late.map(({rest}) => rest));
    // What is left of round sums would make it another figure than that of the bill.
    const told = isWorthReminding(Math.abs(debt - asked)) ? debt : asked;
    const days = Math.max(...late.map(bill => bill.days));
    const amount = Math.min(told, asked);
    const billIds = late.map(({id}) => id);
    return [{objectId, debt: told, amount, days, hasPaid: payment !== undefined, billIds}];
  });
}

/** Whether the customer of the object, or of any object, owes without having paid for long. */
export function overdueDebt(
  db: Database,
  now: Date,
  objectId?: string | null,
  debts: Debts = objectBalances(db),
): boolean {
  return overdueDebts(db, now, debts).some(debt => !objectId || debt.objectId === objectId);
}
