import type {Database} from '#/db/database';
import {
  asLeftOut,
  chargedOf,
  chargesOfRoom,
  coveredByOwnLines,
  customerZone,
  isWithin,
  listedRoom,
  workIn,
} from '#/domain';
import {workTypes} from '#/ledger/output/norm-material';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {billsInForce} from './billing';
import {pricesOfRooms} from './room-prices';
import {linesInRooms} from './stored-lines';

/**
 * A day of the bill that charges the work of this record, or this one of its works: its own, or one of a later bill
 * where that of its day has left it out. Null while none does, and where the price of its room stands for it whatever it
 * becomes.
 */
export function billedOn(db: Database, outputId: string, workTypeId?: string): string | null {
  const record = getOutputForEdit(db, outputId);
  if (!record) return null;
  const {object_id, work_date: day, note} = record.output;
  const sent = billsInForce(db, object_id);
  const ofDay = sent.find(bill => isWithin(day, bill));
  const lines = ofDay ? linesInRooms(db, object_id, ofDay) : [];
  const types = new Set(workTypeId ? [workTypeId] : workTypes(db, record.items).values());
  const zone = listedRoom(lines, note);
  const works = new Set([...types].map(source_id => workIn({source_id, zone})));
  const own = lines.filter(line => line.kind === 'work' && works.has(workIn(line)));
  const isBilled = own.some(line => line.qty_billed > 0);
  const pricesOfRoom = chargesOfRoom(pricesOfRooms(db, object_id), {zone: customerZone(note)});
  if (!isBilled && pricesOfRoom.length > 0) return null;
  const isCovered = coveredByOwnLines(lines);
  if (own.length === 0 || isBilled || own.some(isCovered)) return day;
  const left = own.map(asLeftOut);
  const later = sent
    .filter(({from}) => from > day)
    .find(bill => {
      const {rest} = chargedOf(left, linesInRooms(db, object_id, bill));
      return rest.some((qty, i) => qty < left[i]!.qty_billed);
    });
  return later?.from ?? null;
}
