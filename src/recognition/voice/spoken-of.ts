import {and, eq, gt, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {llmJobs} from '#/db/schema/records';
import {kopecksToInput, totalQty} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {jobContext, jobCrew, jobsAnswered, listJobs, whenTold} from '#/ledger/jobs/jobs';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {leftToEnter} from '#/ledger/output/draft-pool';
import {ofRoom} from '#/ledger/output/same-room';
import {siteOfTelling} from '#/ledger/output/told-site';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {Dictation} from './dictation';
import type {VoiceConfirmDraft, VoiceWorkLine} from './draft';
import {included, isByNorm} from './draft';
import {withWorks} from './followed-writeoffs';
import {recordedNow} from './put-right';
import type {ToldLine, ToldSoFar} from './told-so-far';
import {cardOf, correctedQty, everywhere, isInPacks, isSameRoom, toldSoFar} from './told-so-far';

/**
 * The records that «ещё столько же» and «всего вышло» speak of: told before it, on the object that it is for and in the
 * `room` that it names. The last comes first.
 */
function spokenOf(
  db: Database,
  dictation: Dictation,
  line: ToldLine,
  room: string | null | undefined,
): ToldSoFar[] {
  const {job, object, start} = dictation;
  if (!cardOf(line) || siteOfTelling(db, dictation, start)?.id !== object.id) return [];
  const {isTotal} = line;
  const recorded = toldSoFar(db, dictation, isTotal ? {...line, corrects: {}} : line);
  const jobs = jobsAnswered(db, recorded);
  const told = recorded.flatMap(one => {
    const told_at = whenTold(jobs, one.llm_raw, one.day);
    // A total has what was done on the days before, and what was typed, whenever that came into the books.
    const isCounted = isTotal && (!told_at || one.day < start.date);
    const said = {...one, told_at: told_at ?? one.told_at};
    return isCounted || said.told_at <= job.created_at ? said : [];
  });
  told.sort((a, b) => (a.day + a.told_at < b.day + b.told_at ? 1 : -1));
  const here = told.filter(one => one.object_id === object.id);
  // Who names neither an object nor a volume may speak of the one on which he told of it last.
  const isClear = !isAsMuch(dictation, line) || isPlaced(dictation) || here[0] === told[0];
  return isClear ? ofRoom(here, one => one.room, room) : [];
}

const isPlaced = ({start, result}: Dictation): boolean => Boolean(start.isPlaced || result.site);

/** What he told of the same work since, and hasn't booked yet: «столько же» may be as much as there. */
export function spokenOfAhead(db: Database, dictation: Dictation, line: VoiceWorkLine): Job[] {
  if (!isAsMuch(dictation, line)) return [];
  const last = lastTime(db, dictation, line);
  const {job, object} = dictation;
  const cards = everywhere(db, cardOf(line));
  const {kind, created_at} = llmJobs;
  const isBetween = and(gt(created_at, last?.told_at ?? ''), lte(created_at, job.created_at));
  return listJobs(db, undefined, and(eq(kind, 'voice_output'), isBetween)).filter(one => {
    if (one.id === job.id || jobCrew(one) || leftToEnter(one)) return false;
    if (isPlaced(dictation) && jobContext(one)?.object_id !== object.id) return false;
    const {items} = toldWorks({llm_raw: one.result_json});
    return one.status !== 'done' || items.some(({work_match}) => cards.includes(work_match ?? ''));
  });
}

/** In the room that he has named, if he has: of today his last telling, and of a day before all that was done there. */
function lastTime(
  db: Database,
  dictation: Dictation,
  line: VoiceWorkLine,
): Pick<ToldSoFar, 'told_at' | 'qty'> | undefined {
  const {room = dictation.result.room} = line;
  const told = spokenOf(db, dictation, line, room).filter(
    one => !room || isSameRoom(one.room, room),
  );
  const [last] = told;
  if (!last) return undefined;
  const isBefore = last.day < dictation.start.date;
  const portions = told.filter(
    ({id, day, room: there}) =>
      id === last.id || (isBefore && day === last.day && isSameRoom(there, last.room)),
  );
  return {told_at: last.told_at, qty: totalQty(portions)};
}

/** Who doesn't name a volume may still have to measure it. */
export const isAsMuch = (
  {result}: Pick<Dictation, 'result'>,
  {key, isFurther}: Pick<ToldLine, 'key' | 'isFurther'>,
): boolean =>
  isFurther === true &&
  result.items[key]?.qty === 0 &&
  /столько|так\S+ же/i.test(result.transcript);

/**
 * The draft as the books tell it now: «ещё столько же» and «всего вышло» follow them for as long as he has neither typed nor
 * decided anything else.
 */
export function asRecorded(db: Database, dictation: Dictation): VoiceConfirmDraft {
  const {start, object, hasDraft} = dictation;
  const lines: ToldLine[] = [...start.items, ...start.writeoffs];
  if (!lines.some(line => line.isFurther || line.isTotal)) return start;
  const {items: told, ...draft} = withFurther(db, dictation);
  const placed = {...dictation, start: {...start, note: draft.note}};
  const items = told.map(line => asTotal(db, placed, line));
  // No work is left that would be compared with the books, and its material with it.
  const isAlone = included(items).length === 0;
  const writeoffs = start.writeoffs.map(line => asTotal(db, placed, line, isAlone));
  const before = hasDraft
    ? {...draft, writeoffs, items: start.items}
    : {...draft, writeoffs: writeoffs.filter(line => !isByNorm(line)), items: []};
  return withWorks(db, before, items, object.id);
}

/** «После обеда ещё семь» was done where he had told of before on that day, and costs what it cost there. */
function withFurther(db: Database, dictation: Dictation): VoiceConfirmDraft {
  const {start, result, hasDraft} = dictation;
  const {followedRoom = hasDraft ? undefined : ''} = start;
  const isRoomOpen = start.note === followedRoom;
  let note = isRoomOpen ? '' : start.note;
  const items: VoiceWorkLine[] = [];
  const fill = (line: VoiceWorkLine): VoiceWorkLine => {
    const {follows = hasDraft ? undefined : line} = line;
    if (!line.isFurther || line.corrects || !follows) return line;
    const told = spokenOf(db, dictation, line, line.room ?? result.room);
    const ofDay = told.filter(({day}) => day === start.date);
    if (isRoomOpen) note ||= ofDay.find(one => one.room)?.room ?? '';
    const [price] = ofDay.flatMap(one => one.price || []);
    const now = {
      qty: isAsMuch(dictation, line) ? asMuch(db, dictation, line, items) : line.qty,
      price: price ? kopecksToInput(price) : (line.listed ?? line.price),
    };
    const filled = {
      qty: line.qty === follows.qty ? now.qty : line.qty,
      price: line.price === follows.price ? now.price : line.price,
    };
    return {...line, ...filled, follows: now};
  };
  for (const line of start.items) items.push(fill(line));
  return {...start, items, note, ...(isRoomOpen && {followedRoom: note})};
}

/** As much as he named for it just before, else as the last time; empty while that may be something that waits. */
function asMuch(
  db: Database,
  dictation: Dictation,
  line: VoiceWorkLine,
  before: readonly VoiceWorkLine[],
): string {
  const beside = before
    .filter(one => one.work_match === line.work_match && one.room === line.room)
    .at(-1);
  if (beside) return beside.qty;
  const isClear = spokenOfAhead(db, dictation, line).length === 0;
  return qtyToInput((isClear && lastTime(db, dictation, line)?.qty) || 0);
}

/** «Всего вышло тридцать», of 33 that were told day by day, corrects the days. */
function asTotal<Line extends ToldLine>(
  db: Database,
  dictation: Dictation,
  line: Line,
  isAlone = false,
): Line {
  const {qty, corrects: before, follows = dictation.hasDraft ? undefined : line} = line;
  const total = correctedQty(line);
  if (!line.isTotal || total === 0 || follows?.qty !== qty) return line;
  // What he says was wrong, and what he has switched off himself.
  const isSaid = line.follows ? line.include === Boolean(before) : before !== undefined;
  if (isSaid || line.isRecorded) return line;
  const {room = dictation.start.note} = line;
  // What was written off by itself has no room, and goes into the total of one only if that is told so, too.
  const told = spokenOf(db, dictation, line, room).filter(one => isAlone || !one.by_hand || !room);
  const was = totalQty(told);
  // Thirty of 30,4 are only rounded.
  const isThere = total === was || total === Math.round(was);
  // A record that he has put right may be gone since, and what it had of the total with it.
  if (before?.record && (isThere || recordedNow(db, before.record).length > 0)) return line;
  const isLess = total < was && !isThere && !isInPacks(db, line);
  // Once a day was too much, the total is no work of its own when that is put right.
  const isCorrection = isLess || (isAlone && was > 0) || (before !== undefined && total <= was);
  if (!isCorrection && !before) return {...line, follows: {qty}};
  const corrects = isCorrection ? {was} : undefined;
  return {...line, include: !isCorrection, corrects, follows: {qty}};
}
