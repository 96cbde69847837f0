/*
 * Moves one day's personal outputs to a crew's object as drafts that its owner will check. A plan
 * is built from reads alone: each output is matched against the crew's price list, gets its note
 * and photos, and either a reason to stay or null. The same plan serves for the text shown
 * beforehand and for the move itself. The move plans twice, first to work out ids asynchronously,
 * then inside one transaction, where only outputs that are still unblocked and have ids are turned
 * into drafts and deleted.
 */
import {and, asc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {
  materialUses,
  objectWorks,
  outputItems,
  outputPhotos,
  outputs,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {formatQty, qtyWithUnit} from '#/domain';
import {deleteOutputTx} from '#/ledger/output/output-edits';
import type {Sha1} from '#/sync/name-ids';
import {uuidV5} from '#/sync/name-ids';
import {
  draftFile,
  REQUEST_FILES_LIMIT,
  REQUEST_LINES_LIMIT,
} from '#/team/member/drafts/draft-format';
import {saveDraftTx} from '#/team/member/drafts/free-drafts';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {draftNames} from './targets';
import type {DraftLine, PersonalItem, UnmatchedItem} from './work-lines';
import {fullNote, NOTE_MAX, personalToMemberLines} from './work-lines';

export const MOVE_PHOTOS_LIMIT = REQUEST_FILES_LIMIT;
/**
 * Part of every derived id: with another value, an output moved before and then restored would get
 * a second draft instead of its old one.
 */
export const TEAM_MOVE_NAMESPACE = '3f1c9b52-7d64-4a8e-b0c3-5e2a91d7f648';

/** What would become of one output of the member's own books on the crew's object. */
export interface MoveEntry {
  outputId: string;
  date: string;
  lines: DraftLine[];
  /**
   * These works are also written into the note, so the owner reads them there and not among the
   * lines.
   */
  unmatched: UnmatchedItem[];
  note: string;
  photos: string[];
  /** Why it stays where it is. */
  blocked: string | null;
}

interface PersonalOutput {
  id: string;
  note: string | null;
  items: PersonalItem[];
}

export function todayPersonalOutputs(
  db: Database,
  objectId: string,
  date: string,
): PersonalOutput[] {
  // The inner joins yield a row per item, so an output without live items gives no row and is
  // absent from the plan.
  const rows = db
    .select({
      id: outputs.id,
      note: outputs.note,
      item: {name: workTypes.name, unit: workTypes.unit, qty: outputItems.qty},
    })
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        eq(outputs.work_date, date),
        isNull(outputs.deleted_at),
        isNull(outputItems.deleted_at),
      ),
    )
    .orderBy(asc(outputs.created_at), asc(outputs.id), asc(outputItems.id))
    .all();
  // A Map keeps the order of first insertion, so the outputs stay sorted by creation time while
  // their item rows are gathered under one id.
  const found = new Map<string, PersonalOutput>();
  for (const {id, note, item} of rows) {
    found.set(id, {id, note, items: [...(found.get(id)?.items ?? []), item]});
  }
  return [...found.values()];
}

function photosOnPhone(db: Database, outputId: string): string[] {
  return db
    .select({uri: outputPhotos.uri})
    .from(outputPhotos)
    .where(and(eq(outputPhotos.output_id, outputId), isNull(outputPhotos.deleted_at)))
    .orderBy(asc(outputPhotos.created_at), asc(outputPhotos.id))
    .all()
    .flatMap(({uri}) => (uri.startsWith('file://') ? uri : []));
}

/**
 * The first obstacle found is the one reported. An output with a write-off and no matching work is
 * told about the write-off, which would still be in the way after the price list was extended.
 */
function obstacle(db: Database, {outputId, lines, note, photos}: Omit<MoveEntry, 'blocked'>) {
  if ([writeoffs, materialUses].some(table => hasLive(db, table, eq(table.output_id, outputId)))) {
    return 'по ней списан материал - при переносе списание пропало бы. Удалите списание или перенесите запись вручную';
  }
  if (lines.length === 0) return 'ни одна работа не нашлась в прайсе бригады - перенесите вручную';
  // Measures the finished note, with the opening phrase and the unmatched works, so a short note
  // of the member's own can still end up too long.
  if (note.length > NOTE_MAX) {
    return `примечание вышло бы длиннее ${NOTE_MAX} символов (много работ не из прайса) - перенесите вручную`;
  }
  if (photos.length > MOVE_PHOTOS_LIMIT) {
    return `фото больше ${MOVE_PHOTOS_LIMIT} - перенесите вручную`;
  }
  // Counts lines after merging: several items of one work take up a single line.
  if (lines.length > REQUEST_LINES_LIMIT) {
    return `работ больше ${REQUEST_LINES_LIMIT} - перенесите вручную`;
  }
  return null;
}

