import {eq} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {RecordTable} from '#/db/has-rows';
import {hasLive} from '#/db/has-rows';
import {cashOps, materialUses, outputs, purchases, stockMoves, writeoffs} from '#/db/schema/ledger';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {deleteCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteMove} from '#/ledger/stock/moves';
import {deleteUse} from '#/ledger/stock/reusable';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {standing} from '#/ledger/successors';

/** Those of the feeds' events: a list hides the one named "{kind}-{id}". */
export type RecordKind = 'output' | 'purchase' | 'cash' | 'writeoff' | 'move' | 'use';

interface Kind {
  label: string;
  table: RecordTable & {id: SQLiteColumn};
  remove: (db: Database, id: string, deps: ServiceDeps) => void;
}

const RECORDS: Record<RecordKind, Kind> = {
  output: {label: 'выработка', table: outputs, remove: deleteOutput},
  purchase: {label: 'закупка', table: purchases, remove: deletePurchase},
  cash: {label: 'операция', table: cashOps, remove: deleteCashOp},
  writeoff: {label: 'списание', table: writeoffs, remove: deleteWriteoff},
  move: {label: 'перемещение', table: stockMoves, remove: deleteMove},
  use: {label: 'использование', table: materialUses, remove: deleteUse},
};

export const recordLabel = (kind: RecordKind) => RECORDS[kind].label;

/** What the owner of a crew's object has corrected since the user asked goes under its new id. */
export function deleteRecord(db: Database, kind: RecordKind, id: string, deps: ServiceDeps): void {
  const {table, remove} = RECORDS[kind];
  const now = standing(id, at => (hasLive(db, table, eq(table.id, at)) ? at : null));
  remove(db, now ?? id, deps);
}
