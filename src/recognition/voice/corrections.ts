import {eq, inArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {objectWorks} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {dayFrom, roundQty, zoneKey} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, jobCrew, listJobs, namedDay} from '#/ledger/jobs/jobs';
import {listObjects} from '#/ledger/objects/objects';
import {isOtherRoom} from '#/ledger/output/recorded-work';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import type {Dictation} from './dictation';
import {isCorrected, openDictation, storeDraft} from './dictation';
import type {VoiceLine, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {changedLine, included} from './draft';
import {withWorks, withWriteoff} from './followed-writeoffs';
import {siteMeant} from './other-object';

/** A line that may correct what was told before. */
export type ToldLine = VoiceLine &
  Partial<Omit<VoiceWorkLine & VoiceWriteoffLine, keyof VoiceLine>>;

interface Known {
  /** Of the record, or of the telling that isn't booked yet. */
  id: string;
  /** Of several that it has of one work: «шесть розеток и два выключателя» may be one. */
  line: string;
  /** The work in the price list there, or the material. */
  card: string;
  object_id: string;
  object: string;
  day: string;
  room: string | null;
  qty: Quantity;
  /** What its other lines have of the same. */
  beside: Quantity;
  told_at: string;
  /** Material that was written off without a work. */
  by_hand?: number;
  /** The line of the telling that isn't booked yet. */
  waiting?: ToldLine;
}

/** What a correction may speak of, and what it makes of that. */
export interface ToldBefore extends Known {
  is: Pick<Known, 'qty' | 'room'>;
}

/** Before the day that he speaks of. */
const LAST_DAYS = 14;
const MOST_OFFERED = 4;

const cardOf = ({work_match, material_id}: ToldLine) => work_match ?? material_id ?? '';

export const correctedQty = (line: ToldLine): Quantity => roundQty(readQty(line.qty).value ?? 0);

/** A work has a line in the price list of each object; a material is the same everywhere. */
function everywhere(db: Database, card: string): string[] {
  const {id, work_type_id} = objectWorks;
  const work = db.select({work_type_id}).from(objectWorks).where(eq(id, card));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, work)).all();
  return [...new Set([card, ...lines.map(line => line.id)])];
}

function recorded(db: Database, {job, result}: Dictation, cards: readonly string[]): Known[] {
  const said = capturedOn(job);
  const since = dayFrom(namedDay(result.work_date, said), -LAST_DAYS);
  // What was booked from the correcting telling itself is none that it corrects.
  return db.all<Known>(sql`
    SELECT told.id, line, card, object_id, name AS object, day, room, qty, told_at, by_hand,
      round(sum(qty) OVER (PARTITION BY told.id, card) - qty, 3) AS beside
    FROM (
      SELECT o.id, i.id AS line, object_work_id AS card, object_id, work_date AS day, note AS room, qty,
        o.created_at AS told_at, 0 AS by_hand, llm_raw
      FROM output_items i JOIN outputs o ON o.id = output_id WHERE i.deleted_at IS NULL
      UNION ALL
      SELECT ifnull(o.id, w.id), w.id, material_id, w.object_id, ifnull(work_date, for_date), note, qty,
        ifnull(o.created_at, w.created_at), o.id IS NULL, llm_raw
      FROM writeoffs w LEFT JOIN outputs o ON o.id = output_id WHERE w.deleted_at IS NULL
    ) told JOIN objects ON objects.id = object_id AND deleted_at IS NULL
    WHERE ${isOneOf(sql`card`, cards)} AND day BETWEEN ${since} AND ${said}
      AND llm_raw IS NOT ${job.result_json}`);
}

/** Earlier days that nobody has confirmed yet, the first of them first. */
export function waitingBefore(db: Database, {id, created_at}: Job): Job[] {
  const days = listJobs(db, ['done']).filter(job => job.kind === 'voice_output' && !jobCrew(job));
  const before = days.filter(job => job.id !== id && job.created_at <= created_at);
  return before.sort((a, b) => (a.created_at < b.created_at ? -1 : 1));
}

