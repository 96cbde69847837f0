import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputItems, outputs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {dayInWords, formatRub, normalizeName, qtyWithUnit} from '#/domain';
import {summedQty} from './corrected-material';
import type {WorkVolume} from './norm-material';
import type {Output, OutputInput} from './outputs';
import {getOutputDetails} from './outputs';

export interface NewWork extends Pick<OutputInput, 'object_id' | 'work_date' | 'note'> {
  items: readonly WorkVolume[];
}

/** A dictation names no room, and may repeat what was typed for one. */
function isOtherRoom(recorded: NewWork['note'], entered: NewWork['note']): boolean {
  const [one, other] = [recorded, entered].map(note => normalizeName(note ?? ''));
  return Boolean(one && other) && one !== other;
}

const volumes = (items: readonly WorkVolume[]) =>
  summedQty(items.map(line => [line.object_work_id, line.qty]));

function isSame(one: ReadonlyMap<string, Quantity>, other: ReadonlyMap<string, Quantity>) {
  return one.size === other.size && [...one].every(([work, qty]) => other.get(work) === qty);
}

/** The output that already says all of the new one and nothing else, with a text that names it. */
export function recordedWork(
  db: Database,
  {object_id, work_date, note, items}: NewWork,
): {id: string; text: string} | null {
  const ofDay = and(eq(outputs.object_id, object_id), eq(outputs.work_date, work_date));
  const recorded = db
    .select()
    .from(outputs)
    .where(and(ofDay, isNull(outputs.deleted_at)))
    .orderBy(outputs.created_at)
    .all();
  const entered = volumes(items);
  const found = recorded.find(output => {
    if (isOtherRoom(output.note, note)) return false;
    const isOwn = and(eq(outputItems.output_id, output.id), isNull(outputItems.deleted_at));
    return isSame(entered, volumes(db.select().from(outputItems).where(isOwn).all()));
  });
  return found ? {id: found.id, text: textOf(db, found)} : null;
}

function textOf(db: Database, {id, work_date, note, total}: Output): string {
  const head = [dayInWords(work_date), note, total > 0 && formatRub(total)];
  const works = getOutputDetails(db, id).items.map(
    ({name, qty, unit}) => `${name}: ${qtyWithUnit(qty, unit)}`,
  );
  return [head.filter(Boolean).join(' · '), ...works].join('\n');
}
