/*
 * Keeps a line for each deletion, while the record itself stays in its own table, marked by
 * deleted_at. A deletion marks the record first and then calls putInTrash, which stores a label,
 * date and amount as they are at that moment. leaveTrash closes the open lines once the record is
 * restored. Readers share one rule for which lines still count, and listTrash also looks at the
 * record, since a sync may have brought it back without touching the line.
 */
import {and, desc, eq, gte, inArray, isNotNull, isNull, sql} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import type {RecordTable} from '#/db/has-rows';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {
  cashOps,
  materials,
  materialUses,
  objects,
  outputs,
  purchaseItems,
  purchases,
  stockMoves,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {llmJobs, trash} from '#/db/schema/records';
import {teamDrafts} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {
  amountOf,
  DAY_MS,
  groupBy,
  inLine,
  inQuotes,
  localDay,
  qtyWithUnit,
  writeoffDay,
} from '#/domain';
import type {CrewRecord} from '#/ledger/crews/guards';
import type {CrewEntity} from '#/ledger/crews/links';
import {ACCEPTED_STATUSES} from '#/ledger/crews/revisions';
import {CASH_KIND_LABEL, cashCategoryLabel, JOB_KIND_LABEL, MATERIAL_GONE} from '#/ledger/labels';
import {isBackFromElsewhere} from './versions';

/**
 * TrashKind comes from this list, and both TABLES and REMAINS must cover it: a kind added here
 * does not compile until it has a table and a description.
 */
export const TRASH_KINDS = [
  'output',
  'purchase',
  'cash',
  'writeoff',
  'move',
  'use',
  'object',
  'material',
  'work_type',
  'job',
] as const;
export type TrashKind = (typeof TRASH_KINDS)[number];

/** How long a deleted record can be brought back. */
export const TRASH_DAYS = 30;

export interface TrashRow {
  /**
   * The id of the trash line, not of the deleted record.
   */
  id: string;
  kind: TrashKind;
  label: string;
  record_date: string | null;
  amount: Money | null;
  object_id: string | null;
  /**
   * The name is read from the object now, even if that is deleted too, while the label keeps what
   * was true at the deletion.
   */
  object_name: string | null;
  /**
   * The time of the trash line, which may be later than the record's own deleted_at.
   */
  deleted_at: string;
  days_left: number;
  /** Set where a crew member deleted it while the object's owner accepted it, in whose books it stays. */
  accepted: CrewRecord | null;
}

/**
 * Checked with satisfies rather than annotated, so that each kind keeps its exact table type and
 * Row can infer the columns from it.
 */
const TABLES = {
  output: outputs,
  purchase: purchases,
  cash: cashOps,
  writeoff: writeoffs,
  move: stockMoves,
  use: materialUses,
  object: objects,
  material: materials,
  work_type: workTypes,
  job: llmJobs,
} satisfies Record<TrashKind, RecordTable>;

type Row<Kind extends TrashKind> = (typeof TABLES)[Kind]['$inferSelect'];

/** What the trash shows of a deleted record, and others of one that is not. */
interface Remains {
  label: string;
  record_date?: string | null;
  amount?: Money | null;
  object_id?: string | null;
}

/**
 * Counts only the items that went at the same moment as the purchase. One taken out earlier has
 * another deleted_at and adds nothing.
 */
function worthOfItems(db: Database, purchaseId: string, deletedAt: string): Money {
  const items = db
    .select({qty: purchaseItems.qty, price: purchaseItems.price})
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchaseId), eq(purchaseItems.deleted_at, deletedAt)))
    .all();
  return amountOf(items);
}

/**
 * Gives, for example, "Кабель, 2,5 м". If the material has no row, a fixed label stands in for its
 * name and the unit is left out.
 */
function someOf(db: Database, {material_id, qty}: {material_id: string; qty: Quantity}): string {
  const material = findRow(db, materials, material_id);
  return `${material?.name ?? MATERIAL_GONE}, ${qtyWithUnit(qty, material?.unit)}`;
}

