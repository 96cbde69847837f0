import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {kopecksToInput, THEN} from '#/domain';
import {worksWithCrews} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {CountedReport} from '#/ledger/bills/billing';
import {readReportsInForce, reportPayments} from '#/ledger/bills/billing';
import type {CashOp} from '#/ledger/money/cash';
import {getCashOp} from '#/ledger/money/cash';
import {namedExpense} from '#/ledger/money/named-expense';
import {askedPlace} from '#/ledger/objects/place-to-store';
import type {CashEntry} from './cash-form';

/** The parameters of the route. */
export interface CashParams {
  editId?: string;
  /** Of an edited one, an empty one is still to be chosen. */
  objectId?: string;
  amount?: string;
  reportId?: string;
  date?: string;
  /** "out" for an expense, "in" for a payment whose object is still to be chosen. */
  kind?: string;
  note?: string;
  /** How he has called the object aloud, and who has paid for it. */
  site?: string;
  payer?: string;
}

/** The right sum or object, and the words that told it. */
type Corrected = Pick<CashParams, 'amount' | 'note' | 'objectId'>;

/** What the form starts from. */
export interface OpenedCash {
  edited: CashOp | null;
  date: string;
  start: CashEntry;
}

export function newCash(
  db: Database,
  {objectId: asked, amount = '', reportId, date, kind, note = ''}: Omit<CashParams, 'editId'>,
  today: string,
): OpenedCash {
  const objectId = askedPlace(db, asked);
  // An owner pays his crew by his own records.
  const isIncome = kind ? kind === 'in' : objectId !== null;
  const isPayment = isIncome && !isBrigadeObject(db, objectId);
  // What was told may have been for a crew: booked as «Прочее», it would leave the debt as it was.
  const told = worksWithCrews(db) ? null : 'other';
  const expense = note ? (namedExpense(note) ?? told) : 'fuel';
  const start: CashEntry = {
    kind: isPayment ? 'in' : 'out',
    category: isPayment ? 'customer_payment' : expense,
    amount: unpaidOf(db, objectId, reportId) ?? amount,
    place: objectId,
    note,
    report: reportId ?? null,
  };
  return {edited: null, date: date ?? today, start};
}

/** The bills that the saved payment may have been for, where there are several: those still open, and its own. */
export function billsToPay(db: Database, {object_id, report_id}: CashOp): CountedReport[] {
  if (!object_id) return [];
  const payments = reportPayments(db, object_id);
  const bills = readReportsInForce(db, [object_id]);
  const isMeant = ({id}: CountedReport) => id === report_id || payments.get(id)!.status !== 'paid';
  return bills.length > 1 ? bills.filter(isMeant) : [];
}

/** What the report still waits for, which another payment may have changed since the form was asked for. */
function unpaidOf(db: Database, objectId: string | null, reportId?: string): string | null {
  const payment = objectId && reportId ? reportPayments(db, objectId).get(reportId) : undefined;
  if (!payment || payment.status === 'draft') return null;
  const unpaid = payment.billed - payment.paid;
  return unpaid > 0 ? kopecksToInput(unpaid) : '';
}

/** Or why the operation can't be changed here. */
export function openCash(
  db: Database,
  id: string,
  corrected: Corrected = {},
): OpenedCash | {refusal: string} {
  try {
    return openedForEdit(getCashOp(db, id), corrected);
  } catch (error) {
    return {refusal: error instanceof DomainError ? error.message : 'Операция недоступна'};
  }
}

function openedForEdit(edited: CashOp, corrected: Corrected): OpenedCash {
  const {kind, category, op_date} = edited;
  const {amount = kopecksToInput(edited.amount), objectId = edited.object_id} = corrected;
  const place = objectId || null;
  const report = place === edited.object_id ? edited.report_id : null;
  const note = [edited.note, corrected.note].filter(Boolean).join(THEN);
  return {
    edited,
    date: op_date,
    start: {kind, category, amount, place, note, report},
  };
}
