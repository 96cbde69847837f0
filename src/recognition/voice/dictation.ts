import {and, eq, inArray, isNotNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materials, objectWorks, outputs, writeoffs} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {Money, Quantity} from '#/domain';
import {
  dayFrom,
  isIsoDate,
  kopecksToInput,
  OBJECT_STATUSES,
  roundQty,
  roomKey,
  sitesCalled,
  totalQty,
} from '#/domain';
import {listOpenBuy} from '#/ledger/buying/buy-list';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {Job} from '#/ledger/jobs/jobs';
import {
  capturedOn,
  getJob,
  jobContext,
  jobCrew,
  jobDraft,
  jobResult,
  listJobs,
  liveJob,
  namedDay,
  saveJobDraft,
} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {toldWorks, VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {isOtherRoom} from '#/ledger/output/same-room';
import {missingObjectWorks} from '#/ledger/prices/object-price-list';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {standing} from '#/ledger/trash/versions';
import {boughtPack} from '#/recognition/bought-pack';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {cardMeant} from '#/recognition/matching';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import {isBeingDeleted} from '#/ui/undo/pending-delete';
import type {VoiceConfirmDraft, VoiceLine, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {atPricesNow, included, isByNorm, isConfirmDraft, recognisedDraft} from './draft';
import {withUsual, withWorks} from './followed-writeoffs';
import {bookedIn, withoutPutRight} from './put-right';
import {coveredBySheets, inStockOn, pricedWorks} from './what-is-meant';

/** A recognised day's work, as its screen finds it. */
export interface Dictation {
  job: Job;
  result: VoiceOutputResult;
  object: {id: string; name: string};
  /** How he called it, where nobody knows such an object and he hasn't chosen one yet. */
  unknownSite?: string;
  /** Its prices are the owner's, and nobody else changes them. */
  isCrewObject: boolean;
  start: VoiceConfirmDraft;
  /** The user has been here before. */
  hasDraft: boolean;
}

/** Null when there is nothing to confirm. A job that was booked opens too, and is refused later. */
export function openDictation(db: Database, jobId: string): Dictation | null {
  const told = readDictation(db, jobId);
  if (!told || told.hasDraft) return told;
  const start = asBefore(db, told);
  return {...told, start: withTotals(db, {...told, start})};
}

function readDictation(db: Database, jobId: string): Dictation | null {
  const job = getJob(db, jobId);
  const context = job && jobContext(job);
  // What a crew member dictates for an owner never goes into his own books.
  if (!job || context?.kind !== 'voice_output' || context.team) return null;
  const {data: answer} = VoiceOutputResultSchema.safeParse(jobResult(job));
  const object = getObject(db, context.object_id ?? '');
  if (!answer || !object) return null;

  const works = pricedWorks(db, object.id);
  // Where only the default price list has the ceiling, the answer takes the walls for it.
  const isCrewObject = isBrigadeObject(db, object.id);
  const missing = isCrewObject ? [] : missingObjectWorks(db, object.id);
  const unlisted = missing.map(work => ({...work, id: ''}));
  const items = answer.items.map(item => {
    const named = cardMeant(null, item.work_name, [...works, ...unlisted]);
    return {...item, work_match: named ? named.id || null : item.work_match};
  });
  const result = {...answer, items};
  const {unknown_site: unknownSite} = context;
  const opened = {job, result, object, unknownSite, isCrewObject};
  const lists = {
    works,
    materials: nameableMaterials(db, object.id),
    buyable: nameableMaterials(db),
    listed: listOpenBuy(db),
    objectId: object.id,
    toldAt: job.created_at,
    packOf: (id: string) => boughtPack(db, id, object.id),
    inStock: inStockOn(db, object.id),
    covered: coveredBySheets(db, works, answer.transcript),
  };
  const told = recognisedDraft(result, lists, capturedOn(job));
  const fresh = withWorks(db, {...told, items: []}, told.items, object.id);
  const stored = jobDraft(job, isConfirmDraft);
  const writeoffs = stored?.writeoffs.map(line => withCard(line, fresh.writeoffs)) ?? [];
  const start = stored && {
    ...stored,
    items: atPricesNow(stored.items, lists.works),
    // He may have been away to enter what he had bought for it.
    writeoffs: withUsual(db, object.id, {...stored, writeoffs}),
    date: stored.date && isIsoDate(stored.date) ? stored.date : fresh.date,
    photos: stored.photos ?? [],
    note: stored.note ?? fresh.note,
    buys: (stored.buys ?? fresh.buys).map(line => {
      const {isListed, corrects} = fresh.buys.find(now => now.key === line.key) ?? line;
      return {...line, corrects, ...(isListed && !line.isListed && {isListed, include: false})};
    }),
    isMoneyOnly: stored.isMoneyOnly ?? fresh.isMoneyOnly,
  };
  const now = start ?? fresh;
  const corrected = {
    ...now,
    items: backAgain(db, opened, now.items),
    writeoffs: backAgain(db, opened, now.writeoffs),
  };
  return {...opened, start: withoutPutRight(db, corrected), hasDraft: stored !== null};
}

/** What he went to enter has got its card by now, and tells what its sacks hold. */
function withCard(line: VoiceWriteoffLine, fresh: readonly VoiceWriteoffLine[]): VoiceWriteoffLine {
  const now = fresh.find(({key}) => key === line.key);
  if (line.isLacking && !line.include) {
    const {isTyped, unit, qty} = line;
    return {...(now ?? line), ...(isTyped && {isTyped, unit, qty})};
  }
  if (!now?.material_id || ![null, now.material_id].includes(line.material_id)) return line;
  const {material_id, unit, qty, reason} = now;
  const isCounted = line.isTyped || unit === line.unit;
  return {...line, material_id, ...(!isCounted && {unit, qty, reason})};
}

/** He went to its record and has saved or deleted it, or says that it is right. */
export function isCorrected(db: Database, {isRecorded = false, corrects}: VoiceLine): boolean {
  const {record} = corrects ?? {};
  if (isRecorded || !record) return isRecorded;
  // An edit puts another record in the place of the old one.
  const isGone = (table: typeof outputs | typeof writeoffs) =>
    hasAny(db, table, and(eq(table.id, record), isNotNull(table.deleted_at)));
  return isBeingDeleted(record) || isGone(writeoffs) || isGone(outputs);
}

/** Whoever came back without saving has corrected nothing, whatever is saved there later. */
function backAgain<Line extends ToldLine>(
  db: Database,
  telling: Telling,
  lines: readonly Line[],
): Line[] {
  return lines.map(line => {
    if (line.corrects && isBookedRight(db, telling, line)) return {...line, isRecorded: true};
    const {record, ...corrects} = line.corrects ?? {};
    if (!record || (isCorrected(db, line) && !isLeft(db, telling, line))) return line;
    return {...line, corrects};
  });
}

/** What he corrects waited as a draft then, and was booked since with the right figure in the place of another. */
function isBookedRight(db: Database, telling: Telling, line: ToldLine): boolean {
  const {result_json, created_at} = llmJobs;
  const toldAt = telling.job.created_at;
  const right = correctedQty(line);
  const cards = everywhere(db, cardOf(line));
  const isRight = (one: ToldSoFar) => one.told_at > toldAt && one.qty === right;
  const ids = toldSoFar(db, telling, line)
    .filter(isRight)
    .map(({id}) => id);
  const earlier = db.select({result_json}).from(llmJobs).where(lt(created_at, toldAt));
  const isTold = (card: string | null, qty: Quantity) =>
    qty === right && cards.includes(card ?? '');
  return db
    .select({llm_raw: outputs.llm_raw})
    .from(outputs)
    .where(and(isOneOf(outputs.id, ids), inArray(outputs.llm_raw, earlier)))
    .all()
    .map(toldWorks)
    .some(
      ({items, writeoffs}) =>
        !items.some(one => isTold(one.work_match, one.qty)) &&
        !writeoffs.some(one => isTold(one.material_match, one.qty)),
    );
}

const qtyIn = (db: Database, records: readonly string[], line: ToldLine): Quantity =>
  totalQty(bookedIn(db, records).filter(({card}) => everywhere(db, cardOf(line)).includes(card)));

/**
 * The record that he went to has kept the figure, the object, the room or the day that he says was wrong; or he spoke of
 * the metres of a room, and another work there still has the old ones.
 */
function isLeft(db: Database, telling: Telling, line: ToldLine): boolean {
  const {record = '', room, day} = line.corrects ?? {};
  const mended = findRow(db, outputs, record);
  const now = standing(db, 'output', [record]);
  const [site, ...others] = sitesCalled(telling.result.site, listObjects(db, OBJECT_STATUSES));
  const isElsewhere = (id: string) => others.length === 0 && site !== undefined && site.id !== id;
  const isOfRoom = !cardOf(line) && !namesNothing(line);
  // Saved as it opened, it hasn't the figure that he has said.
  const [before, said] = [qtyIn(db, [record], line), correctedQty(line)];
  const isWrongFigure = before > 0 && said > 0 && said !== before && !line.spoken;
  if (isWrongFigure && qtyIn(db, now, line) === before) return true;
  return toldSoFar(db, telling, line).some(one => {
    const isWrong =
      isElsewhere(one.object_id) || (room && isSameRoom(one.room, room)) || one.day === day;
    const isBeside =
      isOfRoom && one.object_id === mended?.object_id && isSameRoom(one.room, mended.note);
    return !isBeingDeleted(one.id) && (isBeside || (isWrong && now.includes(one.id)));
  });
}

/**
 * «После обеда ещё семь» was done where he had told of before on that day, and costs what it cost there; «ещё столько же»
 * is as much as the last time.
 */
function asBefore(db: Database, dictation: Dictation): VoiceConfirmDraft {
  const {start, object, result} = dictation;
  // Who doesn't name a volume may still have to measure it.
  const isAsMuch = /столько|так\S+ же/i.test(result.transcript);
  let {note} = start;
  const items = start.items.map((line, index) => {
    if (!line.isFurther || line.corrects) return line;
    const beside = start.items
      .slice(0, index)
      .reverse()
      .find(one => one.work_match === line.work_match && one.room === line.room);
    const told = toldSoFar(db, dictation, line)
      .filter(({object_id}) => object_id === object.id)
      .sort((a, b) => (a.day + a.told_at < b.day + b.told_at ? 1 : -1));
    const before = told.filter(({day}) => day === start.date);
    const where = roomKey(line.room ?? note);
    const last = told.find(({room}) => !where || roomKey(room) === where);
    note ||= before.find(({room}) => room)?.room ?? '';
    const price = before.find(one => one.price)?.price;
    return {
      ...line,
      ...(price && {price: kopecksToInput(price)}),
      ...(isAsMuch && correctedQty(line) === 0 && {qty: beside?.qty ?? qtyToInput(last?.qty ?? 0)}),
    };
  });
  return withWorks(db, {...start, note}, items, object.id);
}

/** «Всего вышло тридцать», of 33 that were told day by day, corrects the days. */
function withTotals(db: Database, dictation: Dictation): VoiceConfirmDraft {
  const {start, object} = dictation;
  if (![...start.items, ...start.writeoffs].some(line => line.isTotal)) return start;
  const asMeant = <Line extends ToldLine>(line: Line, isAlone = false): Line => {
    const {isTotal, corrects, room = start.note} = line;
    const total = correctedQty(line);
    if (!isTotal || corrects || total === 0) return line;
    const told = toldSoFar(db, dictation, {...line, corrects: {}});
    // What was written off by itself has no room, and goes into the total of one only if that is told so, too.
    const isMeant = (one: ToldSoFar) =>
      !isOtherRoom(one.room, room) && (isAlone || !one.by_hand || !room);
    const was = totalQty(told.filter(one => one.object_id === object.id && isMeant(one)));
    // Thirty of 30,4 are only rounded.
    const isLess = total < was && total !== Math.round(was) && !isInPacks(db, line);
    return isLess || (isAlone && was > 0) ? {...line, include: false, corrects: {was}} : line;
  };
  const items = start.items.map(line => asMeant(line));
  // No work is left that would be compared with the books, and its material with it.
  const isAlone = included(items).length === 0;
  const told = start.writeoffs.filter(line => !isByNorm(line));
  const writeoffs = told.map(line => asMeant(line, isAlone));
  return withWorks(db, {...start, items: [], writeoffs}, items, object.id);
}

/** A line that may correct what was told before. */
export type ToldLine = VoiceLine &
  Partial<Omit<VoiceWorkLine & VoiceWriteoffLine, keyof VoiceLine>>;

/** A recorded work or material. */
export interface ToldSoFar {
  /** Of the record. */
  id: string;
  /** Of several that it has of one work: «шесть розеток и два выключателя» may be one. */
  line: string;
  /** The work in the price list there, or the material. */
  card: string;
  object_id: string;
  object: string;
  /** The name of a work. */
  work: string | null;
  day: string;
  room: string | null;
  qty: Quantity;
  /** What its other lines have of the same. */
  beside: Quantity;
  told_at: string;
  /** Of a work. */
  price?: Money | null;
  /** Material that was written off without a work. */
  by_hand?: number;
}

/** Before the day that he speaks of: customers count after the month's bill has come. */
const LAST_DAYS = 70;

export const cardOf = ({work_match, material_id}: ToldLine) => work_match ?? material_id ?? '';

type Room = string | null | undefined;

export const isSameRoom = (one: Room, other: Room): boolean =>
  Boolean(one) === Boolean(other) && !isOtherRoom(one, other);

export const correctedQty = (line: ToldLine): Quantity => roundQty(readQty(line.qty).value ?? 0);

/** Only the room, the day or the object was wrong: «это не четвёртая была, а пятая». */
export const namesNothing = (line: ToldLine): boolean => !cardOf(line) && !line.corrects?.was;

/** Of the total of a material what the books don't have: that is what a new use comes to. */
export function beyondRecorded(line: ToldLine): Partial<ToldLine> {
  const more = roundQty(correctedQty(line) - (line.corrects?.was ?? 0));
  const isMaterial = 'material_id' in line;
  return isMaterial && line.isTotal && more > 0 ? {qty: qtyToInput(more), isTotal: false} : {};
}

/** Two sacks are not two kilos: how many they are is typed in the record. */
export function isInPacks(db: Database, line: ToldLine): boolean {
  const card = line.material_id && findRow(db, materials, line.material_id);
  return card ? correctedQty(line) > 0 && unitDoubt(line.unit, card.unit) !== null : false;
}

/** A work has a line in the price list of each object; a material is the same everywhere. */
function everywhere(db: Database, card: string): string[] {
  const {id, work_type_id} = objectWorks;
  const work = db.select({work_type_id}).from(objectWorks).where(eq(id, card));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, work)).all();
  return [...new Set([card, ...lines.map(line => line.id)])];
}

