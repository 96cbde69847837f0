import {and, eq, gt, gte, inArray, isNull, lt, ne, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import type {AuditData, Quantity} from '#/domain';
import {
  crewInNote,
  formatRub,
  groupBy,
  MOST_TIMES,
  mostEver,
  nearestKopeck,
  qtyWithUnit,
} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import {owedOn} from '#/ledger/money/refunds';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {NewWork, WorkAhead} from './recorded-work';

const HOURS_A_DAY = 24;

/** What a digit too many makes of one. */
const LEAST_SLIP = 10;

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

/** Which records to compare with: all others, or those that stood there when one was entered. */
interface Known {
  but?: string;
  before?: string;
}

/**
 * Tells what to ask before work is booked of which one line is worth far more than any record of that crew, or of the
 * user's own. What is booked along with it counts, too.
 */
export function volumeDoubts(db: Database, along: readonly WorkAhead[] = [], known: Known = {}) {
  const booked = totalsOfYear(db, known);
  return (work: Pick<NewWork, 'note' | 'items'>): string[] => {
    const others = [...booked, ...along.filter(one => one !== work)];
    const crew = crewInNote(work.note);
    const best = mostEver(others.flatMap(one => (crewInNote(one.note) === crew ? one.total : [])));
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
      const most = worth > best ? mostEver(volumesOf(db, object_work_id, known)) : qty;
      if (qty <= MOST_TIMES * most) return [];
      return `${volume}, а больше ${qtyWithUnit(most, unit)} за раз ещё не выходило.`;
    });
  };
}

/**
 * The volumes that only later records tell to be unlikely, unless the customer has paid for them. Only a crew's dearest
 * record is ever asked about.
 */
export function unlikelyVolumes(db: Database): AuditData['unlikelyVolumes'] {
  const ofCrews = groupBy(totalsOfYear(db), ({note}) => crewInNote(note));
  return [...ofCrews.values()].flatMap(records => {
    const {id, total} = records.reduce((most, one) => (one.total > most.total ? one : most));
    const {object_id, note, created_at} = findRow(db, outputs, id)!;
    const isOfRecord = and(eq(outputItems.output_id, id), isNull(outputItems.deleted_at));
    const lines = db.select().from(outputItems).where(isOfRecord).all();
    const items = lines.filter(({qty}) => qty >= LEAST_SLIP);
    const doubts = (known: Known) => volumeDoubts(db, [], known)({note, items});
    const found = doubts({but: id});
    // Whoever begins with all that was done before has much of each work.
    const isSlip = found.length === 1 && doubts({before: created_at}).length === 0;
    return isSlip && owedOn(db, object_id) >= total
      ? found.map(text => ({id, object_id, text}))
      : [];
  });
}

const among = ({but, before}: Known, record: SQLiteColumn, enteredAt: SQLiteColumn) =>
  and(but ? ne(record, but) : undefined, before ? lt(enteredAt, before) : undefined);

/** How much of the work each record has, on whichever object. */
function volumesOf(db: Database, objectWorkId: string, known: Known): Quantity[] {
  const {id, work_type_id} = objectWorks;
  const {output_id, object_work_id, created_at, deleted_at} = outputItems;
  const isKnown = among(known, output_id, created_at);
  const type = db.select({work_type_id}).from(objectWorks).where(eq(id, objectWorkId));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, type));
  return db
    .select({qty: outputItems.qty})
    .from(outputItems)
    .where(and(inArray(object_work_id, lines), isKnown, isNull(deleted_at)))
    .all()
    .map(({qty}) => qty);
}

function totalsOfYear(db: Database, known: Known = {}) {
  const {id, work_date, note, total, created_at, deleted_at} = outputs;
  const yearAgo = sql`(select date(max(${work_date}), '-1 year') from ${outputs})`;
  return db
    .select({id, note, total})
    .from(outputs)
    .where(
      and(gte(work_date, yearAgo), isNull(deleted_at), gt(total, 0), among(known, id, created_at)),
    )
    .all();
}