const REMAINS: {[Kind in TrashKind]: (row: Row<Kind>, db: Database) => Remains} = {
  output: ({work_date, total, object_id}) => {
    return {label: 'Выработка', record_date: work_date, amount: total, object_id};
  },
  // The amount is found by the purchase's deleted_at, so one that is not deleted has none, and
  // neither has one that the customer supplied.
  purchase: ({is_customer_supplied: fromCustomer, id, deleted_at, ...purchase}, db) => ({
    label: inLine(fromCustomer ? 'Материал заказчика' : 'Закупка', purchase.supplier),
    record_date: purchase.doc_date,
    amount: fromCustomer || !deleted_at ? null : worthOfItems(db, id, deleted_at),
    object_id: purchase.object_id,
  }),
  cash: ({kind, category, note, op_date, amount, object_id}) => {
    const label = inLine(CASH_KIND_LABEL[kind], cashCategoryLabel(category), note);
    return {label, record_date: op_date, amount, object_id};
  },
  writeoff(writeoff, db) {
    const {cost: amount, object_id} = writeoff;
    const label = inLine('Списание', someOf(db, writeoff));
    // The day is a local one: a write-off booked at 22:30 UTC on 10 March is dated 11 March in
    // Moscow.
    return {label, record_date: writeoffDay(writeoff), amount, object_id};
  },
  move(move, db) {
    const {move_date: record_date, to_object_id, from_object_id} = move;
    const label = inLine('Перемещение', someOf(db, move));
    // A move between two objects is listed under the receiving one. The source counts only when
    // there is no receiver, as on the way back to the warehouse.
    return {label, record_date, object_id: to_object_id ?? from_object_id};
  },
  use({material_id, use_date: record_date, cost: amount, object_id}, db) {
    const name = findRow(db, materials, material_id)?.name ?? MATERIAL_GONE;
    return {label: inLine('Использование', name), record_date, amount, object_id};
  },
  object: ({name}) => ({label: inLine('Объект', name)}),
  material: ({name}) => ({label: inLine('Материал', name)}),
  work_type: ({name}) => ({label: inLine('Работа', name)}),
  job(job) {
    // Both columns hold JSON that may be absent, so an empty object takes its place. The casts
    // check nothing: any field may be missing.
    const {object_id} = (storedJson(job.context_json) ?? {}) as {object_id?: string | null};
    const {transcript} = (storedJson(job.result_json) ?? {}) as {transcript?: string | null};
    const label = inLine(JOB_KIND_LABEL[job.kind], transcript ? inQuotes(transcript) : null);
    // A job has no date of its own, so the day it was created is shown.
    return {label, record_date: localDay(job.created_at), object_id};
  },
};

export function remainsOf<Kind extends TrashKind>(
  db: Database,
  kind: Kind,
  recordId: string,
): Remains | null {
  // Null means that there is no such row. One that is not deleted is described as well.
  const row = findRow(db, TABLES[kind], recordId);
  return row ? REMAINS[kind](row, db) : null;
}

/**
 * The last step of a deletion, in its transaction. What was deleted between the record's own
 * `deleted_at` and the time of this line comes back together with the record.
 */
export function putInTrash(
  db: Database,
  kind: TrashKind,
  recordId: string,
  deps: ServiceDeps,
): void {
  // Read after the record was marked deleted, because the worth of a purchase depends on that
  // mark.
  const remains = remainsOf(db, kind, recordId);
  if (remains) addRow(db, trash, {kind, record_id: recordId, ...remains}, deps);
}

/** What came of the record is in the books again. */
export function leaveTrash(
  db: Database,
  recordId: string,
  restoredId: string,
  deps: ServiceDeps,
): void {
  // Every open line of the record is closed, whatever its age, so an earlier deletion cannot show
  // up again. The restored id may differ from the record's, and the search for versions follows it
  // from one to the other.
  const now = deps.now();
  db.update(trash)
    .set({restored_at: now, restored_id: restoredId, updated_at: now})
    .where(and(eq(trash.record_id, recordId), isNull(trash.restored_at)))
    .run();
}

