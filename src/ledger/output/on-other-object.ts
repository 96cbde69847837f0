import {and, eq, isNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {crewInNote, dayInWords, inLine, qtyWithUnit, roomKey, volumesKey} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {jobsAnswered} from '#/ledger/jobs/jobs';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {WorkVolume} from './norm-material';
import {workTypes} from './norm-material';
import {outputDetails} from './outputs';
import type {NewWork} from './recorded-work';
import {isOtherRoom} from './same-room';

function volumes(db: Database, items: readonly WorkVolume[]): string {
  const typeOf = workTypes(db, items);
  return volumesKey(items.map(line => [typeOf.get(line.object_work_id) ?? '', line.qty]));
}

/**
 * The day's work as it stands on another object: whoever notices there that it was the wrong one often enters it anew.
 * One work without a room may well be done on two objects, and who tells of both in one breath means both.
 */
export function onOtherObject(
  db: Database,
  {
    object_id,
    work_date,
    note,
    items,
    said_at,
    left_out = [],
  }: Pick<NewWork, 'object_id' | 'work_date' | 'note' | 'items' | 'said_at' | 'left_out'>,
): {id: string; text: string; advice: string} | null {
  if (items.length === 0 || (items.length === 1 && !roomKey(note))) return null;
  const {object_id: place, deleted_at} = outputs;
  const ofDay = db
    .select()
    .from(outputs)
    .where(and(eq(outputs.work_date, work_date), ne(place, object_id), isNull(deleted_at)))
    .all()
    .filter(other => !crewInNote(other.note) && !isOtherRoom(other.note, note))
    .filter(({id}) => !left_out.includes(id));
  const jobs = jobsAnswered(db, ofDay);
  const isToldBeside = ({llm_raw}: (typeof ofDay)[number]) =>
    jobs.get(llm_raw)?.some(({created_at}) => created_at === said_at) ?? false;
  const detailsOf = outputDetails(
    db,
    ofDay.map(({id}) => id),
  );
  const here = volumes(db, items);
  const found = ofDay.find(
    other => volumes(db, detailsOf(other.id).items) === here && !isToldBeside(other),
  );
  if (!found) return null;
  const {id, object_id: there} = found;
  const head = inLine(placeName(objectNames(db), there), dayInWords(work_date), found.note);
  const works = detailsOf(id).items.map(
    ({name, qty, unit}) => `${name}: ${qtyWithUnit(qty, unit)}`,
  );
  const isCrews = [there, object_id].some(one => isBrigadeObject(db, one));
  return {
    id,
    text: [head, ...works].join('\n'),
    // No record goes over to a crew object or away from it.
    advice: `Если объект там выбран по ошибке, ${isCrews ? 'удалите ту запись и проведите эту' : 'откройте ту запись и смените его'}.`,
  };
}