export function planMoveToBrigade(
  db: Database,
  objectId: string,
  target: MemberObject,
  date: string,
): MoveEntry[] {
  return todayPersonalOutputs(db, objectId, date).map(output => {
    const {lines, unmatched} = personalToMemberLines(target, output.items);
    const note = fullNote(unmatched, 'Перенесено из личного учёта', output.note);
    const photos = photosOnPhone(db, output.id);
    // Everything but the reason is put together first, because the obstacles are judged on the
    // finished lines, note and photos.
    const entry = {outputId: output.id, date, lines, unmatched, note, photos};
    return {...entry, blocked: obstacle(db, entry)};
  });
}

export function describeMovePlan(plan: readonly MoveEntry[]): string {
  // The blocking reason carries no full stop of its own; it is added here. Parts that don't apply
  // come out as false and are filtered away, leaving no blank lines.
  const describe = ({blocked, lines, unmatched, photos}: MoveEntry, index: number) => {
    if (blocked) return `Запись ${index + 1}: останется в личном учёте - ${blocked}.`;
    const missing = unmatched.map(({said, qty, unit}) => `${said} ${qtyWithUnit(qty, unit)}`);
    return [
      `Запись ${index + 1} - работами:`,
      ...lines.map(({label, qty}) => `• ${label} - ${formatQty(qty)}`),
      missing.length > 0 && `Примечанием (нет в прайсе бригады): ${missing.join('; ')}`,
      photos.length > 0 && `Фото: ${photos.length}`,
    ]
      .filter(Boolean)
      .join('\n');
  };
  return plan.map(describe).join('\n\n');
}

/** An output gets a new id each time it is brought back from the trash. */
function firstIdOf(db: Database, outputId: string): string {
  // Walks back through the trash: if A was restored as B and B as C, then C leads to B and B to A,
  // where no row is found. A row that names the same id on both sides ends the walk instead of
  // looping.
  const earlier = db
    .select({id: trash.record_id})
    .from(trash)
    .where(eq(trash.restored_id, outputId))
    .get();
  return earlier && earlier.id !== outputId ? firstIdOf(db, earlier.id) : outputId;
}

/** Made from the output's own id, so that moving it again asks the owner for nothing twice. */
async function movedIds(db: Database, {outputId, photos}: MoveEntry, sha1: Sha1) {
  const first = firstIdOf(db, outputId);
  // The id depends only on the first output id and the name, so the same output and photo give the
  // same ids on every run.
  const idOf = (name: string) => uuidV5(TEAM_MOVE_NAMESPACE, `team-move:${first}:${name}`, sha1);
  const files = new Map<string, string>();
  for (const uri of photos) files.set(uri, await idOf(`file:${uri}`));
  return {draft: {id: await idOf('draft'), request_id: await idOf('request')}, files};
}

/** Turns a day's outputs into drafts for the owner and puts them in the trash: all, or none. */
export async function moveTodayToBrigade(
  db: Database,
  objectId: string,
  target: MemberObject,
  date: string,
  deps: ServiceDeps & {sha1: Sha1},
): Promise<{moved: number; kept: MoveEntry[]}> {
  // Hashing is asynchronous and the transaction's callback is not, so all ids must be ready before
  // it starts.
  const idsByOutput = new Map<string, Awaited<ReturnType<typeof movedIds>>>();
  for (const entry of planMoveToBrigade(db, objectId, target, date)) {
    if (!entry.blocked) idsByOutput.set(entry.outputId, await movedIds(db, entry, deps.sha1));
  }

  const move = (tx: Database, {outputId, blocked, lines, note, photos}: MoveEntry): boolean => {
    const ids = idsByOutput.get(outputId);
    // An output entered meanwhile has no ids, and a photo added meanwhile has none in the map.
    // Either way the output stays for the next move, so a kept entry may have a null reason.
    if (blocked || !ids || photos.some(uri => !ids.files.has(uri))) return false;
    const {space, object_id} = target;
    const files = photos.map(uri => draftFile(uri, ids.files.get(uri)!));
    const body = {date, items: lines, note, customer: false, files, ...draftNames(target)};
    // The draft is saved before its output is deleted, and both use the same transaction, so a
    // refused draft doesn't cost the member his record.
    saveDraftTx(tx, {space, object_id, kind: 'work', body}, deps, ids.draft);
    deleteOutputTx(tx, outputId, deps);
    return true;
  };
  return immediately(db, tx => {
    // The books may have changed while the ids were worked out.
    const plan = planMoveToBrigade(tx, objectId, target, date);
    const kept: MoveEntry[] = [];
    // Entries come from the fresh plan, so an output deleted during the hashing counts neither as
    // moved nor as kept.
    for (const entry of plan) if (!move(tx, entry)) kept.push(entry);
    return {moved: plan.length - kept.length, kept};
  });
}
