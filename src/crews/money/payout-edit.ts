import type {Database} from '#/db/database';
import {kopecksToInput, parseRubles, parseRuDate, sumKopecks} from '#/domain';
import type {PayoutRow, PayoutValues} from '#/team/owner/payouts/payout-rows';
import {standingParts} from '#/team/owner/payouts/payments';
import type {Dated, ReadForm} from '#/widgets/forms/form-state';
import {withDate} from '#/widgets/forms/form-state';
import {ADVANCE} from './payout-plan';

interface PayoutEntry {
  /** As typed. */
  amount: string;
  note: string;
  /** Of a payment that is spread, both are the first part's, and stay. */
  object_id: string;
  /** The report that is paid. */
  basis: string;
}

export type OpenedPayout = Dated<{
  parts: readonly [PayoutRow, ...PayoutRow[]];
  date: string;
  start: PayoutEntry;
}>;

/** Reads the payment whenever it has changed, here or in the web cabinet. */
export function readPayout(db: Database, id: string): ReadForm<OpenedPayout> {
  return () => {
    const [row, ...others] = standingParts(db, id);
    if (!row) return null;
    const parts = [row, ...others] as const;
    const start = {
      amount: kopecksToInput(sumKopecks(parts.map(part => part.amount))),
      note: row.note ?? '',
      object_id: row.object_id,
      basis: row.report_id ?? ADVANCE,
    };
    return withDate({parts, date: row.pay_date, start});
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
