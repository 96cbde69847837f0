import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {kopecksToInput} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {CashOp} from '#/ledger/money/cash';
import {getCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import type {CashEntry, PaidReport} from './cash-form';

/** The parameters of the route. */
export interface CashParams {
  editId?: string;
  objectId?: string;
  amount?: string;
  reportId?: string;
}

/** What the form starts from, read once. */
export interface OpenedCash {
  edited: CashOp | null;
  date: string;
  start: CashEntry;
  report: PaidReport;
}

export function newCash(
  db: Database,
  {objectId: asked, amount = '', reportId}: Omit<CashParams, 'editId'>,
  today: string,
): OpenedCash {
  const objectId = asked && getObject(db, asked) ? asked : null;
  // An owner pays his crew by his own records.
  const isPayment = objectId !== null && !isBrigadeObject(db, objectId);
  const start: CashEntry = {
    kind: isPayment ? 'in' : 'out',
    category: isPayment ? 'customer_payment' : 'fuel',
    amount,
    place: objectId,
    note: '',
  };
  return {edited: null, date: today, start, report: {objectId, reportId: reportId ?? null}};
}

/** Or why the operation can't be changed here. */
export function openCash(db: Database, id: string): OpenedCash | {refusal: string} {
  try {
    return openedForEdit(getCashOp(db, id));
  } catch (error) {
    return {refusal: error instanceof DomainError ? error.message : 'Операция недоступна'};
  }
}

function openedForEdit(edited: CashOp): OpenedCash {
  const {kind, category, amount, op_date, object_id, report_id, note} = edited;
  return {
    edited,
    date: op_date,
    start: {kind, category, amount: kopecksToInput(amount), place: object_id, note: note ?? ''},
    report: {objectId: object_id, reportId: report_id},
  };
}
