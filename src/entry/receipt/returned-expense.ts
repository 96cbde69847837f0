import {and, desc, eq, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {kopecks} from '#/domain';
import type {CashOp} from '#/ledger/money/cash';
import {isByHand, isToldFor} from '#/ledger/money/paid-before';
import {namesThing} from '#/recognition/matching';
import {isBeingDeleted} from '#/ui/undo/pending-delete';
import {boughtFirst, hasCard, isOfWhole} from './corrected-purchase';
import type {ReceiptLine} from './receipt-lines';
import {paidForLine} from './receipt-lines';

/** What a drill was bought with: it has no card, and its purchase left an expense alone. */
export interface ReturnedExpense {
  op: CashOp;
  /** Once the shop has given money back; null where he names no sum. */
  left: Money | null;
}

/** Of several of the name it is the last that cost as much as came back, or else the last that cost more. */
export function returnedExpense(
  db: Database,
  line: ReceiptLine,
  day: string,
): ReturnedExpense | null {
  const {name, amount, corrects} = line;
  if (!corrects?.isReturn || hasCard(line) || isOfWhole(line) || boughtFirst(db, line)) return null;
  const back = paidForLine(line) || amount;
  const {kind, op_date, created_at} = cashOps;
  const spent = db
    .select()
    .from(cashOps)
    .where(and(eq(kind, 'out'), lte(op_date, day), isByHand))
    .orderBy(desc(op_date), desc(created_at))
    .all()
    .filter(({id, note}) => namesThing(name, note ?? '') && !isBeingDeleted(id));
  const isWhole = ({amount}: CashOp) => isToldFor(back, amount);
  const op = spent.find(isWhole) ?? spent.find(({amount}) => amount > back);
  if (!op) return null;
  return {op, left: back === 0 ? null : isWhole(op) ? 0 : kopecks(op.amount - back)};
}
