import type {Database} from '#/db/database';
import type {ReportLine} from '#/domain';
import {
  coveredByOwnLines,
  customerZone,
  isFromEarlier,
  isWithin,
  lineTitle,
  NO_ZONE,
  roomKey,
} from '#/domain';
import {workTypes} from '#/ledger/output/norm-material';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {sentPeriods} from '#/reports/records/records';
import {storedLines} from './draft-lines';

/**
 * A day of the bill that charges the work of this record: its own, or one of a later bill where that of its day has
 * left it out. Null while none does.
 */
export function billedOn(db: Database, outputId: string): string | null {
  const record = getOutputForEdit(db, outputId);
  if (!record) return null;
  const {object_id, work_date: day, note} = record.output;
  const sent = sentPeriods(db, object_id);
  const ofDay = sent.find(bill => isWithin(day, bill));
  const lines = storedLines(db, ofDay?.id);
  if (coveredByOwnLines(lines).length > 0) return day;
  const types = new Set(workTypes(db, record.items).values());
  const room = roomKey(customerZone(note) ?? NO_ZONE);
  const isOfRecord = ({kind, source_id, zone}: ReportLine) =>
    kind === 'work' && types.has(source_id ?? '') && (!zone || roomKey(zone) === room);
  const own = lines.filter(isOfRecord);
  if (own.length === 0 || own.some(line => line.qty_billed > 0)) return day;
  // Older bills have a charge of that name.
  const isCharged = (line: ReportLine) =>
    line.kind === 'extra'
      ? own.some(left => lineTitle(left) === line.name)
      : isFromEarlier(line) && isOfRecord(line);
  const later = sent.find(({id, from}) => from > day && storedLines(db, id).some(isCharged));
  return later?.from ?? null;
}
