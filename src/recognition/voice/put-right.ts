import {and, eq, inArray, isNotNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {outputs, writeoffs} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {Quantity} from '#/domain';
import {OBJECT_STATUSES, sitesCalled, totalQty} from '#/domain';
import {isUndoAsked, UNDO_ASKED} from '#/ledger/crews/record-status';
import {capturedOn} from '#/ledger/jobs/jobs';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {listObjects} from '#/ledger/objects/objects';
import {standing} from '#/ledger/trash/versions';
import {sameData} from '#/ui/hooks/query-runs';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import {isBeingDeleted} from '#/ui/undo/pending-delete';
import type {VoiceConfirmDraft, VoiceLine} from './draft';
import {included} from './draft';
import {withWorks} from './followed-writeoffs';
import type {Telling, ToldLine, ToldSoFar} from './told-so-far';
import {
  cardOf,
  correctedQty,
  everywhere,
  isSameRoom,
  namesNothing,
  namesPrice,
  toldSoFar,
} from './told-so-far';

/** The works and the material of the records, by their line in the price list or their card. */
const bookedIn = (db: Database, records: readonly string[]): {card: string; qty: Quantity}[] =>
  db.all(sql`
    SELECT object_work_id AS card, qty FROM output_items WHERE ${isOneOf(sql`output_id`, records)}
    UNION ALL
    SELECT material_id, qty FROM writeoffs WHERE ${isOneOf(sql`output_id`, records)}`);

/** «Не обои, а покраска»: who has put that right in the record has the painting there, and none to book any more. */
export function withoutPutRight(db: Database, draft: VoiceConfirmDraft): VoiceConfirmDraft {
  const told = [...draft.items, ...draft.writeoffs];
  const records = told.flatMap(({corrects}) => corrects?.record ?? []);
  if (records.length === 0) return draft;
  const before = new Set(bookedIn(db, records).map(({card}) => card));
  const added = bookedIn(db, standing(db, 'output', records)).filter(({card}) => !before.has(card));
  const asBooked = <Line extends VoiceLine>(line: Line, meant: string | null): Line => {
    const told = readQty(line.qty).value || null;
    const isThere = added.some(({card, qty}) => card === meant && qty === (told ?? qty));
    return line.include && isThere ? {...line, include: false, isRecorded: true} : line;
  };
  const items = draft.items.map(line => asBooked(line, line.work_match));
  const writeoffs = draft.writeoffs.map(line => asBooked(line, line.material_id));
  return withWorks(db, {...draft, writeoffs}, items);
}

const isLeftToOwner = (db: Database, record: string): boolean =>
  isUndoAsked(db, 'outputs', record) || isUndoAsked(db, 'writeoffs', record);

/** He went to its record and has saved or deleted it or asked its owner for it, or says that it is right. */
export function isCorrected(db: Database, {isRecorded = false, corrects}: VoiceLine): boolean {
  const {record} = corrects ?? {};
  if (isRecorded || !record) return isRecorded;
  // An edit puts another record in the place of the old one.
  const isGone = (table: typeof outputs | typeof writeoffs) =>
    hasAny(db, table, and(eq(table.id, record), isNotNull(table.deleted_at)));
  return (
    isBeingDeleted(record) || isGone(writeoffs) || isGone(outputs) || isLeftToOwner(db, record)
  );
}

/** What has become of the correction; null while it waits. */
export function outcomeOf(db: Database, line: VoiceLine): string | null {
  const {isRecorded, corrects} = line;
  if (!isCorrected(db, line)) return null;
  if (corrects?.isLeft) return 'Запись осталась как есть.';
  return !isRecorded && isLeftToOwner(db, corrects?.record ?? '') ? UNDO_ASKED : 'Исправлено.';
}

/** Whoever came back without saving has corrected nothing, whatever is saved there later. */
export function backAgain<Line extends ToldLine>(
  db: Database,
  telling: Telling,
  lines: readonly Line[],
): Line[] {
  return lines.map(line => {
    if (line.corrects && isBookedRight(db, telling, line)) return {...line, isRecorded: true};
    const {record, ...corrects} = line.corrects ?? {};
    if (!record || line.isRecorded || isLeftToOwner(db, record)) return line;
    const qty = takenOut(db, telling, line);
    if (qty > 0) return {...line, corrects: undefined, include: true, qty: qtyToInput(qty)};
    return isCorrected(db, line) && !isLeft(db, telling, line) ? line : {...line, corrects};
  });
}

type Placed = Pick<ToldSoFar, 'object_id' | 'room' | 'day'>;

/** Tells what stands on the object or on the day that he says was wrong, or not in the room that he says was right. */
export function atWrongPlace(db: Database, {result}: Telling, {corrects, room: right}: ToldLine) {
  const {room, day} = corrects ?? {};
  const [site, ...others] = sitesCalled(result.site, listObjects(db, OBJECT_STATUSES));
  const isElsewhere = (id: string) => others.length === 0 && site !== undefined && site.id !== id;
  const isOtherRoom = (one: Placed) =>
    right ? !isSameRoom(one.room, right) : isSameRoom(one.room, room);
  return (one: Placed): boolean =>
    isElsewhere(one.object_id) || Boolean(room && isOtherRoom(one)) || one.day === day;
}

function placeOf(db: Database, record: string): Placed | null {
  const output = findRow(db, outputs, record);
  return output ? {object_id: output.object_id, room: output.note, day: output.work_date} : null;
}

/** How much was taken out of a record at the wrong place and hasn't come to the right one: he goes on with that. */
function takenOut(db: Database, telling: Telling, line: ToldLine): Quantity {
  const {record = ''} = line.corrects ?? {};
  const place = placeOf(db, record);
  const isWrong = atWrongPlace(db, telling, line);
  const [before, now] = [[record], recordedNow(db, record)].map(ids => qtyIn(db, ids, line));
  if (!place || !isWrong(place) || !before || now) return 0;
  const qty = correctedQty(line) || before;
  const hasCome = toldSoFar(db, telling, line).some(
    one => one.told_at > telling.job.created_at && one.qty === qty && !isWrong(one),
  );
  return hasCome ? 0 : qty;
}

/** Work that was taken out of a wrong record was done on its day and in its room, unless he has named others. */
export function asOfRecord(
  db: Database,
  {job}: Telling,
  told: VoiceConfirmDraft,
  draft: VoiceConfirmDraft,
): VoiceConfirmDraft {
  const places = included(draft.items).map(({key}) => {
    const {record = '', ...wrong} = told.items.find(line => line.key === key)?.corrects ?? {};
    const place = placeOf(db, record);
    return {day: wrong.day ? null : place?.day, room: wrong.room ? null : place?.room};
  });
  const common = (key: 'day' | 'room') => {
    const [first, ...others] = new Set(places.map(place => place[key]));
    return others.length === 0 ? first : null;
  };
  const isNamed = draft.date !== capturedOn(job);
  return {
    ...draft,
    date: (!isNamed && common('day')) || draft.date,
    note: draft.note || common('room') || '',
  };
}

/** What he corrects waited as a draft then, and was booked since with the right figure in the place of another. */
function isBookedRight(db: Database, telling: Telling, line: ToldLine): boolean {
  const {result_json, created_at} = llmJobs;
  const toldAt = telling.job.created_at;
  const right = correctedQty(line);
  const cards = everywhere(db, cardOf(line));
  const isWrong = atWrongPlace(db, telling, line);
  const isRight = (one: ToldSoFar) => one.told_at > toldAt && one.qty === right && !isWrong(one);
  const ids = toldSoFar(db, telling, line)
    .filter(isRight)
    .map(({id}) => id);
  const earlier = db.select({result_json}).from(llmJobs).where(lt(created_at, toldAt));
  const isTold = (card: string | null, qty: Quantity) =>
    qty === right && cards.includes(card ?? '');
  return db
    .select({llm_raw: outputs.llm_raw})
    .from(outputs)
    .where(and(isOneOf(outputs.id, ids), inArray(outputs.llm_raw, earlier)))
    .all()
    .map(toldWorks)
    .some(
      ({items, writeoffs}) =>
        !items.some(one => isTold(one.work_match, one.qty)) &&
        !writeoffs.some(one => isTold(one.material_match, one.qty)),
    );
}

/** What edits have made of the record, unless it is just being deleted. */
export const recordedNow = (db: Database, record: string): string[] =>
  (['output', 'writeoff'] as const)
    .flatMap(kind => standing(db, kind, [record]))
    .filter(id => !isBeingDeleted(id));

const qtyIn = (db: Database, records: readonly string[], line: ToldLine): Quantity =>
  totalQty(bookedIn(db, records).filter(({card}) => everywhere(db, cardOf(line)).includes(card)));

/**
 * The record that he went to has kept the figure, the object, the room or the day that he says was wrong; or he spoke of
 * the metres of a room, and another work there still has the old ones.
 */
function isLeft(db: Database, telling: Telling, line: ToldLine): boolean {
  const {record = ''} = line.corrects ?? {};
  const mended = placeOf(db, record);
  const now = recordedNow(db, record);
  const isWrong = atWrongPlace(db, telling, line);
  const isOfRoom = !cardOf(line) && !namesNothing(line);
  // Saved as it opened, it has nothing of what he has said.
  const [before, said] = [qtyIn(db, [record], line), correctedQty(line)];
  const isKept = said > 0 ? said !== before : now.every(id => sameData(placeOf(db, id), mended));
  if (before > 0 && isKept && !namesPrice(line) && qtyIn(db, now, line) === before) return true;
  return toldSoFar(db, telling, line).some(one => {
    const isBeside =
      isOfRoom && one.object_id === mended?.object_id && isSameRoom(one.room, mended.room);
    return isBeside || (isWrong(one) && now.includes(one.id));
  });
}
