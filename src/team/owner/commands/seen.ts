import {eq} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {RecordTable} from '#/db/has-rows';
import type {CashOp} from '#/ledger/money/cash';
import {getCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import {recordNow} from '#/ledger/trash/versions';

// The books may have moved on since the cabinet's page was loaded.

export const changedOnPhone = (subject: string) =>
  `${subject} на телефоне - обновите страницу кабинета и повторите`;

export const CASH_OP_CHANGED = changedOnPhone('Операция изменилась');
export const OUTPUT_CHANGED = changedOnPhone('Выработка изменилась');
export const PURCHASE_CHANGED = changedOnPhone('Закупка изменилась');
export const WRITEOFF_CHANGED = changedOnPhone('Списание изменилось');
export const MOVE_CHANGED = changedOnPhone('Перемещение изменилось');
export const PRICES_CHANGED = 'Цены уже поменяли на телефоне - обновите страницу';

export const WORK_TYPE_GONE = 'Вид работ не найден на телефоне - обновите страницу кабинета';
export const PRICE_LINE_GONE = 'Работа уже убрана из прайса объекта';
const OBJECT_GONE = 'Объект не найден на телефоне - обновите страницу кабинета';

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

export function seenCashOp(db: Database, opId: string, expected: Partial<CashOp>): CashOp {
  const op = getCashOp(db, recordNow(db, 'cash', opId));
  assertSeen(op, expected, CASH_OP_CHANGED);
  return op;
}
