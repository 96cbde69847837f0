import {and, desc, eq, isNull, lte, ne, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {outputItems, outputs, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {groupBy, roundQty, zoneKey} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, jobContext, jobsAnswered, listJobs} from '#/ledger/jobs/jobs';
import {isOtherRoom} from '#/ledger/output/recorded-work';
import {recordNow} from '#/ledger/trash/versions';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import type {Dictation} from './dictation';
import {openDictation, storeDraft} from './dictation';
import type {VoiceConfirmDraft, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {changedLine, included} from './draft';
import {withWorks} from './followed-writeoffs';

/** What a correction speaks of: a work of a record, or a line of a dictation that isn't booked yet. */
export interface ToldBefore {
  record?: string;
  draft?: {job: string; line: number};
  day: string;
  room: string | null;
  qty: Quantity;
  toldAt: string;
  /** What it is to have, where he speaks of several portions as one. */
  is?: Quantity;
}

export const correctedQty = (line: VoiceWorkLine): Quantity =>
  roundQty(readQty(line.qty).value ?? 0);

/** What was booked from the correcting telling itself is none that it corrects. */
const isNotFrom = ({result_json}: Job) =>
  or(isNull(outputs.llm_raw), ne(outputs.llm_raw, result_json ?? ''));

function recordsWith(db: Database, {job, object}: Dictation, work: string): ToldBefore[] {
  const lines = db
    .select({
      record: outputs.id,
      day: outputs.work_date,
      room: outputs.note,
      toldAt: outputs.created_at,
      llm_raw: outputs.llm_raw,
      qty: outputItems.qty,
    })
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .where(
      and(
        eq(outputs.object_id, object.id),
        isNotFrom(job),
        eq(outputItems.object_work_id, work),
        isNull(outputs.deleted_at),
        isNull(outputItems.deleted_at),
      ),
    )
    .all();
  // A dictation may have been booked after a later one.
  const jobs = jobsAnswered(db, lines);
  return [...groupBy(lines, ({record}) => record).values()].flatMap(same => {
    const [{llm_raw, ...first}] = same;
    const told = jobs.get(llm_raw)?.at(-1)?.created_at;
    if (told && told > job.created_at) return [];
    const qty = roundQty(same.reduce((sum, line) => sum + line.qty, 0));
    return {...first, toldAt: told ?? first.toldAt, qty};
  });
}

/** Earlier tellings of the object's work that nobody has confirmed yet, the first of them first. */
export function waitingBefore(
  db: Database,
  {job, object}: Pick<Dictation, 'job' | 'object'>,
): Job[] {
  const before = listJobs(db, ['done']).filter(other => {
    const context = jobContext(other);
    const isMeant = context?.kind === 'voice_output' && context.object_id === object.id;
    return isMeant && other.id !== job.id && other.created_at <= job.created_at;
  });
  return before.sort((a, b) => (a.created_at < b.created_at ? -1 : 1));
}

/** Without a network, what is corrected may wait beside its correction. */
function draftsWith(db: Database, dictation: Dictation, work: string): ToldBefore[] {
  return waitingBefore(db, dictation).flatMap(({id, created_at: toldAt}) => {
    const told = openDictation(db, id);
    if (!told) return [];
    const {items, date: day, note} = told.start;
    return included(items)
      .filter(line => line.work_match === work)
      .map(line => {
        const {key, room = note} = line;
        return {draft: {job: id, line: key}, day, room, qty: correctedQty(line), toldAt};
      });
  });
}

/** The last that has the volume he names, or the right one by now; where he names none, the last of the room. */
export function toldBefore(
  db: Database,
  dictation: Dictation,
  line: VoiceWorkLine,
): ToldBefore | null {
  const {work_match, corrects, room: there} = line;
  if (!work_match || !corrects) return null;
  const {job, result} = dictation;
  const records = recordsWith(db, dictation, work_match);
  const begun = corrects.record && recordNow(db, 'output', corrects.record);
  if (begun) return records.find(({record}) => record === begun) ?? null;
  const {work_date: named} = result;
  const room = there ?? result.room ?? null;
  const {was} = corrects;
  const is = correctedQty(line);
  const isMeant = ({room: there, qty}: ToldBefore) =>
    was === null ? !isOtherRoom(there, room) : [was, is].includes(qty);
  const rank = ({qty, room: there, day, toldAt}: ToldBefore) => {
    const isThere = Boolean(there && room) && !isOtherRoom(there, room);
    return [qty === was, isThere].map(Number).join('') + day + toldAt;
  };
  const told = [...records, ...draftsWith(db, dictation, work_match)].filter(({day}) =>
    named ? day === named : day <= capturedOn(job),
  );
  const [latest] = told.filter(isMeant).sort((a, b) => (rank(a) < rank(b) ? 1 : -1));
  const portion = latest?.qty === was ? null : portionOf(told, was, is);
  return portion ?? latest ?? null;
}

/** «Вчера было не 26, а 28», of 14 and 12 that were told one by one: one of them has two more. */
function portionOf(
  told: readonly ToldBefore[],
  was: Quantity | null,
  is: Quantity,
): ToldBefore | null {
  const days = groupBy(told, ({day, room}) => [day, zoneKey(room ?? '')].join());
  const whole = [...days.values()].find(
    same => roundQty(same.reduce((sum, {qty}) => sum + qty, 0)) === was,
  );
  const portions = (whole ?? []).map(one => ({...one, is: roundQty(one.qty + is - was!)}));
  return portions.filter(one => one.is > 0).at(-1) ?? null;
}

/** The latest record that has taken the material. */
export function recordTaking(
  db: Database,
  {job, object, result}: Dictation,
  materialId: string,
): string | null {
  const {work_date: day, deleted_at} = outputs;
  const isMeant = result.work_date ? eq(day, result.work_date) : lte(day, capturedOn(job));
  const isTaken = and(eq(writeoffs.material_id, materialId), isNull(writeoffs.deleted_at));
  const [latest] = db
    .select({id: outputs.id})
    .from(outputs)
    .innerJoin(writeoffs, and(eq(writeoffs.output_id, outputs.id), isTaken))
    .where(and(eq(outputs.object_id, object.id), isNotFrom(job), isMeant, isNull(deleted_at)))
    .orderBy(desc(day), desc(outputs.created_at))
    .limit(1)
    .all();
  return latest?.id ?? null;
}

/** He went to its record and has saved that, or says that it is right. */
export function isCorrected(
  db: Database,
  {isRecorded, corrects}: VoiceWorkLine | VoiceWriteoffLine,
): boolean {
  const {record} = corrects ?? {};
  return (
    isRecorded === true || (record !== undefined && recordNow(db, 'output', record) !== record)
  );
}

export function materialToCorrect(
  db: Database,
  {writeoffs}: Pick<VoiceConfirmDraft, 'writeoffs'>,
): VoiceWriteoffLine[] {
  return writeoffs.filter(line => line.corrects && !line.include && !isCorrected(db, line));
}

/** Corrections that stand nowhere yet. */
export function openCorrections(
  db: Database,
  {items}: Pick<VoiceConfirmDraft, 'items'>,
): VoiceWorkLine[] {
  return items.filter(line => line.corrects && !isCorrected(db, line));
}

export function correctDraft(
  db: Database,
  {job, line: key}: NonNullable<ToldBefore['draft']>,
  qty: Quantity,
  deps: ServiceDeps,
): void {
  const told = openDictation(db, job);
  if (!told) return;
  const items = changedLine(told.start.items, key, {qty: qtyToInput(qty)});
  storeDraft(db, job, withWorks(db, told.start, items, told.heard), deps);
}
