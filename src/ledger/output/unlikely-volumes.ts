import {and, eq, gt, gte, inArray, isNull, sql, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {crewInNote, formatRub, nearestKopeck, qtyWithUnit} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {NewWork, WorkAhead} from './recorded-work';

/** Nobody does so many times the work of his best day: the volume has a digit too many. */
const MOST_TIMES = 4;
const KNOWN_DAYS = 3;

const HOURS_A_DAY = 24;

/** Several men, or a week in one record: whoever has entered as many hours before means them. */
function hasLongDays(db: Database): boolean {
  const byHour = db
    .select({id: objectWorks.id})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(eq(workTypes.unit, 'ч'));
  const {object_work_id, qty} = outputItems;
  return hasLive(db, outputItems, and(gt(qty, HOURS_A_DAY), inArray(object_work_id, byHour)));
}

/**
 * Tells what to ask before work is booked of which one line is worth far more than any day of that crew, or of the
 * user's own. What is booked along with it counts, too.
 */
export function volumeDoubts(db: Database, along: readonly WorkAhead[] = []) {
  const sums = sumsByDay(db, along);
  return (work: Pick<NewWork, 'work_date' | 'note' | 'items'>): string[] => {
    const own = along.find(one => one === work)?.total ?? 0;
    const days = [...(sums.get(crewInNote(work.note)) ?? [])]
      .map(([day, total]) => (day === work.work_date ? total - own : total))
      .filter(total => total > 0);
    // Fewer days don't tell what he can do.
    const best = days.length < KNOWN_DAYS ? Infinity : Math.max(...days);
    const ids = work.items.map(line => line.object_work_id);
    const prices = new Map(objectWorksByIds(db, ids).map(line => [line.object_work_id, line]));
    return work.items.flatMap(({object_work_id, qty}) => {
      const {name, unit, price} = prices.get(object_work_id) ?? {name: '', unit: '', price: 0};
      if (unit === 'ч' && qty > HOURS_A_DAY && !hasLongDays(db))
        return `«${name}»: ${qtyWithUnit(qty, unit)} за один день.`;
      const worth = nearestKopeck(qty * price);
      // The booking refuses it with its reason.
      if (!isWithinLimit(worth)) return [];
      const volume = `«${name}»: ${qtyWithUnit(qty, unit)}`;
      if (worth > MOST_TIMES * best)
        return `${volume} на ${formatRub(worth)}, а больше ${formatRub(best)} за день ещё не выходило.`;
      // «Шестнадцать» is heard as «шестьдесят», and cheap work hides it among the dear.
      const most = worth > best ? mostOf(db, object_work_id) : qty;
      if (qty <= MOST_TIMES * most) return [];
      return `${volume}, а больше ${qtyWithUnit(most, unit)} за день ещё не выходило.`;
    });
  };
}

/** How much of the work was done on its best day, on whichever object; all there is where too few are known. */
function mostOf(db: Database, objectWorkId: string): Quantity {
  const {id, work_type_id} = objectWorks;
  const type = db.select({work_type_id}).from(objectWorks).where(eq(id, objectWorkId));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, type));
  const days = db
    .select({qty: sum(outputItems.qty).mapWith(Number)})
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .where(and(inArray(outputItems.object_work_id, lines), isNull(outputItems.deleted_at)))
    .groupBy(outputs.work_date)
    .all();
  return days.length < KNOWN_DAYS ? Infinity : Math.max(...days.map(({qty}) => qty));
}

/** What the days of the last year were worth, by crew. */
function sumsByDay(db: Database, along: readonly WorkAhead[]) {
  const {work_date, note, total, deleted_at} = outputs;
  const yearAgo = sql`(select date(max(${work_date}), '-1 year') from ${outputs})`;
  const booked = db
    .select({work_date, note, total: sum(total).mapWith(Number)})
    .from(outputs)
    .where(and(gte(work_date, yearAgo), isNull(deleted_at)))
    .groupBy(work_date, note)
    .all();
  const sums = new Map<string | null, Map<string, Money>>();
  for (const {work_date: day, note: by, total: worth} of [...booked, ...along]) {
    const crew = crewInNote(by);
    const days = sums.get(crew) ?? new Map<string, Money>();
    sums.set(crew, days.set(day, (days.get(day) ?? 0) + worth));
  }
  return sums;
}
