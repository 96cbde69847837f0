import {kopecks, sumKopecks} from './money';
import type {Money} from './money';
import {roundQty} from './quantity';
import type {Quantity} from './quantity';

/** A crew member's report that the owner accepted and therefore owes. */
export interface AcceptedReport {
  id: string;
  object_id: string;
  total: Money;
  accepted_at: string | null;
}

/** Money paid to a crew member; without a report it is an advance on the object. */
export interface PayoutLine {
  object_id: string;
  report_id: string | null;
  amount: Money;
}

/** Accepted work that no report will bill: its crew has no access to the object any more. */
export interface UnbilledWork {
  object_id: string;
  amount: Money;
}

export interface Handover {
  /** "give", "writeoff"; anything else is a return. */
  type: string;
  status: string;
  qty: number | string;
}

export interface GivenBalance {
  in_transit: Quantity;
  received: Quantity;
  written_pending: Quantity;
  written_accepted: Quantity;
  returned_pending: Quantity;
  returned: Quantity;
  balance: Quantity;
}

function compareText(a: string, b: string): number {
  return a === b ? 0 : a < b ? -1 : 1;
}

function oldestFirst(reports: readonly AcceptedReport[]): AcceptedReport[] {
  return [...reports].sort(
    (a, b) => compareText(a.accepted_at ?? '', b.accepted_at ?? '') || compareText(a.id, b.id),
  );
}

function add(sums: Map<string, Money>, key: string, amount: Money): void {
  sums.set(key, kopecks((sums.get(key) ?? 0) + amount));
}

/** What each report is still owed. Advances and overpayments go to the oldest reports of their object. */
export function reportsUnpaid(
  reports: readonly AcceptedReport[],
  payouts: readonly PayoutLine[],
): Map<string, Money> {
  return leftToPay(oldestFirst(reports), payouts);
}

/** `ordered` as they are to be paid. */
function leftToPay(
  ordered: readonly AcceptedReport[],
  payouts: readonly PayoutLine[],
): Map<string, Money> {
  const objectOf = new Map(ordered.map(report => [report.id, report.object_id]));
  const paid = new Map<string, Money>();
  const credit = new Map<string, Money>();
  for (const {object_id, report_id, amount} of payouts) {
    if (report_id && objectOf.get(report_id) === object_id) add(paid, report_id, amount);
    else add(credit, object_id, amount);
  }

  const unpaid = new Map<string, Money>();
  for (const {id, object_id, total} of ordered) {
    const rest = kopecks(total - (paid.get(id) ?? 0));
    if (rest < 0) add(credit, object_id, -rest);
    unpaid.set(id, Math.max(0, rest));
  }
  for (const {id, object_id} of ordered) {
    const taken = Math.min(unpaid.get(id) ?? 0, credit.get(object_id) ?? 0);
    add(unpaid, id, -taken);
    add(credit, object_id, -taken);
  }
  return unpaid;
}

export function brigadeDebt(
  reports: readonly AcceptedReport[],
  payouts: readonly PayoutLine[],
): Money {
  return kopecks(
    sumKopecks(reports.map(report => report.total)) -
      sumKopecks(payouts.map(payout => payout.amount)),
  );
}

export function defaultAdvanceObject(reports: readonly AcceptedReport[]): string | null {
  return oldestFirst(reports).at(-1)?.object_id ?? null;
}

/** Spreads a payout over the unpaid reports, oldest accepted first, then over unbilled work; what is left is an advance. */
export function allocatePayout(
  amount: Money,
  reports: readonly AcceptedReport[],
  payouts: readonly PayoutLine[],
  advanceObject: string | null = defaultAdvanceObject(reports),
  unbilled: readonly UnbilledWork[] = [],
): PayoutLine[] {
  if (!Number.isInteger(amount) || amount <= 0) {
    throw new RangeError('Сумма выплаты должна быть больше нуля');
  }
  // The unbilled work of an object is owed like a last report, under the object's own id.
  const dues = [
    ...oldestFirst(reports),
    ...unbilled.map(({object_id, amount: total}) => {
      return {id: object_id, object_id, total, accepted_at: null};
    }),
  ];
  const unpaid = leftToPay(dues, payouts);
  const lines: PayoutLine[] = [];
  let rest = kopecks(amount);
  for (const {id, object_id} of dues) {
    const part = Math.min(rest, unpaid.get(id) ?? 0);
    if (part <= 0) continue;
    lines.push({object_id, report_id: id === object_id ? null : id, amount: part});
    rest -= part;
  }
  if (rest > 0) {
    if (!advanceObject) throw new RangeError('Выберите объект для аванса');
    const onObject = lines.find(line => !line.report_id && line.object_id === advanceObject);
    if (onObject) onObject.amount += rest;
    else lines.push({object_id: advanceObject, report_id: null, amount: rest});
  }
  return lines;
}

/** The material a crew member holds. Write-offs and returns count as soon as they are made. */
export function givenBalance(handovers: readonly Handover[]): GivenBalance {
  const sum = (kind: 'give' | 'writeoff' | 'return', ...statuses: string[]) => {
    let total = 0;
    for (const {type, status, qty} of handovers) {
      const handoverKind = type === 'give' || type === 'writeoff' ? type : 'return';
      if (handoverKind !== kind || !statuses.includes(status)) continue;
      if (Number(qty) > 0) total += Number(qty);
    }
    return roundQty(total);
  };
  const received = sum('give', 'received');
  const written_pending = sum('writeoff', 'pending');
  const written_accepted = sum('writeoff', 'approved', 'applied');
  const returned_pending = sum('return', 'sent');
  const returned = sum('return', 'accepted');
  return {
    in_transit: sum('give', 'sent'),
    received,
    written_pending,
    written_accepted,
    returned_pending,
    returned,
    balance: roundQty(received - written_pending - written_accepted - returned_pending - returned),
  };
}
