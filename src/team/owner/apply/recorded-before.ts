import type {Database} from '#/db/database';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {recordedWork} from '#/ledger/output/recorded-work';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {crewNote, priceLineOf} from './booking';
import {idsOf} from './id-budget';
import {genOf, workLines} from './request-terms';

/**
 * What stands in the books already of the work that a crew has sent: an old phone may send a day that was
 * entered anew on the next one, and the owner may have entered it himself.
 */
export function recordedBefore(db: Database, request: OwnerRequest): RecordedWork | null {
  const {id, kind, object_id, date} = request;
  if (kind !== 'work' || !object_id || !date) return null;
  const items = workLines(request).map(line => ({
    object_work_id: priceLineOf(db, object_id, line),
    qty: line.qty,
  }));
  return recordedWork(db, {
    ...{object_id, work_date: date, note: crewNote(request), items, writeoffs: []},
    // Another device of the owner's may have booked this very request.
    left_out: idsOf({id, gen: genOf(request)}),
  });
}
