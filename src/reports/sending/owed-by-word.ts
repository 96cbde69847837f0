import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Money} from '#/domain';
import {formatPeriod, formatRub, kopecks, reportTotals} from '#/domain';
import {billedOn} from '#/ledger/bills/billed-on';
import {reportPayments} from '#/ledger/bills/billing';
import {hasPriceForAll, sentReportOf} from '#/ledger/bills/sent-report-warning';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {changedReports, draftToStore} from '#/reports/lines/report-changes';
import type {SentPeriod} from '#/reports/records/records';
import {liveReport, saveSentEdits} from '#/reports/records/records';
import {dropGoneWork} from './price-for-all';

interface OwedByWord {
  bill: SentPeriod;
  owed: Money;
  /** It stays, whatever is recorded, until all of its work is gone. */
  isForAll: boolean;
}

/** The bill of this work that follows its records down by itself: nothing of it went out, and it isn't paid. */
function owedByWord(db: Database, outputId: string): OwedByWord | null {
  const objectId = getOutputForEdit(db, outputId)?.output.object_id;
  const bill = sentReportOf(db, objectId, billedOn(db, outputId) ?? '');
  if (!bill || liveReport(db, bill.id).format !== 'verbal') return null;
  const {status, billed, paid} = reportPayments(db, bill.objectId).get(bill.id)!;
  // What else has changed is charged only once the user says so.
  const isOther = changedReports(db, bill.objectId, bill.id).length > 0;
  if (status === 'paid' || isOther) return null;
  return {bill, owed: kopecks(billed - paid), isForAll: hasPriceForAll(db, bill)};
}

/** To be shown before such work is changed or deleted. */
export function owedByWordWarning(db: Database, outputId: string): string | null {
  const found = owedByWord(db, outputId);
  if (!found) return null;
  const {bill, owed, isForAll} = found;
  const [ifLess, other] = isForAll
    ? ['Если уберёте всё, за что заказчик ещё должен', 'От другой правки цена за всё не изменится']
    : [
        `Заказчик должен за него ещё ${formatRub(owed)}: если убавите не больше`,
        'После другой правки откройте отчёт и отправьте новую версию',
      ];
  return (
    `Запись входит в отчёт за ${formatPeriod(bill)}, принятый на словах. ` +
    `${ifLess}, отчёт и долг уменьшатся сами. ${other}.`
  );
}

/** Changes a record of work or deletes it, and lowers what is owed for it by word. */
export function changeWork(
  db: Database,
  outputId: string,
  change: (tx: Database) => void,
  deps: ServiceDeps,
): void {
  db.transaction(tx => {
    const objectId = getOutputForEdit(tx, outputId)?.output.object_id;
    const found = owedByWord(tx, outputId);
    change(tx);
    if (objectId && !(found && lowerBill(tx, found, deps))) dropGoneWork(tx, objectId, deps);
  });
}

/** Tells whether anything is left of it that costs less. */
function lowerBill(tx: Database, {bill, owed, isForAll}: OwedByWord, deps: ServiceDeps): boolean {
  if (isForAll) return false;
  const report = liveReport(tx, bill.id);
  const lines = draftToStore(tx, report);
  const {billed} = reportTotals(lines);
  const less = kopecks(report.total_billed - billed);
  if (billed <= 0 || less <= 0 || less > owed) return false;
  saveSentEdits(tx, bill.id, lines, deps);
  return true;
}
