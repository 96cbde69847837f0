import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {customerZone, NO_ZONE, roomKey, zoneKey, zoneTitles} from '#/domain';
import {shortHash} from '#/domain/short-hash';

// The rooms of a report's lines don't travel to the owner's other devices, nor does their order. But ids do, and rows
// arrive by them: so the id of a line begins with its place in the report, and goes on with what its room comes to.

const PLACE = 4;
const VERSION_AT = 13;

const markOf = (reportId: string, zone: string): string =>
  shortHash([reportId, zoneKey(zone)].join('\0'));

const markIn = (lineId: string) => lineId.slice(0, VERSION_AT).replace('-', '').slice(PLACE);

/** A new id as that of a line of the report. */
export function lineId(
  id: string,
  reportId: string,
  {place, zone}: {place: number; zone: string | undefined},
): string {
  const mark = zone ? markOf(reportId, zone) : markIn(id);
  const beginning = place.toString(16).padStart(PLACE, '0').slice(-PLACE) + mark;
  return `${beginning.slice(0, 8)}-${beginning.slice(8)}${id.slice(VERSION_AT)}`;
}

export const tellsRoom = (lineId: string, reportId: string, zone: string): boolean =>
  markIn(lineId) === markOf(reportId, zone);

/** Finds the room that the id of a line tells, among all in which the object ever had work. */
export function zonesByIds(db: Database, {id, object_id}: {id: string; object_id: string}) {
  const notes = db
    .select({note: outputs.note})
    .from(outputs)
    .where(eq(outputs.object_id, object_id))
    .all();
  const spelt = new Set([NO_ZONE, ...notes.flatMap(({note}) => customerZone(note) ?? [])]);
  const titles = zoneTitles(notes.map(({note}) => ({zone: customerZone(note)})));
  const zones = new Map(
    [...spelt].map(zone => [markOf(id, zone), titles.get(roomKey(zone)!) ?? zone]),
  );
  return (line: string) => zones.get(markIn(line));
}
