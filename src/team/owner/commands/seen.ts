import {eq} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {RecordTable} from '#/db/has-rows';
import {cashOps, writeoffs} from '#/db/schema/ledger';
import {PURCHASE_GONE} from '#/ledger/buying/purchase-edits';
import type {CashOp} from '#/ledger/money/cash';
import {getCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import {OUTPUT_GONE} from '#/ledger/output/output-edits';
import {standing} from '#/ledger/trash/versions';

// The books may have moved on since the cabinet's page was loaded.

const changedOnPhone = (subject: string) =>
  `${subject} на телефоне - обновите страницу кабинета и повторите`;

const CASH_OP_CHANGED = changedOnPhone('Операция изменилась');
export const OUTPUT_CHANGED = changedOnPhone('Выработка изменилась');
export const PURCHASE_CHANGED = changedOnPhone('Закупка изменилась');
export const WRITEOFF_CHANGED = changedOnPhone('Списание изменилось');
export const MOVE_CHANGED = changedOnPhone('Перемещение изменилось');
export const PRICES_CHANGED = 'Цены уже поменяли на телефоне - обновите страницу';

export const WORK_TYPE_GONE = 'Вид работ не найден на телефоне - обновите страницу кабинета';
export const PRICE_LINE_GONE = 'Работа уже убрана из прайса объекта';
const OBJECT_GONE = 'Объект не найден на телефоне - обновите страницу кабинета';

const SEEN = {
  output: {changed: OUTPUT_CHANGED, gone: OUTPUT_GONE},
  purchase: {changed: PURCHASE_CHANGED, gone: PURCHASE_GONE},
  writeoff: {changed: WRITEOFF_CHANGED, gone: 'Списание уже удалено'},
  move: {changed: MOVE_CHANGED, gone: 'Перемещение уже удалено'},
  cash: {changed: CASH_OP_CHANGED, gone: 'Операция уже удалена'},
};

export type SeenKind = keyof typeof SEEN;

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
  const plain = (value: unknown) => (value === '' ? null : (value ?? null));
  return plain(one) === plain(other);
}

export function assertSeen<Expected extends object>(
  row: NoInfer<Record<keyof Expected, unknown>>,
  expected: Expected,
  message: string,
): void {
  for (const field of Object.keys(expected) as (keyof Expected)[]) {
    const stored = typeof expected[field] === 'boolean' ? Boolean(row[field]) : row[field];
    if (!same(stored, expected[field])) throw new DomainError(message);
  }
}

/**
 * What stands in the place of the record that a page has shown. Only what nothing has come of may be
 * called deleted, or the user enters it again.
 */
export function recordSeen(db: Database, kind: SeenKind, id: string): string {
  const [now, ...others] = standing(db, kind, [id]);
  if (now && others.length === 0) return now;
  const {changed, gone} = SEEN[kind];
  throw new DomainError(now || isPartOfStanding(db, kind, id) ? changed : gone);
}

/** For an edit that replaces more of the record than the page tells it has seen. */
export function assertUncorrected(db: Database, kind: SeenKind, id: string): void {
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

export function seenCashOp(db: Database, opId: string, expected: Partial<CashOp>): CashOp {
  const op = getCashOp(db, recordSeen(db, 'cash', opId));
  assertSeen(op, expected, CASH_OP_CHANGED);
  return op;
}