/** Without a network, what is corrected may wait beside its correction. */
function unbooked(db: Database, {job}: Dictation, cards: readonly string[]): Known[] {
  return waitingBefore(db, job).flatMap(({id, created_at: told_at}) => {
    const told = openDictation(db, id);
    if (!told) return [];
    const {items, writeoffs, date: day, note} = told.start;
    const {id: object_id, name: object} = told.object;
    return included<ToldLine>([...items, ...writeoffs]).flatMap(line => {
      const [card, room, qty] = [cardOf(line), line.room ?? note, correctedQty(line)];
      if (!cards.includes(card)) return [];
      const at = {id, line: String(line.key), card, object_id, object, day, room};
      return {...at, qty, beside: 0, told_at, waiting: line};
    });
  });
}

const sumOf = (lines: readonly Known[]) => roundQty(lines.reduce((sum, {qty}) => sum + qty, 0));

/** The first of those that are as near. */
const nearest = (qty: Quantity, figures: readonly Quantity[]): Quantity =>
  figures.reduce((best, one) => (Math.abs(one - qty) < Math.abs(best - qty) ? one : best));

/**
 * All that a correction of the work or the material may speak of, the likeliest first: what has the figure that he
 * says was wrong, then what is of the object, the room and the day that he names. The first is `clear` where no other
 * is as likely.
 */
export function toldBefore(
  db: Database,
  dictation: Dictation,
  {corrects, ...line}: ToldLine,
): {known: ToldBefore[]; clear?: ToldBefore} {
  const {object, result} = dictation;
  const cards = everywhere(db, cardOf(line));
  const all = [...recorded(db, dictation, cards), ...unbooked(db, dictation, cards)];
  const {was = null, room: wrongRoom} = corrects ?? {};
  const rightRoom = line.room ?? result.room;
  const room = wrongRoom ?? rightRoom;
  const named = correctedQty(line);
  const site = siteMeant(result.site, object, listObjects(db)) ?? object;
  const found = all.map(one => {
    const ofDay = all.filter(({day, object_id}) => day === one.day && object_id === one.object_id);
    const ofRoom = ofDay.filter(other => zoneKey(other.room) === zoneKey(one.room));
    // «Вчера было не 26, а 28», of 14 and 12 that were told one by one: one of them has two more.
    const sums = [[one], ofRoom, ofDay].map(sumOf);
    const hasFigure = was !== null && sums.includes(was);
    // Who doesn't name the old figure is rarely far from it.
    const old = was ?? nearest(named, room ? sums.slice(0, 2) : sums);
    const qty = hasFigure || was === null ? roundQty(one.qty + named - old) : named;
    const reasons = [
      hasFigure,
      one.object_id === site.id,
      Boolean(room && one.room) && !isOtherRoom(one.room, room),
      one.day === result.work_date,
    ];
    return {
      ...one,
      is: {qty: named && qty > 0 ? qty : one.qty, room: (wrongRoom && rightRoom) || one.room},
      isFit: hasFigure || was === null,
      reasons: reasons.map(Number).join(''),
    };
  });
  const rank = ({reasons, day, told_at}: (typeof found)[number]) => reasons + day + told_at;
  const known = found.sort((a, b) => (rank(a) < rank(b) ? 1 : -1));
  const [first, second] = known;
  const isClear = first?.isFit && first.reasons !== second?.reasons;
  return {known: known.slice(0, MOST_OFFERED), clear: isClear ? first : undefined};
}

/** Corrections that stand nowhere yet. */
export const openCorrections = <Line extends ToldLine>(
  db: Database,
  lines: readonly Line[],
): Line[] => lines.filter(line => line.corrects && !isCorrected(db, line));

/** The telling that isn't booked yet is told anew. */
export function correctDraft(
  db: Database,
  {id, waiting, room, is}: ToldBefore,
  deps: ServiceDeps,
): void {
  const told = openDictation(db, id);
  if (!told || !waiting) return;
  const {start, heard} = told;
  const qty = qtyToInput(is.qty);
  const figures = {qty, ...(is.room !== room && {room: is.room ?? ''})};
  const changed =
    'material_id' in waiting
      ? {...start, writeoffs: withWriteoff(start.writeoffs, waiting.key, {qty})}
      : withWorks(db, start, changedLine(start.items, waiting.key, figures), heard);
  storeDraft(db, id, changed, deps);
}
