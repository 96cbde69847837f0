import {and, between, eq, lte, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs} from '#/db/schema/ledger';
import type {Period, ReportLine} from '#/domain';
import {dayFrom, groupBy, isFromEarlier, roomInBill, roomKey, workIn} from '#/domain';
import {standing} from '#/ledger/trash/versions';

interface Reading {
  objectId: string;
  period: Period;
  /** When the lines were as the books. */
  at: string;
}

/** The lines, each in the room in which corrections have put its work since. */
export function inRoomsOfToday<Line extends ReportLine>(
  db: Database,
  lines: readonly Line[],
  reading: Reading,
): readonly Line[] {
  // What an earlier bill had left out was done before these days.
  const before = {from: '', to: dayFrom(reading.period.from, -1)};
  const [own, earlier] = [false, true].map(is => lines.filter(line => isFromEarlier(line) === is));
  const moved = new Map([
    ...movedLines(db, own!, reading),
    ...movedLines(db, earlier!, {...reading, period: before}),
  ]);
  return moved.size === 0 ? lines : lines.map(line => moved.get(line) ?? line);
}

/** Of two rooms with as much of one work, only the records tell which was which. */
function movedLines<Line extends ReportLine>(
  db: Database,
  lines: readonly Line[],
  reading: Reading,
): ReadonlyMap<Line, Line> {
  const inRooms = lines.filter(({kind, zone}) => kind === 'work' && zone !== undefined);
  if (inRooms.length === 0) return new Map();
  const works = groupBy(recordedWork(db, reading), workIn);

  function roomNow(line: Line): string | undefined {
    const recorded = works.get(workIn(line)) ?? [];
    const stood = recorded.filter(({deleted_at: gone}) => gone === null || gone > reading.at);
    // Another device may have corrected it before, and told of it after.
    const own = stood.length > 0 ? stood : recorded;
    // Whatever else was corrected, it is still there.
    if (own.some(({deleted_at}) => deleted_at === null)) return line.zone;
    const rooms = new Map(
      own.flatMap(work => roomsOf(db, work)).map(zone => [roomKey(zone), zone]),
    );
    return rooms.size === 1 && !rooms.has(roomKey(line.zone)) ? [...rooms.values()][0] : line.zone;
  }

  const moved = new Map(inRooms.map(line => [line, {...line, zone: roomNow(line)}]));
  // Two rooms that turned out to be one keep apart what was typed on each.
  const placesIn = (all: Iterable<Line>) => new Set(Array.from(all, workIn)).size;
  return placesIn(moved.values()) === placesIn(inRooms) ? moved : new Map();
}

/** Also what was corrected or deleted since. */
function recordedWork(db: Database, {objectId, period, at}: Reading) {
  const {note, deleted_at} = outputs;
  return db
    .selectDistinct({
      // What stands is the same whatever record it is of.
      id: sql<string>`iif(${deleted_at} is null, '', ${outputs.id})`,
      ...{note, deleted_at, source_id: objectWorks.work_type_id},
    })
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        between(outputs.work_date, period.from, period.to),
        lte(outputItems.created_at, at),
      ),
    )
    .all()
    .map(({note, ...work}) => ({...work, zone: roomInBill(note)}));
}

/** Where the work of a corrected record stands today. */
const roomsOf = (db: Database, {id}: {id: string}): string[] =>
  db
    .select({note: outputs.note})
    .from(outputs)
    .where(isOneOf(outputs.id, standing(db, 'output', [id])))
    .all()
    .map(({note}) => roomInBill(note));
