import {and, between, desc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import type {Money, Period} from '#/domain';
import {dayFrom, isWorthReminding, kopecks, reportTotals} from '#/domain';
import {readPaid} from '#/ledger/money/refunds';
import {roundedUp} from '#/reports/editor/extras';
import {linesToBill} from './never-billed';

/** Whoever has work again after so many days has called for another job. */
const NEXT_JOB_AFTER = 14;

/** An earlier job in the days of a bill that the customer has paid for on the doorstep: up to when, and how much. */
export function paidWithoutBill(
  db: Database,
  objectId: string,
  {from, to}: Period,
): {until: string; paid: Money} | null {
  const {work_date: day, object_id, deleted_at} = outputs;
  const days = db
    .selectDistinct({day})
    .from(outputs)
    .where(and(eq(object_id, objectId), isNull(deleted_at), between(day, from, to)))
    .orderBy(desc(day))
    .all()
    .map(worked => worked.day);
  const at = days.findIndex((last, i) => i > 0 && dayFrom(last, NEXT_JOB_AFTER) <= days[i - 1]!);
  if (at < 0) return null;
  const [until, next] = [days[at]!, days[at - 1]!];
  const lines = linesToBill(db, objectId, {from, to: until});
  const {billed} = reportTotals(lines);
  const {owed} = readPaid(db, [objectId])(objectId, dayFrom(next, -1));
  // He may have paid for the work alone.
  const paid = kopecks(reportTotals(lines.filter(({kind}) => kind === 'work')).fact - owed);
  const isAhead = isWorthReminding(paid - billed) && roundedUp(paid, billed) === 0;
  const isPaid = isWorthReminding(paid) && !isWorthReminding(owed);
  return isPaid && !isAhead ? {until, paid} : null;
}
