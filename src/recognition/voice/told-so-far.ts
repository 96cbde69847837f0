import {and, eq, inArray, isNotNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {materials, objectWorks} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {Money, Quantity} from '#/domain';
import {dayFrom, roundQty} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, namedDay} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {isOtherRoom} from '#/ledger/output/same-room';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {qtyToInput, typedQty} from '#/ui/numbers/typed-numbers';
import {isBeingDeleted} from '#/ui/undo/pending-delete';
import type {VoiceLine, VoiceWorkLine, VoiceWriteoffLine} from './draft';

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
  /** The answer from which it was booked. */
  llm_raw: string | null;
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

export const correctedQty = (line: ToldLine): Quantity => typedQty(line.qty);

/** Also that there was none: «засор вчера был бесплатно». */
export const namesPrice = ({spoken = null}: ToldLine): boolean => spoken !== null;

/** Only the room, the day or the object was wrong: «это не четвёртая была, а пятая». */
export const namesNothing = (line: ToldLine): boolean => !cardOf(line) && !line.corrects?.was;

/** Of a work that he names, too: «плитка была не в ванной, а в кухне». */
export const namesNoFigure = (line: ToldLine): boolean =>
  !line.corrects?.was && (!cardOf(line) || (correctedQty(line) === 0 && !namesPrice(line)));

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
export function everywhere(db: Database, card: string): string[] {
  const {id, work_type_id} = objectWorks;
  const work = db.select({work_type_id}).from(objectWorks).where(eq(id, card));
  const lines = db.select({id}).from(objectWorks).where(inArray(work_type_id, work)).all();
  return [...new Set([card, ...lines.map(line => line.id)])];
}

/** A recognised day, and what he has said in it. */
export interface Telling {
  job: Job;
  result: VoiceOutputResult;
}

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
  const recorded = db.all<ToldSoFar>(sql`
    SELECT told.id, line, card, object_id, name AS object, work, day, room, qty, price, told_at, llm_raw,
      by_hand, round(sum(qty) OVER (PARTITION BY told.id, card) - qty, 3) AS beside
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
  return recorded.filter(({id}) => !isBeingDeleted(id));
}