/**
 * Another device or a restored copy, which know nothing of this trash, may have brought it back. And a copy
 * may lack it until the account has told of it.
 */
function isGone(db: Database, kind: TrashKind, recordId: string): boolean {
  const {id, deleted_at} = TABLES[kind];
  // A record with no row counts as not gone, so its line stays hidden. Only for a deleted one are
  // the versions searched, and kinds whose edits make no new records are decided by this mark
  // alone.
  const isDeleted = hasAny(db, TABLES[kind], and(eq(id, recordId), isNotNull(deleted_at)));
  return isDeleted && !isBackFromElsewhere(db, kind, recordId);
}

/** Lines older than this have run out of their days. */
export function trashCutoff(now: string): string {
  // The result is compared with created_at as text, which works because ISO times in UTC sort by
  // time. For 2026-03-31T00:00:00.000Z it is 2026-03-01T00:00:00.000Z, and a line of that very
  // instant is still kept.
  return new Date(Date.parse(now) - TRASH_DAYS * DAY_MS).toISOString();
}

const isKept = (now: string) =>
  and(isNull(trash.restored_at), isNull(trash.deleted_at), gte(trash.created_at, trashCutoff(now)));

/** Whether one of these deleted records can still be brought back. */
export function liesInTrash(
  db: Database,
  ids: readonly string[],
  deps: Pick<ServiceDeps, 'now'>,
): boolean {
  // Asks the lines alone. Unlike listTrash, it does not check that the records are still deleted,
  // so callers should pass ids of deleted ones.
  return hasAny(db, trash, and(isOneOf(trash.record_id, ids), isKept(deps.now())));
}

export function listTrash(
  db: Database,
  deps: Pick<ServiceDeps, 'now'>,
  which: 'all' | 'accepted' = 'all',
): TrashRow[] {
  // Read once, so that the cutoff and the days left agree.
  const now = deps.now();
  const {record_entity, local_id, status} = teamDrafts;
  const isOfLine = and(
    inArray(record_entity, ['outputs', 'purchases', 'writeoffs']),
    eq(local_id, trash.record_id),
  );
  // Runs inside the main query for each line, as a single value: the limit keeps it to one row,
  // and without an accepted draft it is null. That null both filters for 'accepted' and leaves the
  // accepted field empty.
  const acceptance = db
    .select({record_entity})
    .from(teamDrafts)
    .where(and(isOfLine, inArray(status, ACCEPTED_STATUSES)))
    .limit(1);
  const entity = sql<CrewEntity | null>`${acceptance}`;
  // The left join keeps lines without an object, such as those of cards. The newest come first,
  // and the grouping below relies on it: the first line of each record is taken as its latest.
  const lines = db
    .select({line: trash, object: objects.name, entity})
    .from(trash)
    .leftJoin(objects, eq(objects.id, trash.object_id))
    .where(and(isKept(now), which === 'accepted' ? isNotNull(entity) : undefined))
    .orderBy(desc(trash.created_at), desc(trash.id))
    .all();
  // Another device may have brought a card back, and it was deleted again.
  return Array.from(groupBy(lines, ({line}) => line.record_id).values(), ([latest]) => latest)
    .filter(({line}) => isGone(db, line.kind as TrashKind, line.record_id))
    .map(({line, object, entity}) => ({
      id: line.id,
      kind: line.kind as TrashKind,
      label: line.label,
      record_date: line.record_date,
      amount: line.amount,
      object_id: line.object_id,
      object_name: object,
      deleted_at: line.created_at,
      days_left: daysLeft(line.created_at, now),
      accepted: entity && {entity, id: line.record_id},
    }));
}

function daysLeft(deletedAt: string, now: string): number {
  // Only full days count as gone, so the whole first day shows 30.
  const gone = Math.floor((Date.parse(now) - Date.parse(deletedAt)) / DAY_MS);
  // A line exactly thirty days old is still listed, and would otherwise show 0.
  return Math.max(1, TRASH_DAYS - gone);
}
