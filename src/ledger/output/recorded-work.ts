import type {SQL} from 'drizzle-orm';
import {and, eq, gt, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import type {Money, Quantity, RepeatedEntry} from '#/domain';
import {dayInWords, formatRub, isAboutSame, normalizeName, qtyWithUnit, sumKopecks} from '#/domain';
import {summedQty} from './corrected-material';
import type {WorkVolume} from './norm-material';
import type {Output, OutputInput, OutputMaterial} from './outputs';
import {outputDetails} from './outputs';

export interface NewWork extends Pick<OutputInput, 'object_id' | 'work_date' | 'note'> {
  items: readonly WorkVolume[];
  writeoffs: readonly OutputMaterial[];
  /** When it was dictated: what came into the books later, the user hadn't seen there. */
  said_at?: string;
}

/** What stands in the books already of the work that is to be entered. */
export interface RecordedWork {
  /** The record, or the first of several. */
  id: string;
  total: Money;
  /** Names the lines that stand there. */
  text: string;
  /** Those lines of the price list. */
  works: ReadonlySet<string>;
  materials: ReadonlySet<string>;
}

/** A dictation names no room, and may repeat what was typed for one. */
function isOtherRoom(recorded: NewWork['note'], entered: NewWork['note']): boolean {
  const [one, other] = [recorded, entered].map(note => normalizeName(note ?? ''));
  return Boolean(one && other) && one !== other;
}

const volumes = (lines: readonly WorkVolume[]) =>
  summedQty(lines.map(line => [line.object_work_id, line.qty]));

const amounts = (lines: readonly OutputMaterial[]) =>
  summedQty(lines.map(line => [line.material_id, line.qty]));

type Sums = ReadonlyMap<string, Quantity>;

const isEqual = (one: Quantity, other: Quantity) => one === other;

const inBoth = (one: Sums, other: Sums, isSame = isEqual) =>
  new Set([...one].flatMap(([id, qty]) => (isSame(qty, other.get(id) ?? 0) ? id : [])));

const isSame = (one: Sums, other: Sums) =>
  one.size === other.size && inBoth(one, other).size === one.size;

/**
 * Two tellings of a day are one where the longer has every work of the shorter, and one of them with about its
 * volume: the others may have grown by the evening. Of what came into the books after a dictation, one work is
 * enough: the user hadn't seen it there. That may stand under another day, where only all works with their very
 * volumes count, as days are much alike.
 */
export function recordedWork(
  db: Database,
  {object_id, work_date, note, items, writeoffs, said_at}: NewWork,
): RecordedWork | null {
  const mayHold = or(
    eq(outputs.work_date, work_date),
    said_at ? gt(outputs.created_at, said_at) : undefined,
  );
  const [records, detailsOf] = liveOutputs(db, and(eq(outputs.object_id, object_id), mayHold));
  const entered = volumes(items);
  const found = records.flatMap(record => {
    const details = detailsOf(record.id);
    const recorded = volumes(details.items);
    const isOfDay = record.work_date === work_date;
    const isAlike = isOfDay ? isAboutSame : isEqual;
    const works = inBoth(recorded, entered, isAlike);
    const shared = isOfDay ? inBoth(recorded, entered, (_, here) => here > 0) : works;
    const isUnseen = said_at !== undefined && record.created_at > said_at;
    const least = isOfDay && isUnseen ? 1 : Math.min(recorded.size, entered.size);
    if (isOtherRoom(record.note, note) || works.size === 0 || shared.size < least) return [];
    const [used, taken] = [amounts(details.writeoffs), amounts(writeoffs)];
    const materials = inBoth(used, taken, isAlike);
    const done = details.items.filter(line => shared.has(line.object_work_id));
    const total = sumKopecks(done.map(({amount}) => amount));
    const head = [dayInWords(record.work_date), record.note, total > 0 && formatRub(total)];
    const lines = [
      ...done.map(line => inWords(line, line.object_work_id, recorded, entered)),
      ...details.writeoffs
        .filter(line => materials.has(line.material_id))
        .map(line => inWords(line, line.material_id, used, taken)),
    ];
    const text = [head.filter(Boolean).join(' · '), ...new Set(lines)].join('\n');
    return {id: record.id, total: record.total, text, works, materials};
  });
  const [first] = found;
  if (!first) return null;
  return {
    id: first.id,
    total: first.total,
    text: found.map(({text}) => text).join('\n\n'),
    works: new Set(found.flatMap(({works}) => [...works])),
    materials: new Set(found.flatMap(({materials}) => [...materials])),
  };
}

function inWords(
  {name, unit}: Record<'name' | 'unit', string>,
  id: string,
  ...sums: [recorded: Sums, entered: Sums]
): string {
  const [there, here] = sums.map(sum => qtyWithUnit(sum.get(id)!, unit));
  return there === here ? `${name}: ${there}` : `${name}: записано ${there}, здесь ${here}`;
}

/** Work that stands in the books several times alike: no device asks about what another one is entering. */
export function repeatedWork(db: Database): RepeatedEntry[] {
  const {object_id, work_date, total} = outputs;
  const alike = sql`(${object_id}, ${work_date}, ${total}) in (
    select object_id, work_date, total from outputs
    where deleted_at is null group by 1, 2, 3 having count(*) > 1)`;
  const [records, detailsOf] = liveOutputs(db, alike);
  const same: (Output & {volumes: Sums; times: number})[] = [];
  for (const output of records) {
    const entered = volumes(detailsOf(output.id).items);
    const first = same.find(
      known =>
        known.object_id === output.object_id &&
        known.work_date === output.work_date &&
        !isOtherRoom(known.note, output.note) &&
        isSame(known.volumes, entered),
    );
    if (first) Object.assign(first, {id: output.id, times: first.times + 1});
    else same.push({...output, volumes: entered, times: 1});
  }
  return same
    .filter(({times}) => times > 1)
    .map(({id, object_id, work_date: date, total: amount, times}) => {
      const target = {screen: 'output', id, object_id} as const;
      return {name: 'Выработка', date, object_id, amount, times, target};
    });
}

function liveOutputs(db: Database, which: SQL | undefined) {
  const records = db
    .select()
    .from(outputs)
    .where(and(which, isNull(outputs.deleted_at)))
    .orderBy(outputs.created_at)
    .all();
  const detailsOf = outputDetails(
    db,
    records.map(({id}) => id),
  );
  return [records, detailsOf] as const;
}
