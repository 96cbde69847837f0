import {and, isNull, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {outputs} from '#/db/schema/ledger';
import {crewInNote, formatRub, groupBy, lineAmount, qtyWithUnit, sumKopecks} from '#/domain';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {NewWork, WorkAhead} from './recorded-work';

/** Nobody does so many times the work of his best day: the volume has a digit too many. */
const MOST_TIMES = 4;
/** Fewer days don't tell what he can do. */
const KNOWN_DAYS = 3;

/** What to ask before work is booked of which one line is worth far more than any day of that crew, or of the user's own. */
export function volumeDoubts(
  db: Database,
  {work_date, note, items}: Pick<NewWork, 'work_date' | 'note' | 'items'>,
  /** What is booked along with it. */
  along: readonly WorkAhead[] = [],
): string[] {
  const {work_date: day, note: by, total, deleted_at} = outputs;
  const booked = db
    .select({day, by, total: sum(total).mapWith(Number)})
    .from(outputs)
    .where(and(isNearDay(day, work_date, 365), isNull(deleted_at)))
    .groupBy(day, by)
    .all();
  const known = [
    ...booked,
    ...along.map(one => ({...one, day: one.work_date, by: one.note})),
  ].filter(row => row.total > 0 && crewInNote(row.by) === crewInNote(note));
  const days = [...groupBy(known, row => row.day).values()];
  if (days.length < KNOWN_DAYS) return [];
  const best = Math.max(...days.map(rows => sumKopecks(rows.map(row => row.total))));
  const ids = items.map(line => line.object_work_id);
  const prices = new Map(objectWorksByIds(db, ids).map(line => [line.object_work_id, line]));
  return items.flatMap(({object_work_id, qty}) => {
    const {name, unit, price} = prices.get(object_work_id) ?? {name: '', unit: '', price: 0};
    const worth = lineAmount(qty, price);
    if (worth <= MOST_TIMES * best) return [];
    return `«${name}»: ${qtyWithUnit(qty, unit)} на ${formatRub(worth)}, а больше ${formatRub(best)} за день ещё не выходило.`;
  });
}
