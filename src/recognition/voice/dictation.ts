import {and, desc, eq, isNull, lt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {outputItems, outputs} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {CalledAlso, Money} from '#/domain';
import {formatRub, isIsoDate, kopecksToInput, localDay} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {Job} from '#/ledger/jobs/jobs';
import {
  capturedOn,
  getJob,
  jobContext,
  jobDraft,
  jobResult,
  liveJob,
  saveJobDraft,
} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {getObject} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {recordNow} from '#/ledger/trash/versions';
import {boughtPack} from '#/recognition/bought-pack';
import type {VoiceConfirmDraft, VoiceLine, VoiceWorkLine} from './draft';
import {atPricesNow, isConfirmDraft, recognisedDraft} from './draft';
import {withoutReplaced, withWorks} from './followed-writeoffs';

/** A recognised day's work, as its screen finds it. */
export interface Dictation {
  job: Job;
  result: VoiceOutputResult;
  object: {id: string; name: string};
  /** Its prices are the owner's, and nobody else changes them. */
  isCrewObject: boolean;
  start: VoiceConfirmDraft;
  /** The work as it was recognised. */
  heard: readonly WorkVolume[];
  /** The user has been here before. */
  hasDraft: boolean;
}

/** Of one day. */
const MOST_PORTIONS = 12;

export interface PricedWork extends CalledAlso {
  /** The line of the object's price list. */
  id: string;
  unit: string;
  price: Money;
  label: string;
}

export function pricedWorks(db: Database, objectId: string): PricedWork[] {
  return listObjectPrice(db, objectId).map(({object_work_id: id, ...work}) => {
    return {...work, id, label: `${work.name} · ${formatRub(work.price)}/${work.unit}`};
  });
}

/** Null when there is nothing to confirm. A job that was booked opens too, and is refused later. */
export function openDictation(db: Database, jobId: string): Dictation | null {
  const job = getJob(db, jobId);
  const context = job && jobContext(job);
  // What a crew member dictates for an owner never goes into his own books.
  if (!job || context?.kind !== 'voice_output' || context.team) return null;
  const {data: result} = VoiceOutputResultSchema.safeParse(jobResult(job));
  const object = getObject(db, context.object_id ?? '');
  if (!result || !object) return null;

  const lists = {
    works: pricedWorks(db, object.id),
    materials: nameableMaterials(db, object.id),
    buyable: nameableMaterials(db),
    packOf: (id: string) => boughtPack(db, id),
  };
  // By the lines of the object it was recorded on, which a day that was moved has left.
  const heard = result.items.flatMap(({work_match, qty}) =>
    work_match ? {object_work_id: work_match, qty} : [],
  );
  const recognised = recognisedDraft(result, lists, capturedOn(job));
  // The material of corrected work stands with it.
  const asHeard = {...recognised, items: recognised.items.map(line => ({...line, include: true}))};
  const {writeoffs, ...asTold} = withWorks(
    db,
    withoutReplaced(db, asHeard),
    recognised.items,
    heard,
  );
  const fresh = {
    ...asTold,
    items: asTold.items.map(line => atPriceBefore(db, line, asTold.date)),
    // No volume has changed since it was told.
    writeoffs: writeoffs.map(({qtyFor: _, ...line}) => line),
    note: asTold.note || roomBefore(db, job, object.id, result),
  };
  const stored = jobDraft(job, isConfirmDraft);
  const start = stored && {
    ...stored,
    items: backAgain(db, atPricesNow(stored.items, lists.works)),
    writeoffs: backAgain(db, stored.writeoffs),
    date: stored.date && isIsoDate(stored.date) ? stored.date : fresh.date,
    photos: stored.photos ?? [],
    note: stored.note ?? fresh.note,
    buys: stored.buys ?? fresh.buys,
    isMoneyOnly: fresh.isMoneyOnly,
  };
  const isCrewObject = isBrigadeObject(db, object.id);
  const opened = {job, result, object, isCrewObject, heard};
  return {...opened, start: start ?? fresh, hasDraft: stored !== null};
}

/** He went to its record and has saved that, or says that it is right. */
export function isCorrected(db: Database, {isRecorded = false, corrects}: VoiceLine): boolean {
  const {record} = corrects ?? {};
  const hasChanged = (kind: 'output' | 'writeoff') => recordNow(db, kind, record!) !== record;
  return isRecorded || (record !== undefined && (hasChanged('output') || hasChanged('writeoff')));
}

/** Whoever came back without saving has corrected nothing, whatever is saved there later. */
function backAgain<Line extends VoiceLine>(db: Database, lines: readonly Line[]): Line[] {
  return lines.map(line => {
    const {record, ...corrects} = line.corrects ?? {};
    return record && !isCorrected(db, line) ? {...line, corrects} : line;
  });
}

/** More of a work costs what it cost earlier on that day, whatever the price list says. */
function atPriceBefore(db: Database, line: VoiceWorkLine, day: string): VoiceWorkLine {
  const {isFurther, work_match} = line;
  if (!isFurther || !work_match) return line;
  const [before] = db
    .select({price: outputItems.price})
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .where(
      and(
        eq(outputItems.object_work_id, work_match),
        eq(outputs.work_date, day),
        isNull(outputs.deleted_at),
        isNull(outputItems.deleted_at),
      ),
    )
    .orderBy(desc(outputs.created_at))
    .limit(1)
    .all();
  return before ? {...line, price: kopecksToInput(before.price)} : line;
}

/** «После обеда ещё семь» was done where he had told of before, on that day. */
function roomBefore(
  db: Database,
  {created_at}: Job,
  objectId: string,
  {items}: VoiceOutputResult,
): string {
  const further = items.flatMap(line => (line.is_further ? line.work_match : []));
  if (further.length === 0) return '';
  const told = db
    .select()
    .from(llmJobs)
    .where(and(eq(llmJobs.kind, 'voice_output'), lt(llmJobs.created_at, created_at)))
    .orderBy(desc(llmJobs.created_at))
    .limit(MOST_PORTIONS)
    .all();
  const rooms = told.flatMap(job => {
    const isOfDay = localDay(job.created_at) === localDay(created_at);
    if (!isOfDay || jobContext(job)?.object_id !== objectId) return [];
    const {data: before} = VoiceOutputResultSchema.safeParse(jobResult(job));
    const same = before?.items.filter(line => further.includes(line.work_match)) ?? [];
    return same.flatMap(line => line.room ?? before?.room ?? []);
  });
  return rooms[0] ?? '';
}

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
