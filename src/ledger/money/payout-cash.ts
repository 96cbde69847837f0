import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import {cashOps} from '#/db/schema/ledger';
import {amountToStore, dayToStore} from '#/ledger/limits';

// The cash operation of a payout follows the payout on both phones: no hand edits it, and it never goes to the trash.

type PayoutCash = Pick<
  typeof cashOps.$inferSelect,
  'id' | 'kind' | 'category' | 'amount' | 'op_date' | 'object_id' | 'report_id' | 'note'
>;

/** Brings a deleted one back. */
export function writePayoutCash(db: Database, {id, ...cash}: PayoutCash, now: string): void {
  const values = {
    ...cash,
    amount: amountToStore(cash.amount),
    op_date: dayToStore(cash.op_date),
    purchase_id: null,
    deleted_at: null,
    updated_at: now,
  };
  const {changes} = db.update(cashOps).set(values).where(eq(cashOps.id, id)).run();
  if (changes > 0) return;
  db.insert(cashOps)
    .values({...values, id, created_at: now})
    .run();
}

export function deletePayoutCash(db: Database, id: string, now: string): void {
  deleteLive(db, cashOps, eq(cashOps.id, id), now);
}
