import {and, eq, gt, gte, inArray, isNull, notInArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {
  crewInNote,
  customerZone,
  formatDate,
  formatRub,
  isWhole,
  MOST_TIMES,
  mostEver,
  nearestKopeck,
  qtyWithUnit,
  roomKey,
  roomOfPrice,
  roundQty,
  sumKopecks,
  totalQty,
} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {mayBeWhole} from '#/ledger/prices/whole-prices';
import type {WorkVolume} from './norm-material';
import type {NewWork, WorkAhead} from './recorded-work';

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
 * user's own. What is booked along with it counts, too.
 */
export function volumeDoubts(db: Database, along: readonly WorkAhead[] = []) {
  const booked = totalsOfYear(db);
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
      // A room or a flat has its price once, however dear that is.
      const room = roomOfPrice(name);
      if (room)
        return pricedAgain(db, customerZone(work.note) ?? room, {object_work_id, name, unit, qty});
      if (isWhole(name) && qty <= 1) return [];
      // The booking refuses it with its reason.
      if (!isWithinLimit(worth)) return [];
      const volume = `«${name}»: ${qtyWithUnit(qty, unit)}`;
      // A contract may have brought more.
      if (worth > MOST_TIMES * best)
        return `${volume} на ${formatRub(worth)}, а обычно за раз не больше ${formatRub(best)}.`;
      // «Шестнадцать» is heard as «шестьдесят», and cheap work hides it among the dear.
      const most = worth > best ? mostEver(volumesOf(db, object_work_id)) : qty;
      if (qty <= MOST_TIMES * most) return [];
      return `${volume}, а больше ${qtyWithUnit(most, unit)} за раз ещё не выходило.`;
    });
  };
}

/** A price for all of a room that its object has already, perhaps as part of the contract. */
function pricedAgain(
  db: Database,
  room: string,
  {object_work_id: id, name, unit, qty}: WorkVolume & Record<'name' | 'unit', string>,
): string[] {
  const {output_id, object_work_id, deleted_at, amount} = outputItems;
  const records = db
    .select({qty: outputItems.qty, amount, day: outputs.work_date, note: outputs.note})
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, output_id))
    .where(and(eq(object_work_id, id), isNull(deleted_at)))
    .orderBy(outputs.work_date)
    .all()
    .filter(({note}) => roomKey(customerZone(note)) === roomKey(room));
  const [last, all] = [records.at(-1), roundQty(totalQty(records) + qty)];
  if (!last || all <= 1) return [];
  const sum = formatRub(sumKopecks(records.map(record => record.amount)));
  return [
    `«${name}»: за эту комнату уже записано ${sum} ${formatDate(last.day)}, вместе выйдет ${qtyWithUnit(all, unit)}.`,
  ];
}

/** How much of the work each record has, on whichever object. */
function volumesOf(db: Database, objectWorkId: string): Quantity[] {
  const {id, work_type_id} = objectWorks;
  const {object_work_id, deleted_at} = outputItems;
  const type = db.select({work_type_id}).from(objectWorks).where(eq(id, objectWorkId));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, type));
  return db
    .select({qty: outputItems.qty})
    .from(outputItems)
    .where(and(inArray(object_work_id, lines), isNull(deleted_at)))
    .all()
    .map(({qty}) => qty);
}

/** Of prices for whole rooms: a contract that is entered at once is no day's work. */
function agreedRecords(db: Database) {
  const {object_work_id, output_id, qty} = outputItems;
  const whole = db
    .select({id: objectWorks.id})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(mayBeWhole(workTypes.name));
  return db
    .select({id: output_id})
    .from(outputItems)
    .where(and(inArray(object_work_id, whole), eq(qty, 1)));
}

function totalsOfYear(db: Database) {
  const {id, work_date, note, total, deleted_at} = outputs;
  const yearAgo = sql`(select date(max(${work_date}), '-1 year') from ${outputs})`;
  return db
    .select({id, note, total})
    .from(outputs)
    .where(
      and(
        ...[gte(work_date, yearAgo), isNull(deleted_at), gt(total, 0)],
        notInArray(id, agreedRecords(db)),
      ),
    )
    .all();
}
