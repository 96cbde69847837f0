import type {Database} from '#/db/database';
import {kopecksToInput, parseRubles, parseRuDate} from '#/domain';
import type {PayoutRow, PayoutValues} from '#/team/owner/payouts/payout-rows';
import {findPayout, isStanding} from '#/team/owner/payouts/payout-rows';
import type {Dated, ReadForm} from '#/widgets/forms/form-state';
import {withDate} from '#/widgets/forms/form-state';
import {ADVANCE} from './payout-plan';

interface PayoutEntry {
  /** As typed. */
  amount: string;
  note: string;
  object_id: string;
  /** The report that is paid. */
  basis: string;
}

export type OpenedPayout = Dated<{row: PayoutRow; date: string; start: PayoutEntry}>;

/** Reads the payout whenever it has changed, here or in the web cabinet. */
export function readPayout(db: Database, id: string): ReadForm<OpenedPayout> {
  return () => {
    const row = findPayout(db, id);
    if (!row || !isStanding(row)) return null;
    const start = {
      amount: kopecksToInput(row.amount),
      note: row.note ?? '',
      object_id: row.object_id,
      basis: row.report_id ?? ADVANCE,
    };
    return withDate({row, date: row.pay_date, start});
  };
}

/** Null while something is missing. */
export function payoutValues(entry: OpenedPayout['start']): PayoutValues | null {
  const {note, object_id, basis} = entry;
  const amount = parseRubles(entry.amount) ?? 0;
  const pay_date = parseRuDate(entry.date);
  return amount > 0 && pay_date
    ? {amount, pay_date, note, object_id, report_id: basis || null}
    : null;
}
