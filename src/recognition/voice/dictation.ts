import {lt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {llmJobs} from '#/db/schema/records';
import {areTwoPrices, isIsoDate} from '#/domain';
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
  saveJobDraft,
} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {getObject} from '#/ledger/objects/objects';
import {missingObjectWorks} from '#/ledger/prices/object-price-list';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {boughtPack} from '#/recognition/bought-pack';
import {cardMeant} from '#/recognition/matching';
import {asMuchAsWrong} from './corrections';
import type {VoiceConfirmDraft, VoiceWriteoffLine} from './draft';
import {atPricesNow, isConfirmDraft, recognisedDraft} from './draft';
import {withUsual, withWorks} from './followed-writeoffs';
import {asOfRecord, backAgain, withoutPutRight} from './put-right';
import {asRecorded} from './spoken-of';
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
  if (!told) return null;
  const recorded = {...told, start: asRecorded(db, told)};
  return {...recorded, start: asMuchAsWrong(db, recorded)};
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
    if (named) return {...item, work_match: named.id || null};
    const match = works.find(({id}) => id === item.work_match);
    return match && areTwoPrices(item.work_name, match.name) ? {...item, work_match: null} : item;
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
  const used = {...now, writeoffs: backAgain(db, opened, now.writeoffs)};
  const corrected = withWorks(db, used, backAgain(db, opened, now.items), object.id);
  const placed = asOfRecord(db, opened, now, corrected);
  return {...opened, start: withoutPutRight(db, placed), hasDraft: stored !== null};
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
