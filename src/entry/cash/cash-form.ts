import type {CashCategory, CashKind} from '#/domain';
import type {CashInput} from '#/ledger/money/cash';
import {isCategoryAllowed, MANUAL_CATEGORIES} from '#/ledger/money/cash';
import {readAmount} from '#/ui/numbers/typed-numbers';

export interface CashEntry {
  kind: CashKind;
  /** None where it is to be chosen. */
  category: CashCategory | null;
  /** As typed. */
  amount: string;
  /** The object, null for none. */
  place: string | null;
  note: string;
  /** The bill that a customer pays; without one, the oldest. */
  report: string | null;
}

/** What the user may choose; `isOwners`: the chosen object is another owner's, who pays himself. */
export function categoriesOf(kind: CashKind, isOwners: boolean): CashCategory[] {
  return MANUAL_CATEGORIES.filter(
    category => isCategoryAllowed(kind, category) && !(isOwners && category === 'customer_payment'),
  );
}

const USUAL_CATEGORY: Record<CashKind, CashCategory> = {in: 'customer_payment', out: 'fuel'};

/**
 * After a change of direction; `start` is what the form opened with. "Прочее" fits both ways, but was chosen
 * for the other one: kept, it would leave a customer owing what he has paid.
 */
export function turned<Entry extends CashEntry>(
  entry: Entry,
  kind: CashKind,
  start: Pick<CashEntry, 'kind' | 'category'>,
): Entry {
  if (kind === entry.kind) return entry;
  return {...entry, kind, category: kind === start.kind ? start.category : USUAL_CATEGORY[kind]};
}

/** What was chosen, as the object takes it. */
export function categoryOn(category: CashCategory | null, isOwners: boolean): CashCategory | null {
  return isOwners && category === 'customer_payment' ? 'other' : category;
}

/** Null while something is missing. A payment moved from the object where it `began` no longer pays a bill there. */
export function readCash(
  {kind, category, amount: typed, place, note, report}: CashEntry,
  op_date: string | null,
  began: Pick<CashEntry, 'place'>,
): CashInput | null {
  const amount = readAmount(typed).value ?? 0;
  if (!category || amount <= 0 || !op_date) return null;
  if (category === 'customer_payment' && !place) return null;
  return {
    kind,
    category,
    amount,
    op_date,
    object_id: place,
    report_id: place === began.place ? report : null,
    note,
  };
}
