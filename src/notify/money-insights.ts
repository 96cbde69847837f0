/*
 * Turns the balances of objects into insight cards for work that waits to be billed and for debts
 * that wait to be paid. Unbilled work and overdue debts are each gathered by object id first; then
 * the listed objects are gone through once, and each can give a card of either kind. The amount
 * travels beside its card until the claims are sorted, since the card holds it only as text in the
 * title.
 */
import type {InsightsConfig} from '#/content/pack-formats';
import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {daysSince, formatPeriod, formatRub, kopecks, OBJECT_STATUSES, sumKopecks} from '#/domain';
import type {UnbilledPart} from '#/ledger/bills/billed-work';
import {unbilledParts} from '#/ledger/bills/billed-work';
import {reportPayments, restNote} from '#/ledger/bills/billing';
import {isActiveBrigadeObject, isBrigadeObject} from '#/ledger/crews/links';
import {workToReport} from '#/ledger/crews/potential';
import type {ObjectBalance} from '#/ledger/money/home-money';
import {waitsForBill} from '#/ledger/money/home-money';
import {owedSince, paidForMaterial} from '#/ledger/money/refunds';
import type {OverdueDebt} from '#/ledger/money/overdue-debt';
import {overdueDebts} from '#/ledger/money/overdue-debt';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import {changedReports} from '#/reports/lines/report-changes';
import type {InsightAction, InsightCard} from './insight-card';

export type Balances = ReadonlyMap<string, ObjectBalance>;

interface Claim {
  amount: Money;
  card: InsightCard;
}

/** Work to be billed and debts to be collected, the largest amount first. */
export function waitingMoney(
  db: Database,
  now: Date,
  {debt_days}: InsightsConfig,
  balances: Balances,
): InsightCard[] {
  // The limit itself counts as old: with debt_days at 5, work of 5 days ago passes and work of 4
  // days ago does not.
  const isOld = (since: string) => daysSince(since, now) >= debt_days;
  const worked = unbilledWork(db, balances, isOld);
  const overdue = new Map(overdueDebts(db, now, balances).map(debt => [debt.objectId, debt]));
  const claimsOn = (object: BuildingObject): Claim[] => {
    // Its age is tested again below: owedSince may have given another day than the one
    // unbilledWork tested, and work for an owner comes from there untested.
    const work = worked.get(object.id);
    const debt = overdue.get(object.id);
    return [
      ...(work && isOld(work.since) ? [toBill(object, work, daysSince(work.since, now))] : []),
      ...(debt ? [toCollect(db, object, debt)] : []),
    ];
  };
  return listObjects(db, OBJECT_STATUSES)
    .flatMap(claimsOn)
    .sort((a, b) => b.amount - a.amount)
    .map(({card}) => card);
}

interface Unbilled {
  since: string;
  /** Without what the customer has paid ahead, for the material first. */
  amount: Money;
  isPaidInPart?: boolean;
  /**
   * Empty for work that goes into a report to an owner; whereToBill treats that like a single part
   * without a report.
   */
  parts: readonly UnbilledPart[];
}

/**
 * By object, with its oldest day. What a report to an owner lists waits for him, and no longer for a bill;
 * once he has closed the object, he takes no report.
 */
function unbilledWork(
  db: Database,
  balances: Balances,
  isOld: (since: string) => boolean,
): Map<string, Unbilled> {
  const found = new Map<string, Unbilled>();
  const own = [...balances].flatMap(([id, balance]) => (waitsForBill(balance) ? id : []));
  const paidAhead = new Map(
    own.map(id => {
      const balance = balances.get(id)!;
      const {due, unbilled, received} = balance;
      const material = paidForMaterial(db, id, balance);
      // Adding unbilled to received less due compares the payments with what is due apart from
      // that work. Received 50 000, due 60 000, unbilled 20 000 and material 4 000 leave 6 000
      // paid ahead; with 30 000 received it would be -14 000, and becomes 0.
      return [id, Math.max(0, kopecks(received - due + unbilled - material))];
    }),
  );
  for (const [id, parts] of unbilledParts(db, own, id => paidAhead.get(id)!)) {
    const [first] = parts.map(part => part.since).sort();
    if (!first || !isOld(first)) continue;
    const amount = sumKopecks(parts.map(part => part.work));
    const since = balances.get(id)!.received > 0 ? owedSince(db, id, first) : first;
    found.set(id, {since, amount, parts, isPaidInPart: paidAhead.get(id)! > 0});
  }
  for (const [id, {owner, unbilled}] of balances) {
    if (owner === undefined || unbilled <= 0 || !isActiveBrigadeObject(db, id)) continue;
    const work = workToReport(db, id);
    const amount = sumKopecks(work.map(record => record.amount));
    // The first record's date stands for the whole, so this counts on workToReport giving the
    // oldest first. A sum above zero also means that there is a first record.
    if (amount > 0) found.set(id, {since: work[0]!.date, amount, parts: []});
  }
  return found;
}

