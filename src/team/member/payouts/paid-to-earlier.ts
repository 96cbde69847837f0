import {and, desc, eq, isNull} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import {brigadePayouts} from '#/db/schema/team';
import {sentTotal} from '#/domain';
import {getObjectFinance} from '#/ledger/objects/object-finance';

/**
 * Before an object passes to another account: what its holder was paid beyond his accepted reports stays his money, and
 * pays for none of the next one's work. Without a known revision it comes back to the object with his account.
 */
export function leavePaidAhead(db: Database, objectId: string, updated_at: string): void {
  const {received, billedParts} = getObjectFinance(db, objectId);
  let ahead = received - sentTotal(billedParts);
  const {id, object_id, status, report_id, pay_date} = brigadePayouts;
  const withoutReport = db
    .select()
    .from(brigadePayouts)
    .where(and(eq(object_id, objectId), eq(status, 'active'), isNull(report_id)))
    .orderBy(desc(pay_date), desc(id))
    .all();
  for (const payout of withoutReport) {
    if (payout.amount > ahead) continue;
    ahead -= payout.amount;
    changeRow(db, cashOps, payout.cash_op_id, {object_id: null, updated_at});
    changeRow(db, brigadePayouts, payout.id, {rev: 0});
  }
}
