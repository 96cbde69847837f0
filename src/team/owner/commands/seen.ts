/*
 * Settles whether a request from the web cabinet still fits the books as its page showed them, and
 * throws a DomainError with a message for the user where it doesn't. An id from the page goes
 * first through recordSeen, which gives the id of the one record now standing in its place, or
 * else tells a changed record from a deleted one. seenRecord then reads the standing record and
 * holds it against the fields that the page sent. liveRow and liveObject answer the simpler
 * question of whether a row or an object is still there.
 */
import {eq} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {RecordTable} from '#/db/has-rows';
import {cashOps, writeoffs} from '#/db/schema/ledger';
import {getPurchaseForEdit, PURCHASE_GONE} from '#/ledger/buying/purchase-edits';
import {getCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import {getOutputForEdit, OUTPUT_GONE} from '#/ledger/output/output-edits';
import {getMove} from '#/ledger/stock/moves';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {standing} from '#/ledger/trash/versions';

// The books may have moved on since the cabinet's page was loaded.

const changedOnPhone = (subject: string) =>
  `${subject} на телефоне - обновите страницу кабинета и повторите`;

export const PRICES_CHANGED = 'Цены уже поменяли на телефоне - обновите страницу';

export const WORK_TYPE_GONE = 'Вид работ не найден на телефоне - обновите страницу кабинета';
export const PRICE_LINE_GONE = 'Работа уже убрана из прайса объекта';
const OBJECT_GONE = 'Объект не найден на телефоне - обновите страницу кабинета';

const SEEN = {
  output: {
    // The assertion leans on seenRecord, which passes only an id that recordSeen has found
    // standing.
    read: (db: Database, id: string) => getOutputForEdit(db, id)!.output,
    changed: changedOnPhone('Выработка изменилась'),
    gone: OUTPUT_GONE,
  },
  purchase: {
    read: (db: Database, id: string) => getPurchaseForEdit(db, id)!.purchase,
    changed: changedOnPhone('Закупка изменилась'),
    gone: PURCHASE_GONE,
  },
  writeoff: {
    read: getWriteoff,
    changed: changedOnPhone('Списание изменилось'),
    gone: 'Списание уже удалено',
  },
  move: {
    read: (db: Database, id: string) => getMove(db, id)!,
    changed: changedOnPhone('Перемещение изменилось'),
    gone: 'Перемещение уже удалено',
  },
  cash: {
    read: getCashOp,
    changed: changedOnPhone('Операция изменилась'),
    gone: 'Операция уже удалена',
  },
};

type SeenKind = keyof typeof SEEN;
type Seen<Kind extends SeenKind> = ReturnType<(typeof SEEN)[Kind]['read']>;

/**
 * Sums of fractions drift: 0.1 + 0.2 misses 0.3 by about 5.6e-17, which must not pass for a
 * correction.
 */
const FLOAT_ERROR = 1e-9;

export function found<Row>(row: Row | null | undefined, message: string): Row {
  if (!row) throw new DomainError(message);
  return row;
}

export function liveRow<Table extends RecordTable & {id: SQLiteColumn}>(
  db: Database,
  table: Table,
  id: string,
  message: string,
): Table['$inferSelect'] {
  const [row]: Record<string, unknown>[] = db.select().from(table).where(eq(table.id, id)).all();
  // A row with deleted_at set is refused with the same message as a missing one.
  return found(row?.deleted_at ? null : row, message);
}

/** Null, the warehouse, is always there. */
export function liveObject(db: Database, objectId: string | null): void {
  if (objectId) found(getObject(db, objectId), OBJECT_GONE);
}

export function same(one: unknown, other: unknown): boolean {
  if (typeof one === 'number' && typeof other === 'number') {
    return Math.abs(one - other) < FLOAT_ERROR;
  }
  // An empty text, null and undefined all count as nothing entered, while 0 and false remain
  // values of their own.
  const plain = (value: unknown) => (value === '' ? null : (value ?? null));
  return plain(one) === plain(other);
}

export function assertSeen<Expected extends object>(
  row: NoInfer<Record<keyof Expected, unknown>>,
  expected: Expected,
  message: string,
): void {
  // Only the fields that were sent are compared. A key sent as undefined still counts, and matches
  // only an empty field.
  for (const field of Object.keys(expected) as (keyof Expected)[]) {
    // A flag may be stored as 0 or 1, and 1 === true is false.
    const stored = typeof expected[field] === 'boolean' ? Boolean(row[field]) : row[field];
    if (!same(stored, expected[field])) throw new DomainError(message);
  }
}

/**
 * What stands in the place of the record that a page has shown. Only what nothing has come of may be
 * called deleted, or the user enters it again.
 */
export function recordSeen(db: Database, kind: SeenKind, id: string): string {
  // After a split several records stand for one id. None of them alone is what the page showed, so
  // that counts as changed.
  const [now, ...others] = standing(db, kind, [id]);
  if (now && others.length === 0) return now;
  const {changed, gone} = SEEN[kind];
  throw new DomainError(now || isPartOfStanding(db, kind, id) ? changed : gone);
}

/** For an edit that replaces more of the record than the page tells it has seen. */
export function assertUncorrected(db: Database, kind: SeenKind, id: string): void {
  // A correction may leave each field on the page as it was and still put another record in place,
  // so the ids are compared and not the values.
  if (recordSeen(db, kind, id) !== id) throw new DomainError(SEEN[kind].changed);
}

/** What an output has used and what a purchase has cost change with it. */
function isPartOfStanding(db: Database, kind: SeenKind, id: string): boolean {
  const partOf = (whole: 'output' | 'purchase', rows: {whole: string | null}[]) =>
    rows.some(row => row.whole && standing(db, whole, [row.whole]).length > 0);
  if (kind === 'writeoff') {
    const rows = db.select({whole: writeoffs.output_id}).from(writeoffs);
    return partOf('output', rows.where(eq(writeoffs.id, id)).all());
  }
  if (kind !== 'cash') return false;
  const rows = db.select({whole: cashOps.purchase_id}).from(cashOps);
  return partOf('purchase', rows.where(eq(cashOps.id, id)).all());
}

/** The record that a page has shown, which is still as it was there. */
export function seenRecord<Kind extends SeenKind>(
  db: Database,
  kind: Kind,
  id: string,
  expected: Partial<Seen<Kind>>,
): Seen<Kind> {
  const {read, changed} = SEEN[kind];
  // The row may bear another id than the one asked for: a correction that kept the sent fields as
  // they were is let through.
  const row = read(db, recordSeen(db, kind, id)) as Seen<Kind>;
  assertSeen(row, expected, changed);
  return row;
}
