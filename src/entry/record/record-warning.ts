import type {Database} from '#/db/database';
import {sentReportWarning} from '#/ledger/bills/sent-report-warning';
import {billedOn} from '#/ledger/bills/billed-on';
import {chargedExpenseWarning} from '#/reports/lines/expenses';
import {getCashOp} from '#/ledger/money/cash';
import {owedByWordWarning} from '#/reports/sending/owed-by-word';
import type {StoredRecord} from './deletion';

/** To be shown before a record that the customer has been sent a report of is changed or deleted. */
export function recordWarning(
  db: Database,
  {kind, id, objectId, date}: StoredRecord,
): string | null {
  if (kind === 'cash') return chargedExpenseWarning(db, getCashOp(db, id));
  if (kind !== 'output') return sentReportWarning(db, objectId, date, kind === 'purchase' && id);
  const day = billedOn(db, id);
  return day && (owedByWordWarning(db, id) ?? sentReportWarning(db, objectId, day));
}
