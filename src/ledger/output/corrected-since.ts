/*
 * Looks up how the records of one object stood at an earlier moment and works out what a later
 * correction took away. The deleted rows are read once, when correctedSince is called, and the
 * function it returns then answers for one record at a time. It gives undefined for a record that
 * was not corrected, and takenBack accepts that as `once` and answers with empty lists.
 */
import {and, eq, gt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {groupBy, roundQty, totalQty} from '#/domain';
import {ancestors} from '#/ledger/trash/versions';
import type {Output, OutputDetails} from './outputs';
import {outputDetails} from './outputs';
import {isOtherRoom} from './same-room';

type Detailed = Output & OutputDetails;

/** The records as they stood at that moment, where he has corrected them since. */
export function correctedSince(
  db: Database,
  records: readonly Output[],
  object_id: string,
  moment: string,
): (record: Pick<Output, 'id' | 'created_at' | 'note'>) => Detailed | undefined {
  // The earliest deletion comes first, so `find` stops at the version still live at that moment:
  // of versions deleted at 10:00 and 11:00, a moment of 9:00 gets the one of 10:00.
  const gone = db
    .select()
    .from(outputs)
    .where(and(eq(outputs.object_id, object_id), gt(outputs.deleted_at, moment)))
    .orderBy(outputs.deleted_at)
    .all();
  if (gone.length === 0) return () => undefined;
  const idsOf = (some: readonly Output[]) => some.map(({id}) => id);
  const versions = ancestors(db, 'output', idsOf(records));
  const detailsOf = outputDetails(db, idsOf(gone), {areGone: true});
  return ({id, created_at, note}) => {
    const isIt = (old: Output) => versions.get(id)?.has(old.id) && old.created_at === created_at;
    // Rooms that were told together may have been corrected at one moment.
    const once = gone.find(old => isIt(old) && !isOtherRoom(old.note, note));
    return once && {...once, ...detailsOf(once.id)};
  };
}

/** What the record had `once` and has no more. */
export function takenBack(once: OutputDetails | undefined, now: OutputDetails): OutputDetails {
  if (!once) return {items: [], writeoffs: []};
  return {
    items: beyond(once.items, now.items, line => line.object_work_id),
    writeoffs: beyond(once.writeoffs, now.writeoffs, line => line.material_id),
  };
}

function beyond<Line extends {qty: Quantity}>(
  once: readonly Line[],
  now: readonly Line[],
  idOf: (line: Line) => string,
): Line[] {
  return [...groupBy(once, idOf)].flatMap(([id, same]) => {
    // Sums are compared, since one id may stand on several lines: 2 and 3 before against 4 now
    // gives 1. What stayed or grew is dropped.
    const qty = roundQty(totalQty(same) - totalQty(now.filter(line => idOf(line) === id)));
    return qty > 0 ? {...same[0], qty} : [];
  });
}
