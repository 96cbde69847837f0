import {and, count, eq, gt, inArray, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {outputItems, outputs} from '#/db/schema/ledger';
import {unindexed} from '#/db/unindexed';
import type {Money, Quantity, RepeatedEntry} from '#/domain';
import {
  crewInNote,
  customerZone,
  dayInWords,
  formatRub,
  groupBy,
  isAboutSame,
  localDay,
  qtyWithUnit,
  roundQty,
  sumKopecks,
  zoneKey,
} from '#/domain';
import {standing} from '#/ledger/trash/versions';
import {summedQty} from './corrected-material';
import type {WorkVolume} from './norm-material';
import type {Output, OutputInput, OutputMaterial} from './outputs';
import {outputDetails} from './outputs';

type Sums = ReadonlyMap<string, Quantity>;

export interface NewWork extends Pick<OutputInput, 'object_id' | 'work_date' | 'note'> {
  items: readonly WorkVolume[];
  writeoffs: readonly OutputMaterial[];
  /** When it was dictated: what came into the books later, the user hadn't seen there. */
  said_at?: string;
  /** Records that it holds nothing of any more. */
  left_out?: readonly string[];
}

/** What stands in the books already of the work that is to be entered. */
export interface RecordedWork {
  records: readonly string[];
  /** Of the first record. */
  total: Money;
  /** Names the lines that stand there. */
  text: string;
  /** How much of each of those lines is new. */
  works: Sums;
  materials: Sums;
  /** Names those works of which some is new. */
  growth: readonly string[];
}

/** A dictation names no room, and may repeat what was typed for one; the owner may enter a crew's work himself. */
function isOtherRoom(recorded: NewWork['note'], entered: NewWork['note']): boolean {
  const notes = [recorded, entered];
  return [notes.map(crewInNote), notes.map(note => zoneKey(customerZone(note)))].some(
    ([one, other]) => Boolean(one && other) && one !== other,
  );
}

const volumes = (lines: readonly WorkVolume[]) =>
  summedQty(lines.map(line => [line.object_work_id, line.qty]));

const amounts = (lines: readonly OutputMaterial[]) =>
  summedQty(lines.map(line => [line.material_id, line.qty]));

const isEqual = (one: Quantity, other: Quantity) => one === other;

const inBoth = (one: Sums, other: Sums, isSame = isEqual) =>
  new Set([...one].flatMap(([id, qty]) => (isSame(qty, other.get(id) ?? 0) ? id : [])));

/** What a day has grown by since it was recorded; a rounded figure is no growth. */
function grownBy(entered: Sums, recorded: readonly (readonly [id: string, qty: Quantity])[]): Sums {
  const grown = [...summedQty(recorded)].map(([id, there]) => {
    const here = entered.get(id)!;
    return [id, isAboutSame(there, here) ? 0 : roundQty(Math.max(here - there, 0))] as const;
  });
  return new Map(grown);
}

const isGrown = (there: Quantity, here: Quantity) => here >= there || isAboutSame(there, here);

/** The part is all in the whole, which may have more of each. */
const isWithin = (part: Sums, whole: Sums) =>
  part.size > 0 && inBoth(part, whole, isGrown).size === part.size;

/** Whoever tells his day after midnight calls it today. */
const NIGHT_MS = 5 * 3_600_000;

function daysMeant({work_date, said_at}: Pick<NewWork, 'work_date' | 'said_at'>): string[] {
  if (!said_at || localDay(said_at) !== work_date) return [work_date];
  const begun = new Date(Date.parse(said_at) - NIGHT_MS).toISOString();
  return [...new Set([work_date, localDay(begun)])];
}

/**
 * Two tellings of a day are one where the longer has every work of the shorter, and one of them with about its
 * volume: the others may have grown by the evening. All may have grown where the day is dictated, or has a
 * further work. Of what came into the books after a dictation, one work is enough: the user hadn't seen it
 * there. That may stand under another day, where only all works with their very volumes count, as days are much
 * alike.
 */
export function recordedWork(
  db: Database,
  {object_id, work_date, note, items, writeoffs, said_at, left_out = []}: NewWork,
): RecordedWork | null {
  const days = daysMeant({work_date, said_at});
  const mayHold = or(
    inArray(outputs.work_date, days),
    said_at ? gt(outputs.created_at, said_at) : undefined,
  );
  const records = db
    .select()
    .from(outputs)
    .where(and(eq(outputs.object_id, object_id), mayHold, isNull(outputs.deleted_at)))
    .orderBy(outputs.created_at)
    .all();
  const detailsOf = outputDetails(
    db,
    records.map(({id}) => id),
  );
  const [entered, taken] = [volumes(items), amounts(writeoffs)];
  const known = new Set(standing(db, 'output', left_out));
  const others = records.filter(({id}) => !known.has(id));
  const found = others.flatMap(record => {
    const details = detailsOf(record.id);
    const recorded = volumes(details.items);
    const isOfDay = days.includes(record.work_date);
    const works = inBoth(recorded, entered, isOfDay ? isAboutSame : isEqual);
    const isRepeated = isOfDay ? (_: Quantity, here: Quantity) => here > 0 : isEqual;
    const shared = inBoth(recorded, entered, isRepeated);
    const isUnseen = said_at !== undefined && record.created_at > said_at;
    const least = isOfDay && isUnseen ? 1 : Math.min(recorded.size, entered.size);
    const isPart =
      isOfDay &&
      ((isWithin(recorded, entered) && (said_at !== undefined || entered.size > recorded.size)) ||
        (isUnseen && isWithin(entered, recorded)));
    const isRetold = isPart || (works.size > 0 && shared.size >= least);
    if (isOtherRoom(record.note, note) || !isRetold) return [];
    const used = amounts(details.writeoffs);
    const done = details.items.filter(line => shared.has(line.object_work_id));
    const spent = details.writeoffs.filter(line =>
      inBoth(used, taken, isRepeated).has(line.material_id),
    );
    const total = sumKopecks(done.map(({amount}) => amount));
    const head = [dayInWords(record.work_date), record.note, total > 0 && formatRub(total)];
    const lines = [
      ...done.map(line => inWords(line, line.object_work_id, recorded, entered)),
      ...spent.map(line => inWords(line, line.material_id, used, taken)),
    ];
    const text = [head.filter(Boolean).join(' · '), ...new Set(lines)].join('\n');
    return {id: record.id, total: record.total, text, done, spent};
  });
  const [first] = found;
  if (!first) return null;
  const done = found.flatMap(record => record.done);
  const spent = found.flatMap(record => record.spent);
  const works = grownBy(
    entered,
    done.map(line => [line.object_work_id, line.qty]),
  );
  const growth = done.flatMap(({object_work_id, name, unit}) => {
    const more = works.get(object_work_id)!;
    return more > 0 ? `${name}, ${qtyWithUnit(more, unit)}` : [];
  });
  return {
    records: found.map(({id}) => id),
    total: first.total,
    text: found.map(({text}) => text).join('\n\n'),
    works,
    growth: [...new Set(growth)],
    materials: grownBy(
      taken,
      spent.map(line => [line.material_id, line.qty]),
    ),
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
  const {id, object_id, work_date: date, total: amount, note, created_at} = outputs;
  const ofOneSum = db
    .select({ids: sql<string>`json_group_array(${id})`})
    .from(outputs)
    .where(isNull(outputs.deleted_at))
    .groupBy(unindexed(object_id), date, amount)
    .having(gt(count(), 1))
    .all()
    .flatMap(({ids}) => JSON.parse(ids) as string[]);
  const {output_id, object_work_id, qty} = outputItems;
  const lines = db
    .select({packed: sql`json_group_array(json_array(${object_work_id}, ${qty}))`})
    .from(outputItems)
    .where(and(eq(output_id, id), isNull(outputItems.deleted_at)));
  const works = sql`${lines}`.mapWith((packed: string) =>
    [...summedQty(JSON.parse(packed) as [string, Quantity][])].sort().join(),
  );
  const records = db
    .select({id, object_id, date, amount, note, works})
    .from(outputs)
    .where(isOneOf(id, ofOneSum))
    .orderBy(created_at)
    .all();
  const alike = groupBy(records, ({object_id, date, amount, works}) =>
    [object_id, date, amount, works].join(),
  );
  return [...alike.values()]
    .flatMap(byRoom)
    .filter(same => same.length > 1)
    .map(same => {
      const {id, object_id, date, amount} = same.at(-1)!;
      const target = {screen: 'output', id, object_id} as const;
      return {name: 'Выработка', date, object_id, amount, times: same.length, target};
    });
}

function byRoom<Work extends Pick<Output, 'note'>>(works: readonly Work[]): Work[][] {
  const rooms: Work[][] = [];
  for (const work of works) {
    const room = rooms.find(([first]) => !isOtherRoom(first!.note, work.note));
    if (room) room.push(work);
    else rooms.push([work]);
  }
  return rooms;
}
