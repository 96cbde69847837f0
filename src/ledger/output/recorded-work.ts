import type {SQL} from 'drizzle-orm';
import {and, eq, gt, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
import {outputItems, outputs} from '#/db/schema/ledger';
import type {Money, Quantity, RepeatedEntry} from '#/domain';
import {
  bookDay,
  crewInNote,
  customerZone,
  dayFrom,
  dayInWords,
  formatRub,
  groupBy,
  inLine,
  inQuotes,
  isAboutSame,
  localNoon,
  qtyWithUnit,
  roundQty,
  sumKopecks,
  summedQty,
  totalQty,
  volumesKey,
} from '#/domain';
import {jobsAnswered, whenTold} from '#/ledger/jobs/jobs';
import {HAD_OTHER_DEVICE} from '#/ledger/stock/elsewhere';
import {standing} from '#/ledger/trash/versions';
import {hasFurther, toldAsFurther, toldAsTotal} from './as-told';
import {correctedSince, takenBack} from './corrected-since';
import type {WorkVolume} from './norm-material';
import {workTypes} from './norm-material';
import {isOtherRoom, ofRoom} from './same-room';
import type {Output, OutputDetails, OutputInput, OutputMaterial} from './outputs';
import {outputDetails} from './outputs';

export interface NewWork extends Pick<OutputInput, 'object_id' | 'work_date' | 'note'> {
  items: readonly WorkVolume[];
  writeoffs: readonly OutputMaterial[];
  /** When it was told from memory: what came into the books later, the user hadn't seen there. */
  said_at?: string;
  /** Entered together with the work of other rooms. */
  is_part?: boolean;
  /** Done on top of what was told before it, so that only what was told later may have it. Unset for both. */
  is_further?: boolean;
  /** Records that it holds nothing of any more. */
  left_out?: readonly string[];
  /** Works and materials of which it has all that was ever done or used there. */
  totals?: readonly string[];
  /** Material that was told for all rooms at once, of which each has but its share. */
  in_all?: Sums;
  /** Material that the customer gave for it. */
  given?: readonly string[];
  /** What will stand in the books by then. */
  ahead?: readonly WorkAhead[];
}

type Entry = Pick<
  Output,
  'id' | 'object_id' | 'work_date' | 'created_at' | 'total' | 'note' | 'transcript' | 'llm_raw'
>;

/** Work that is booked before another one. */
export type WorkAhead = Entry & OutputDetails;

/** What is entered again. */
export interface Repeat extends Pick<NewWork, 'note'> {
  /** Of what was done on top alone, or of all but that. Unset for both. */
  is_further?: boolean;
  records: readonly string[];
  /** How much of each of those works and materials is entered again. */
  again: ReadonlyMap<string, Quantity>;
  /** What those works cost there, where they are on this object. */
  worth?: ReadonlyMap<string, Money>;
  /** It names no room, and may have what is entered for others. */
  hasOtherRooms: boolean;
  /** Names those works of which some is new, or the materials where no work is told again. */
  growth: readonly string[];
}

/** What stands in the books already of the work that is to be entered. */
export interface RecordedWork extends Repeat {
  /** Of the first record. */
  total: Money;
  /** Names the lines that stand there. */
  text: string;
  /** There was a guess, and here is less of it, or his own material stands there for the customer's. */
  isLess: boolean;
}

type Lines = Pick<NewWork, 'items' | 'writeoffs'>;
type Sums = ReadonlyMap<string, Quantity>;

/** Of each work and material. */
const volumes = ({items, writeoffs}: Lines): Sums =>
  summedQty([
    ...items.map(line => [line.object_work_id, line.qty] as const),
    ...writeoffs.map(line => [line.material_id, line.qty] as const),
  ]);

/** A day that is typed on a later one is told from memory; on the day itself each entry may be a further portion. */
export const typedFromMemory = (work_date: string, now: string): string | undefined =>
  work_date < bookDay(now) ? now : undefined;

/** A record on its way to another object, as it would have been entered there. What he has changed is no total any more. */
export function enteredThere(
  db: Database,
  {output, ...saved}: Lines & {output: Output},
  entered: NewWork,
): NewWork {
  const {id, llm_raw, work_date, created_at} = output;
  const told = whenTold(jobsAnswered(db, [output]), llm_raw, work_date);
  const here = volumes(entered);
  const typeOf = workTypes(db, [...saved.items, ...entered.items]);
  const before = new Map([...volumes(saved)].map(([id, qty]) => [typeOf.get(id) ?? id, qty]));
  return {
    ...entered,
    said_at: told ?? typedFromMemory(work_date, created_at),
    left_out: [id],
    totals: toldAsTotal(db, output, [...here.keys()]).filter(
      line => here.get(line) === before.get(typeOf.get(line) ?? line),
    ),
  };
}

const HABIT_DAYS = 7;

/**
 * The works of a record of the same room that are entered again. `told` is when it was dictated, if it was: that may
 * have waited for a network.
 */
function worksAgain(
  db: Database,
  record: WorkAhead,
  entered: NewWork,
  told: string,
): WorkAhead['items'] {
  const {said_at} = entered;
  const here = volumes(entered);
  const toldAt = told || record.created_at;
  const isLater = said_at !== undefined && toldAt > said_at;
  const there = isLater ? withoutFurther(db, record) : volumes(record);
  const works = record.items.filter(({object_work_id: id}) => here.has(id) && there.get(id)! > 0);
  if (works.length === 0) return [];
  // Another telling may have in one what this has in two.
  const all = volumes(record);
  const isSame = ({object_work_id: id}: WorkVolume) =>
    [there, all].some(sums => sums.get(id) === here.get(id));
  const sides = [record.items, entered.items];
  if (record.work_date === entered.work_date) {
    // With less of a work, what was told later on the same day is a further portion, whichever is booked first.
    const mayBeFurther =
      said_at === undefined || (bookDay(toldAt) === bookDay(said_at) && (!isLater || told));
    // A day that is dictated again may have grown.
    const [whole, part] = isLater ? [there, here] : [here, there];
    const isOfRoom = Boolean(customerZone(record.note) && customerZone(entered.note));
    const isToldAgain = ({object_work_id: id}: WorkVolume) => {
      const [now, before] = [whole.get(id)!, part.get(id)!];
      return said_at !== undefined && (holds(now, before) || (isOfRoom && isMeasured(now, before)));
    };
    // Who tells the day again may have forgotten what he had called more of it.
    const first = withoutFurther(db, record);
    const isFirst = ({object_work_id: id}: WorkVolume) => here.get(id) === first.get(id);
    const isAgain =
      !mayBeFurther || works.some(line => isSame(line) || isFirst(line) || isToldAgain(line));
    return isAgain ? works : [];
  }
  // Under another day one has to hold all works of the other in their very volumes.
  if (cameAfter(said_at, record)) return sides.some(lines => lines.every(isSame)) ? works : [];
  // Where a date was mistaken, several works or rooms are the very same.
  const isSeveral = works.length > 1 || (entered.is_part && customerZone(record.note));
  return isSeveral && sides.every(lines => lines.every(isSame)) ? works : [];
}

/** What both tell of, where the later telling has all that was done or used until then. */
function inTotal(db: Database, record: WorkAhead, entered: NewWork, told: string): string[] {
  const {said_at = ''} = entered;
  const toldAt = told || record.created_at;
  // Of one breath, the later day is told last.
  const isLater = Boolean(said_at) && toldAt + record.work_date > said_at + entered.work_date;
  const [whole, part] = isLater ? [record, entered] : [entered, record];
  const here = volumes(entered);
  const totals = isLater ? toldAsTotal(db, record, [...here.keys()]) : (entered.totals ?? []);
  const isBefore = part.work_date <= whole.work_date;
  return isBefore ? totals.filter(id => here.has(id)) : [];
}

/** The records whose work or material `id` the total of a room may have. */
const holdersInRoom = (records: readonly WorkAhead[], {note, work_date}: NewWork, id: string) =>
  ofRoom(
    records.filter(one => one.work_date <= work_date && volumes(one).has(id)),
    one => one.note,
    note,
  );

/** What stands in the books already of the work that is entered, or will by then. */
function recordsOf(db: Database, entered: NewWork) {
  const {
    object_id,
    work_date,
    said_at,
    left_out = [],
    ahead = [],
    totals = [],
    given = [],
  } = entered;
  const later = said_at ? gt(outputs.created_at, said_at) : undefined;
  const isNear = isNearDay(outputs.work_date, work_date, HABIT_DAYS);
  const mayHold = totals.length > 0 ? undefined : or(isNear, later);
  const known = standing(db, 'output', left_out);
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
  const here = volumes(entered);
  const jobs = jobsAnswered(db, records);
  const candidates: WorkAhead[] = [
    ...records.map(record => ({...record, ...detailsOf(record.id)})),
    ...ahead.filter(one => one.object_id === object_id && one.work_date === work_date),
  ];
  const mayHave = ({id, note}: WorkAhead) =>
    !known.includes(id) && !isOtherRoom(note, entered.note);
  const rooms = new Map(totals.map(id => [id, holdersInRoom(candidates, entered, id)]));
  const asTold = said_at ? correctedSince(db, records, object_id, said_at) : () => undefined;
  const found = candidates.flatMap(record => {
    if (!mayHave(record)) return [];
    const told = whenTold(jobs, record.llm_raw, record.work_date) ?? '';
    const isLater = said_at !== undefined && told > said_at;
    if (entered.is_further && !isLater) return [];
    // Of one breath, or of two evenings, each day and room has its own, but for a total.
    const isOtherDay =
      record.work_date !== work_date &&
      (told === said_at || isOfOtherEvening(entered, record, told));
    // Who tells it again doesn't know yet what he will correct.
    const once = asTold(record);
    const versions = isOtherDay ? [] : [record, ...(once ? [once] : [])];
    const again = versions
      .flatMap(one => worksAgain(db, one, entered, told))
      .map(line => line.object_work_id);
    const inAll = again.length > 0 ? null : inTotal(db, record, entered, told);
    const summed = inAll && inAll.filter(id => rooms.get(id)?.includes(record) ?? true);
    const meant = ({items, writeoffs}: OutputDetails): OutputDetails => ({
      items: items.filter(line => (summed ?? again).includes(line.object_work_id)),
      writeoffs: writeoffs.filter(({material_id: id}) => summed?.includes(id) ?? here.has(id)),
    });
    const {items, writeoffs} = meant(record);
    const less = meant(takenBack(once, record));
    if ([items, writeoffs, less.items, less.writeoffs].flat().length === 0) return [];
    const own = record.writeoffs.filter(line => line.cost > 0 && given.includes(line.material_id));
    return {record, items, writeoffs, less, own, isLater, isSummed: summed !== null};
  });
  // Under the day before or after, the date was mistaken, unless it comes as often as shifts.
  const isDated = ({record, isSummed}: (typeof found)[number]) =>
    isSummed || record.work_date === work_date || cameAfter(said_at, record);
  const otherDays = new Set(found.flatMap(one => (isDated(one) ? [] : one.record.work_date)));
  const [mistaken] = otherDays.size === 1 ? otherDays : [];
  const isNext =
    [-1, 1].some(by => dayFrom(work_date, by) === mistaken) && !hasSecondCoats(db, entered.items);
  return {
    found: found.filter(one => isNext || isDated(one)),
    /** Without a room, and in no total of one that has its own. */
    besides: candidates
      .filter(record => mayHave(record) && record.work_date <= work_date)
      .flatMap(record =>
        record.items.filter(line => rooms.get(line.object_work_id)?.includes(record) === false),
      ),
  };
}

/** Putty and primer come on two days running: whoever has confirmed that of these works does it in each room. */
function hasSecondCoats(db: Database, items: readonly WorkVolume[]): boolean {
  const types = [...new Set(workTypes(db, items).values())];
  const [pair] = db.values(sql`
    SELECT 1 FROM outputs coat JOIN outputs second ON second.object_id = coat.object_id
      AND second.work_date = date(coat.work_date, '+1 day') AND second.total = coat.total AND second.note IS coat.note
    WHERE coat.deleted_at IS NULL AND second.deleted_at IS NULL AND ${types.length} = (
      SELECT count(DISTINCT work_type_id) FROM output_items line JOIN object_works ON object_works.id = object_work_id
      WHERE output_id = coat.id AND line.deleted_at IS NULL AND ${isOneOf(sql`work_type_id`, types)})
    LIMIT 1`);
  return pair !== undefined;
}

const cameAfter = (moment: string | undefined, {created_at}: Entry) =>
  moment !== undefined && created_at > moment;

/** What he tells in the evening of a day isn't that of the day before again; in the morning it may be. */
function isOfOtherEvening(entered: NewWork, record: WorkAhead, told: string): boolean {
  const {said_at = ''} = entered;
  const [first, last, day] =
    told < said_at ? [told, said_at, entered.work_date] : [said_at, told, record.work_date];
  if (!first || bookDay(last) !== day) return false;
  return bookDay(first) < day && new Date(last) >= localNoon(day);
}

function withoutFurther(db: Database, record: WorkAhead): Sums {
  const further = toldAsFurther(db, record, [...volumes(record).keys()]);
  // «Ещё столько же» names no figure.
  const before = (id: string, qty: Quantity) =>
    further.get(id) === 0 ? 0 : roundQty(qty - (further.get(id) ?? 0));
  return new Map([...volumes(record)].map(([id, qty]) => [id, before(id, qty)]));
}

/** Whether he has told of it again since, and then had in it what was done `onTop`, too. */
export function isToldWhole(db: Database, entered: NewWork, onTop: readonly WorkVolume[]): boolean {
  const since = recordsOf(db, entered).found.filter(({isLater}) => isLater);
  const there = volumes({items: since.flatMap(({items}) => items), writeoffs: []});
  const here = volumes(entered);
  return [...volumes({items: onTop, writeoffs: []})].every(([id, more]) => {
    const [told, whole] = [there.get(id) ?? 0, here.get(id)!];
    return told !== roundQty(whole - more) && isMeasured(told, whole);
  });
}

export function recordedWork(db: Database, entered: NewWork): RecordedWork | null {
  const {found, besides} = recordsOf(db, entered);
  const [first] = found;
  if (!first) return null;
  const here = volumes(entered);
  const whole = new Map([...here, ...(entered.in_all ?? [])]);
  const now = volumes({items: found.flatMap(record => record.items), writeoffs: []});
  const items = found.flatMap(({items, less}) => [...items, ...less.items]);
  const writeoffs = found.flatMap(({writeoffs, less}) => [...writeoffs, ...less.writeoffs]);
  const recorded = volumes({items, writeoffs});
  const hasOtherRooms = found.some(({record}) => !customerZone(record.note));
  // What he told of it in the evening holds, whatever he had guessed at noon.
  const isGuess = found.every(record => record.isLater);
  const again = new Map(
    [...recorded].map(([id, there]) => {
      const told = isGuess ? here.get(id)! : toldAgain(there, whole.get(id)!);
      return [id, hasOtherRooms ? Math.max(there, told) : told];
    }),
  );
  const growthOf = (id: string, {name, unit}: Record<'name' | 'unit', string>) => {
    const more = roundQty(here.get(id)! - again.get(id)!);
    return more > 0 ? `${name}, ${qtyWithUnit(more, unit)}` : [];
  };
  // That of works tells enough.
  const growth =
    items.length > 0
      ? items.flatMap(line => growthOf(line.object_work_id, line))
      : writeoffs.flatMap(line => growthOf(line.material_id, line));
  return {
    note: entered.note,
    is_further: entered.is_further,
    records: found.map(({record}) => record.id),
    total: first.record.total,
    text: [
      ...found.map(({record, ...lines}) => inWords(record, lines, whole)),
      ...withoutRoom(besides),
    ].join('\n\n'),
    again,
    worth: new Map(
      Array.from(
        groupBy(
          found.flatMap(record => record.items),
          line => line.object_work_id,
        ),
        ([id, same]) => [id, sumKopecks(same.map(({amount}) => amount))],
      ),
    ),
    hasOtherRooms,
    growth: [...new Set(growth)],
    isLess:
      found.some(({own}) => own.length > 0) ||
      (!isGuess && !hasOtherRooms && [...now].some(([id, there]) => here.get(id)! < there)),
  };
}

/** All that is entered for a room stands elsewhere. */
export const repeatOf = ({note, is_further, ...lines}: NewWork): Repeat => ({
  ...{note, is_further, again: volumes(lines)},
  ...{records: [], hasOtherRooms: false, growth: []},
});

const holds = (whole: Quantity, part: Quantity) => whole >= part || isAboutSame(whole, part);

/** «Примерно двадцать» at noon are eighteen in the evening; a further portion of a room is seldom as large. */
export const isMeasured = (now: Quantity, guess: Quantity): boolean => now * 5 >= guess * 4;

const digitsOf = (qty: Quantity) =>
  String(qty)
    .replace(/\D/g, '')
    .replace(/^0+|0+$/g, '').length;

/** A rounded figure is no growth; eleven after «штук десять» are. */
const toldAgain = (there: Quantity, here: Quantity): Quantity =>
  isAboutSame(there, here) && digitsOf(here) < digitsOf(there) ? here : Math.min(there, here);

/** A room that was told without its name stands in the user's words. */
function whereInWords({note, transcript}: Entry): string | null {
  return note || !transcript ? note : inQuotes(transcript);
}

/** How much of each work only he can tell the room of. */
function withoutRoom(lines: OutputDetails['items']): string[] {
  const works = [...groupBy(lines, line => line.object_work_id).values()].map(
    ([line, ...others]) => `${line.name}, ${qtyWithUnit(totalQty([line, ...others]), line.unit)}`,
  );
  return works.length > 0
    ? [`Без комнаты записано ещё, здесь не учтено: ${works.join('; ')}.`]
    : [];
}

interface Repeated extends OutputDetails {
  /** What a correction has taken out since. */
  less: OutputDetails;
  /** The user's own material, where the customer has given it. */
  own: OutputDetails['writeoffs'];
}

function inWords(output: Entry, {items, writeoffs, less, own}: Repeated, here: Sums): string {
  const there = volumes({items, writeoffs});
  const corrected = volumes(less);
  const lineOf = (id: string, {name, unit}: Record<'name' | 'unit', string>) => {
    const [recorded, told] = [there, here].map(sums => qtyWithUnit(sums.get(id) ?? 0, unit));
    const how = corrected.has(id) ? 'исправлено на' : 'записано';
    return `${name}: ${recorded === told ? told : `${how} ${recorded}, здесь ${told}`}`;
  };
  const total = sumKopecks(items.map(({amount}) => amount));
  const head = inLine(
    dayInWords(output.work_date),
    whereInWords(output),
    total > 0 && formatRub(total),
  );
  const lines = [
    ...[...items, ...less.items].map(line => lineOf(line.object_work_id, line)),
    ...[...writeoffs, ...less.writeoffs].map(line => lineOf(line.material_id, line)),
    ...own.map(
      ({name, qty, unit}) => `${name}: записано ${qtyWithUnit(qty, unit)}, здесь дал заказчик`,
    ),
  ];
  return [head, ...new Set(lines)].join('\n');
}

/**
 * The days on which an object has work of one sum several times, or once on each of two days running. To group all the
 * years by their sums takes the database several times as long.
 */
function daysOfOneSum(db: Database, isWanted: SQL | undefined) {
  const {object_id: object, work_date, total} = outputs;
  const mayBePair = sql<number>`max(${HAD_OTHER_DEVICE})`;
  return db
    .select({object, days: packed(work_date), sums: packed<Money>(total), mayBePair})
    .from(outputs)
    .where(isWanted)
    .groupBy(object)
    .all()
    .flatMap(({object, days, sums, mayBePair}) =>
      [...groupBy([...days.keys()], i => sums[i]!)].flatMap(([sum, same]) => {
        const dates = same.map(i => days[i]!).sort();
        const isPair = mayBePair === 1 && dates.length === 2 && dayFrom(dates[0]!, 1) === dates[1];
        const often = dates.filter((date, i) => isPair || date === dates[i - 1]);
        return often.map(date => ({object, date, sum, isPair}));
      }),
    );
}

/**
 * Work that stands in the books several times alike: no device asks about what another one is entering. That may stand
 * there for the day before or after, but not what is done day after day.
 */
export function repeatedWork(db: Database, which?: SQL): RepeatedEntry[] {
  const {id, object_id, work_date: date, total: amount, note, llm_raw, created_at} = outputs;
  const isWanted = and(which, isNull(outputs.deleted_at));
  const days = daysOfOneSum(db, isWanted);
  const pairs = new Set(days.flatMap(({object, sum, isPair}) => (isPair ? object + sum : [])));
  const {output_id, object_work_id, qty} = outputItems;
  const lines = db
    .select({packed: sql`json_group_array(json_array(${object_work_id}, ${qty}))`})
    .from(outputItems)
    .where(and(eq(output_id, id), isNull(outputItems.deleted_at)));
  const works = sql`${lines}`.mapWith((packed: string) =>
    volumesKey(JSON.parse(packed) as [string, Quantity][]),
  );
  const records = db
    .select({id, object_id, date, amount, note, llm_raw, works})
    .from(outputs)
    .where(
      and(
        isWanted,
        sql`(${object_id}, ${date}, ${amount}) in (
          select value ->> 'object', value ->> 'date', value ->> 'sum'
          from json_each(${JSON.stringify(days)}))`,
      ),
    )
    .orderBy(created_at)
    .all()
    .filter(record => !hasFurther(record));
  const alike = groupBy(records, ({object_id, date, amount, works}) =>
    [object_id, pairs.has(object_id + amount) ? '' : date, amount, works].join(),
  );
  return [...alike.values()].flatMap(byRoom).flatMap(same => {
    // A crew is paid for its own record, so that one stays: of several the owner was asked as he accepted them.
    const own = same.filter(({note}) => !crewInNote(note)).at(-1);
    if (same.length === 1 || !own) return [];
    const {id, object_id, amount} = own;
    const target = {screen: 'output', id, object_id} as const;
    const [date, firstDate] = [...new Set(same.map(one => one.date))].sort().reverse();
    const records = same.map(one => one.id);
    const entry = {name: 'Выработка', date: date!, object_id, amount, times: same.length, target};
    return {...entry, records, ...(firstDate && {firstDate})};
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
