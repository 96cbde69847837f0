import type {CashCategory, CashKind} from '#/domain';
import type {CashInput} from '#/ledger/money/cash';
import {isCategoryAllowed, MANUAL_CATEGORIES} from '#/ledger/money/cash';
import {readAmount} from '#/ui/numbers/typed-numbers';

export interface CashEntry {
  kind: CashKind;
  category: CashCategory;
  /** As typed. */
  amount: string;
  /** The object, null for none. */
  place: string | null;
  note: string;
}

/** What the user may choose; `isOwners`: the chosen object is another owner's, who pays himself. */
export function categoriesOf(kind: CashKind, isOwners: boolean): CashCategory[] {
  return MANUAL_CATEGORIES.filter(
    category => isCategoryAllowed(kind, category) && !(isOwners && category === 'customer_payment'),
  );
}

/** The category after a change of direction or object: the same one, as long as it still fits. */
export function fittingCategory(
  {kind, category}: Pick<CashEntry, 'kind' | 'category'>,
  isOwners: boolean,
): CashCategory {
  if (categoriesOf(kind, isOwners).includes(category)) return category;
  if (kind === 'out') return 'fuel';
  return isOwners ? 'other' : 'customer_payment';
}

/** A report and the object it was made for. */
export interface PaidReport {
  objectId: string | null;
  reportId: string | null;
}

/** Null while something is missing. A payment moved to another object no longer pays `report`. */
export function readCash(
  {kind, category, amount: typed, place, note}: CashEntry,
  op_date: string | null,
  report: PaidReport,
): CashInput | null {
  const amount = readAmount(typed).value ?? 0;
  if (amount <= 0 || !op_date || (category === 'customer_payment' && !place)) return null;
  return {
    kind,
    category,
    amount,
    op_date,
    object_id: place,
    report_id: place === report.objectId ? report.reportId : null,
    note,
  };
}
