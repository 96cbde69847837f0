import {and, eq, gt, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {reportLines} from '#/db/schema/records';
import {customerZone, groupBy, NO_ZONE, roomKey, zoneKey, zoneTitles} from '#/domain';
import type {Report} from '#/reports/records/records';
import {workRows} from './period-model';

interface Work {
  source_id?: string | null;
  name: string;
  unit: string;
  price: number;
}

const isListedTwice = (works: readonly Work[]) => {
  const keyOf = ({source_id, name, unit, price}: Work) =>
    [source_id ?? [name, unit].join('\0'), price].join('\0');
  return [...groupBy(works, keyOf).values()].some(alike => alike.length > 1);
};

/**
 * Whether a report is split by zones doesn't travel to the owner's other devices: there its lines tell. One
 * work at one price has several only in a report that is split. Where none could have, it is as a new one.
 */
export function withToldZones(db: Database, report: Report): Report {
  if (report.split_zones !== null) return report;
  const {source_id, name, unit, price_fact, created_at, report_id} = reportLines;
  const works = db
    .select({source_id, name, unit, price: price_fact, at: created_at})
    .from(reportLines)
    .where(
      and(
        eq(report_id, report.id),
        eq(reportLines.kind, 'work'),
        gt(reportLines.qty_fact, 0),
        isNull(reportLines.deleted_at),
      ),
    )
    .all();
  if (works.length === 0) return report;
  const period = {from: report.period_from, to: report.period_to};
  const recorded = () => workRows(db, report.object_id, period, {recordedBy: works[0]!.at});
  return {...report, split_zones: Number(isListedTwice(works) || !isListedTwice(recorded()))};
}

// Nor do the rooms of its lines travel, nor their order. But ids do, and rows arrive by them: so the id of a
// line begins with its place in the report, and goes on with what its room comes to.

const PLACE = 4;
const VERSION_AT = 13;

function markOf(reportId: string, zone: string): string {
  let hash = 0x811c9dc5;
  for (const char of [reportId, zoneKey(zone)].join('\0')) {
    hash = Math.imul(hash ^ char.codePointAt(0)!, 0x01000193);
  }
  return (hash >>> 0).toString(16).padStart(8, '0');
}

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

/** Finds the room that the id of a line tells, among all in which the object ever had work. */
export function zonesByIds(db: Database, {id, object_id}: Pick<Report, 'id' | 'object_id'>) {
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
