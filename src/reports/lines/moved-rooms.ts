import {and, between, eq, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs} from '#/db/schema/ledger';
import type {Period, ReportLine} from '#/domain';
import {customerZone, groupBy, NO_ZONE, placeKey, roomKey} from '#/domain';
import {standing} from '#/ledger/trash/versions';

type Place = Pick<ReportLine, 'source_id' | 'zone'>;

export const workIn = ({source_id, zone}: Place) => [source_id, roomKey(zone)].join('\0');

interface Reading {
  objectId: string;
  period: Period;
  /** When the lines were as the books. */
  at: string;
}

/**
 * The lines, each in the room in which corrections have put its work since: of two rooms with as much of one
 * work, only the records tell which was which.
 */
export function inRoomsOfToday<Line extends ReportLine>(
  db: Database,
  lines: readonly Line[],
  reading: Reading,
): readonly Line[] {
  const isInRoom = ({kind, zone}: Line) => kind === 'work' && zone !== undefined;
  if (!lines.some(isInRoom)) return lines;
  const works = groupBy(recordedWork(db, reading), workIn);

  function roomNow(line: Line): string | undefined {
    const recorded = works.get(workIn(line)) ?? [];
    const stood = recorded.filter(({deleted_at: gone}) => gone === null || gone > reading.at);
    // Another device may have corrected it before, and told of it after.
    const own = stood.length > 0 ? stood : recorded;
    const rooms = new Map(
      own.flatMap(work => roomsOf(db, work)).map(zone => [roomKey(zone), zone]),
    );
    return rooms.size === 1 && !rooms.has(roomKey(line.zone)) ? [...rooms.values()][0] : line.zone;
  }

  const moved = lines.map(line => (isInRoom(line) ? {...line, zone: roomNow(line)} : line));
  // Two rooms that turned out to be one keep apart what was typed on each.
  const placesIn = (all: readonly Line[]) => new Set(all.map(placeKey)).size;
  return placesIn(moved) === placesIn(lines) ? moved : lines;
}

interface RecordedWork extends Place {
  id: string;
  zone: string;
  deleted_at: string | null;
}

export const roomOf = (note: string | null | undefined) => customerZone(note) ?? NO_ZONE;

/** Also what was corrected or deleted since. */
function recordedWork(db: Database, {objectId, period, at}: Reading): RecordedWork[] {
  const {id, note, deleted_at} = outputs;
  return db
    .select({id, note, deleted_at, source_id: objectWorks.work_type_id})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        between(outputs.work_date, period.from, period.to),
        lte(outputItems.created_at, at),
      ),
    )
    .all()
    .map(({note, ...work}) => ({...work, zone: roomOf(note)}));
}

/** Where the work of the record stands today. */
function roomsOf(db: Database, {id, zone, deleted_at}: RecordedWork): string[] {
  if (deleted_at === null) return [zone];
  return db
    .select({note: outputs.note})
    .from(outputs)
    .where(isOneOf(outputs.id, standing(db, 'output', [id])))
    .all()
    .map(({note}) => roomOf(note));
}
