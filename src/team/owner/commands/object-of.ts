import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps, objectWorks, outputs} from '#/db/schema/ledger';
import type {RecordRef} from '#/ledger/crews/origins';
import type {OwnerCommand} from './application';

/** The kinds that may name their object only through a row of the books. */
const THROUGH_ROW = new Map([
  ['object_work_price', {field: 'object_work_id', table: objectWorks}],
  ['cash_op_delete', {field: 'cash_op_id', table: cashOps}],
  ['output_edit', {field: 'output_id', table: outputs}],
]);

const fieldOf = (record: unknown, field: string) =>
  (record as Record<string, unknown> | null | undefined)?.[field];

function textOf(record: unknown, field: string): string | null {
  const value = fieldOf(record, field);
  return typeof value === 'string' ? value : null;
}

const endOf = (move: unknown) => textOf(move, 'to_object_id') ?? textOf(move, 'from_object_id');

/** The object whose card counts the command. The payload is unchecked, and may be any JSON. */
export function objectOf(db: Database, {kind, payload}: Omit<OwnerCommand, 'id'>): string | null {
  const named = textOf(payload, 'object_id');
  if (named !== null) return named;
  if (kind === 'stock_move') return endOf(payload);
  const through = THROUGH_ROW.get(kind);
  const rowId = through && textOf(payload, through.field);
  if (rowId) {
    const {table} = through;
    const row = db.select({object: table.object_id}).from(table).where(eq(table.id, rowId)).get();
    return row?.object ?? null;
  }
  const expected = fieldOf(payload, 'expected');
  const seen = textOf(expected, 'object_id') ?? endOf(expected);
  return seen ?? (kind === 'stock_move_edit' ? endOf(payload) : null);
}

/** Whose records the fields of a payload name: first what a command changes, then what it uses. */
const NAMED_BY = {
  output_id: 'outputs',
  purchase_id: 'purchases',
  writeoff_id: 'writeoffs',
  move_id: 'stock_moves',
  cash_op_id: 'cash_ops',
  buy_item_id: 'buy_items',
  norm_id: 'consumption_norms',
  object_work_id: 'object_works',
  work_type_id: 'work_types',
  material_id: 'materials',
};

/** Null for one that makes a record out of nothing else. */
export function recordOf({payload}: Pick<OwnerCommand, 'payload'>): RecordRef | null {
  for (const [field, entity] of Object.entries(NAMED_BY)) {
    const id = textOf(payload, field);
    if (id !== null) return {entity, id};
  }
  return null;
}

/** A file may be long in coming from the computer: what follows doesn't wait for such a command. */
export const namesFile = ({payload}: Pick<OwnerCommand, 'payload'>) =>
  textOf(payload, 'file_id') !== null;