type Telling = Pick<Dictation, 'job' | 'result'>;

/** In any room and on any object. Where he names no work, each may be meant that has the figure. */
export function toldSoFar(db: Database, {job, result}: Telling, line: ToldLine): ToldSoFar[] {
  const {corrects} = line;
  const card = cardOf(line);
  const isMeant = card
    ? isOneOf(sql`card`, everywhere(db, card))
    : sql`price IS NOT NULL AND qty = ${corrects?.was || sql`qty`}`;
  const said = capturedOn(job);
  const since = dayFrom(namedDay(result.work_date, said), -LAST_DAYS);
  const {result_json, created_at} = llmJobs;
  const ofSameBreath = db
    .select({result_json})
    .from(llmJobs)
    .where(and(eq(created_at, job.created_at), isNotNull(result_json)));
  // What was booked from the correcting telling itself is none that it corrects.
  return db.all<ToldSoFar>(sql`
    SELECT told.id, line, card, object_id, name AS object, work, day, room, qty, price, told_at, by_hand,
      round(sum(qty) OVER (PARTITION BY told.id, card) - qty, 3) AS beside
    FROM (
      SELECT o.id, i.id AS line, object_work_id AS card, o.object_id, work_types.name AS work, work_date AS day,
        note AS room, qty, i.price, o.created_at AS told_at, 0 AS by_hand, llm_raw
      FROM output_items i JOIN outputs o ON o.id = output_id
        JOIN object_works ON object_works.id = object_work_id JOIN work_types ON work_types.id = work_type_id
      WHERE i.deleted_at IS NULL
      UNION ALL
      SELECT ifnull(o.id, w.id), w.id, material_id, w.object_id, NULL, ifnull(work_date, for_date), note, qty, NULL,
        ifnull(o.created_at, w.created_at), o.id IS NULL, llm_raw
      FROM writeoffs w LEFT JOIN outputs o ON o.id = output_id WHERE w.deleted_at IS NULL
    ) told JOIN objects ON objects.id = object_id AND deleted_at IS NULL
    WHERE ${isMeant} AND day BETWEEN ${since} AND ${said}
      AND (${!corrects} OR ifnull(llm_raw, '') NOT IN ${ofSameBreath})`);
}

/** What was told or photographed before and nobody has confirmed yet, the first of it first. */
export const waitingBefore = (db: Database, toldAt: string): Job[] =>
  listJobs(db, ['done'], lt(llmJobs.created_at, toldAt)).filter(job => !jobCrew(job));

/** False, and nothing stored, once the job is booked or discarded. */
export function storeDraft(
  db: Database,
  jobId: string,
  draft: VoiceConfirmDraft,
  deps: ServiceDeps,
): boolean {
  if (!liveJob(db, jobId)) return false;
  saveJobDraft(db, jobId, draft, deps);
  return true;
}
