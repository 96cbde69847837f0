import {and, between, eq, lte, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs} from '#/db/schema/ledger';
import type {Period, ReportLine} from '#/domain';
import {
  customerZone,
  dayFrom,
  groupBy,
  inRoom,
  isAgreedSum,
  isFromEarlier,
  roomInBill,
  roomKey,
  roomNamed,
  workIn,
} from '#/domain';
import {standing} from '#/ledger/trash/versions';

interface Reading {
  objectId: string;
  period: Period;
  /** When the lines were as the books. */
  at: string;
}

/** Comes after all days and moments. */
const LAST = '~';

/** The lines, each in the room in which corrections have put its work since. */
export function inRoomsOfToday<Line extends ReportLine>(
  db: Database,
  lines: readonly Line[],
  reading: Reading,
): readonly Line[] {
  const {from, to} = reading.period;
  const until = (last: string) => ({...reading, period: {from: '', to: last}});
  const inRooms = lines.filter(({zone}) => zone !== undefined);
  const isWork = ({kind}: Line) => kind === 'work';
  const own = inRooms.filter(line => isWork(line) && !isFromEarlier(line));
  const earlier = inRooms.filter(line => isWork(line) && isFromEarlier(line));
  const others = inRooms.filter(line => !isWork(line));
  const moved = new Map([
    ...movedLines(db, own, reading, workIn),
    // What an earlier bill had left out was done before these days, and a price for a room may be for both.
    ...movedLines(db, earlier, until(dayFrom(from, -1)), workIn),
    ...movedLines(db, others, until(to), ({zone}) => roomKey(zone)),
  ]);
  return moved.size === 0 ? lines : lines.map(line => moved.get(line) ?? line);
}

/** A price that is older than the first work of the room that it names is for that; none could be chosen then. */
export function inRoomsBegunSince(
  db: Database,
  lines: readonly ReportLine[],
  {objectId, at}: Omit<Reading, 'period'>,
): readonly ReportLine[] {
  if (!lines.some(line => !line.zone && isAgreedSum(line))) return lines;
  const {note, created_at, deleted_at, object_id} = outputs;
  const works = db
    .select({note, created_at, deleted_at})
    .from(outputs)
    .where(eq(object_id, objectId))
    .all()
    .map(work => ({...work, zone: customerZone(work.note)}));
  const begun = [...groupBy(works, ({zone}) => roomKey(zone)).values()].filter(
    done => done.every(work => work.created_at > at) && done.some(work => !work.deleted_at),
  );
  const rooms = begun.flatMap(([{zone}]) => zone ?? []);
  return lines.map(line => (line.zone ? line : inRoom(line, roomNamed(line.name, rooms))));
}

/** Of two rooms with as much of one work, only the records tell which was which. */
function movedLines<Line extends ReportLine>(
  db: Database,
  lines: readonly Line[],
  reading: Reading,
  placeOf: (work: {source_id?: string; zone?: string}) => string | null,
): ReadonlyMap<Line, Line> {
  if (lines.length === 0) return new Map();
  const works = groupBy(recordedWork(db, reading), placeOf);
  // A price may be older than all work in its room.
  let later: typeof works | undefined;
  const laterWorks = () =>
    (later ??= groupBy(
      recordedWork(db, {...reading, period: {from: '', to: LAST}, at: LAST}),
      placeOf,
    ));

  function roomNow(line: Line): string | undefined {
    const recorded = works.get(placeOf(line)) ?? laterWorks().get(placeOf(line)) ?? [];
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

  const moved = new Map(lines.map(line => [line, {...line, zone: roomNow(line)}]));
  // Two rooms that turned out to be one keep apart what was typed on each.
  const placesIn = (all: Iterable<Line>) => new Set(Array.from(all, placeOf)).size;
  return placesIn(moved.values()) === placesIn(lines) ? moved : new Map();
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