function toBill(
  {id, name}: BuildingObject,
  {amount, parts, isPaidInPart}: Unbilled,
  days: number,
): Claim {
  const done = isPaidInPart ? 'сделано и не оплачено' : 'сделано';
  return {
    amount,
    card: {
      kind: 'unbilled_work',
      key: `unbilled_work:${id}`,
      title: `«${name}»: ${done} на ${formatRub(amount)} без отчёта, ${days} дн.`,
      hint: whereToBill(parts),
      action: {label: 'Открыть объект', route: 'object', objectId: id},
    },
  };
}

/** Work of a sent report's days finds no place in the next one. */
function whereToBill(parts: readonly UnbilledPart[]): string {
  // No parts at all counts as one: the title already gives the sum, so the hint leaves it out.
  // With two parts, each bill is followed by its own sum.
  const isOne = parts.length <= 1;
  const named = parts.map(({report, work}) => {
    const bill = report ? `новую версию отчёта за ${formatPeriod(report)}` : 'новый отчёт';
    return isOne ? bill : `${bill} (${formatRub(work)})`;
  });
  return isOne && !parts[0]?.report
    ? 'Отправьте отчёт заказчику - до отправки это не долг.'
    : `Отправьте заказчику ${named.join(' и ')} - до отправки это не долг.`;
}

function toCollect(
  db: Database,
  {id, name}: BuildingObject,
  {debt, amount, days, hasPaid, billIds}: OverdueDebt,
): Claim {
  const isOwners = isBrigadeObject(db, id);
  const forgiven = isOwners ? null : perhapsForgiven(db, id, billIds);
  const since = hasPaid ? 'оплаты не было' : 'оплат ещё не было';
  // With a debt of 30 000, of which 10 000 is overdue, the title names both; when they are equal,
  // it names the debt alone. The sort goes by the overdue part.
  const owed = `долг ${formatRub(debt)}${amount < debt ? `, из него за ${formatRub(amount)}` : ','}`;
  return {
    amount,
    card: {
      kind: 'customer_debt',
      key: `customer_debt:${id}`,
      title: `«${name}»: ${owed} ${since} ${days} дн.`,
      hint: isOwners
        ? 'Напомните заказчику: оплату отмечает он.'
        : ['Напомните заказчику или отметьте оплату, если она пришла.', forgiven?.advice]
            .filter(Boolean)
            .join(' '),
      action: forgiven?.action ?? {label: 'Открыть объект', route: 'object', objectId: id},
    },
  };
}

/** Of bills that were paid in round sums: who has let the rest go would be told of it each day. */
function perhapsForgiven(
  db: Database,
  objectId: string,
  billIds: readonly string[],
): {advice: string; action: InsightAction} | null {
  const payments = reportPayments(db, objectId);
  // The first bill gives the advice and the report to open, but a null note on a later one is
  // enough to give up. Without bills the advice is undefined, and null is returned before reportId
  // is used.
  const [advice, ...others] = billIds.map(id => restNote(payments.get(id)!));
  const reportId = billIds[0]!;
  // A bill that needs a new version will have another rest.
  if (!advice || others.includes(null) || changedReports(db, objectId, reportId).length > 0) {
    return null;
  }
  return {advice, action: {label: 'Открыть отчёт', route: 'report', objectId, reportId}};
}
