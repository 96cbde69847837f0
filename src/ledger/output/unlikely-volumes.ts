import {and, count, eq, gt, gte, inArray, isNull, ne, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {packed} from '#/db/packed';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import type {AuditData, Quantity} from '#/domain';
import {crewInNote, formatRub, nearestKopeck, qtyWithUnit} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import {owedOn} from '#/ledger/money/refunds';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {NewWork, WorkAhead} from './recorded-work';

/** No record has so many times the work of the biggest one: the volume has a digit too many. */
const MOST_TIMES = 4;
/** Fewer records don't tell what he can do. */
const KNOWN_RECORDS = 3;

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
 * Tells what to ask before work is booked of which one line is worth far more than any record of that crew, or of the
 * user's own. What is booked along with it counts, too; the record itself, once it is `booked`, doesn't.
 */
export function volumeDoubts(db: Database, along: readonly WorkAhead[] = [], booked = '') {
  const known = totalsOfYear(db, booked);
  return (work: Pick<NewWork, 'note' | 'items'>): string[] => {
    const others = [...known, ...along.filter(one => one !== work)];
    const crew = crewInNote(work.note);
    const best = mostOf(others.flatMap(one => (crewInNote(one.note) === crew ? one.total : [])));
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
        return `${volume} на ${formatRub(worth)}, а больше ${formatRub(best)} за раз ещё не выходило.`;
      // «Шестнадцать» is heard as «шестьдесят», and cheap work hides it among the dear.
      const most = worth > best ? mostOf(volumesOf(db, object_work_id, booked)) : qty;
      if (qty <= MOST_TIMES * most) return [];
      return `${volume}, а больше ${qtyWithUnit(most, unit)} за раз ещё не выходило.`;
    });
  };
}

const mostOf = (known: readonly number[]): number =>
  known.length < KNOWN_RECORDS ? Infinity : Math.max(...known);

type Known = [qty: Quantity, enteredAt: string, output: string, work: string];

/** The volumes that only later records tell to be unlikely, unless the customer has paid for them. */
export function unlikelyVolumes(db: Database): AuditData['unlikelyVolumes'] {
  const {qty, output_id, object_work_id, created_at, deleted_at} = outputItems;
  const line = sql`json_array(${qty}, ${created_at}, ${output_id}, ${object_work_id})`;
  const most = sql`max(${qty})`;
  // Only there the largest can be so many times each of the others.
  const isUneven = sql`${most} * (count(*) - 1) > ${MOST_TIMES} * (sum(${qty}) - ${most})`;
  return db
    .select({known: packed<Known>(line)})
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, object_work_id))
    .where(isNull(deleted_at))
    .groupBy(objectWorks.work_type_id)
    .having(and(gt(count(), KNOWN_RECORDS), isUneven))
    .all()
    .flatMap(({known}) => {
      const [qty, enteredAt, id, object_work_id] = known.sort(([a], [b]) => b - a)[0]!;
      const {object_id, note, total} = findRow(db, outputs, id)!;
      // Else it was asked about as it was entered.
      const isNews = known.filter(([, at]) => at < enteredAt).length < KNOWN_RECORDS;
      if (!isNews || owedOn(db, object_id) < total) return [];
      const doubts = volumeDoubts(db, [], id)({note, items: [{object_work_id, qty}]});
      return doubts.map(text => ({id, object_id, text}));
    });
}

/** How much of the work each record has, on whichever object. */
function volumesOf(db: Database, objectWorkId: string, but: string): Quantity[] {
  const {id, work_type_id} = objectWorks;
  const {output_id, object_work_id, deleted_at} = outputItems;
  const type = db.select({work_type_id}).from(objectWorks).where(eq(id, objectWorkId));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, type));
  return db
    .select({qty: outputItems.qty})
    .from(outputItems)
    .where(and(inArray(object_work_id, lines), ne(output_id, but), isNull(deleted_at)))
    .all()
    .map(({qty}) => qty);
}

function totalsOfYear(db: Database, but: string) {
  const {id, work_date, note, total, deleted_at} = outputs;
  const yearAgo = sql`(select date(max(${work_date}), '-1 year') from ${outputs})`;
  return db
    .select({note, total})
    .from(outputs)
    .where(and(gte(work_date, yearAgo), isNull(deleted_at), gt(total, 0), ne(id, but)))
    .all();
}
