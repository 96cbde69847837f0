import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteMove} from '#/ledger/stock/moves';
import {deleteUse} from '#/ledger/stock/reusable';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {recordNow} from '#/ledger/trash/versions';
import {changeWork} from '#/reports/sending/owed-by-word';
import {deletePayment} from '#/reports/sending/price-for-all';

/** Those of the feeds' events: a list hides the one named "{kind}-{id}". */
export type RecordKind = 'output' | 'purchase' | 'cash' | 'writeoff' | 'move' | 'use';

/** A record as it is stored, whatever its form says by now. */
export interface StoredRecord {
  kind: RecordKind;
  id: string;
  /** Of a kind that no report holds, none. */
  objectId: string | null;
  date: string;
}

/** One of those that a crew member sends to an owner, too. */
export const crewsRecord = <Kind extends 'output' | 'purchase' | 'writeoff'>(
  kind: Kind,
  {id, object_id: objectId}: {id: string; object_id: string | null},
  date: string,
) => ({kind, entity: `${kind}s` as const, id, objectId, date});

interface Kind {
  label: string;
  remove: (db: Database, id: string, deps: ServiceDeps) => void;
}

const RECORDS: Record<RecordKind, Kind> = {
  output: {
    label: 'выработка',
    remove: (db, id, deps) => changeWork(db, id, tx => deleteOutput(tx, id, deps), deps),
  },
  purchase: {label: 'закупка', remove: deletePurchase},
  cash: {label: 'операция', remove: deletePayment},
  writeoff: {label: 'списание', remove: deleteWriteoff},
  move: {label: 'перемещение', remove: deleteMove},
  use: {label: 'использование', remove: deleteUse},
};

export const recordLabel = (kind: RecordKind) => RECORDS[kind].label;

/** What the owner of a crew's object has corrected since the user asked goes under its new id. */
export function deleteRecord(db: Database, kind: RecordKind, id: string, deps: ServiceDeps): void {
  RECORDS[kind].remove(db, recordNow(db, kind, id), deps);
}
