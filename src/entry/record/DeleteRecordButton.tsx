import {useRef} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {rehearse} from '#/db/immediately';
import {formatDate} from '#/domain';
import {sentReportWarning} from '#/ledger/bills/sent-report-warning';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {deleteCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteMove} from '#/ledger/stock/moves';
import {deleteUse} from '#/ledger/stock/reusable';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {syncEveningReminder} from '#/notify/evening-sync';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {leave} from '#/ui/navigation/leave';
import {deleteWithUndo} from '#/ui/undo/pending-delete';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';

type Deletion = (db: Database, id: string, deps: ServiceDeps) => void;

/** The kinds are those of the feeds' events: a list hides the one named "{kind}-{id}". */
const RECORDS = {
  output: {label: 'выработка', remove: deleteOutput},
  purchase: {label: 'закупка', remove: deletePurchase},
  cash: {label: 'операция', remove: deleteCashOp},
  writeoff: {label: 'списание', remove: deleteWriteoff},
  move: {label: 'перемещение', remove: deleteMove},
  use: {label: 'использование', remove: deleteUse},
} satisfies Record<string, {label: string; remove: Deletion}>;

type DeleteRecordButtonProps = {
  kind: keyof typeof RECORDS;
  id: string;
  objectId: string | null;
  /** The record's day. */
  date?: string;
};

/** Deletes the record of an edit screen, which closes at once; for a while it can be brought back. */
export function DeleteRecordButton({kind, id, objectId, date}: DeleteRecordButtonProps) {
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();
  // Two quick taps ask twice.
  const requested = useRef(false);
  const {label, remove} = RECORDS[kind];

  const request = () => {
    if (requested.current) return;
    requested.current = true;
    deleteWithUndo(
      `${kind}-${id}`,
      date ? `${label} за ${formatDate(date)}` : label,
      // Runs when this screen is gone, so a refusal must not depend on it.
      () => {
        if (attempt(() => remove(db, id, seedDeps))) void syncEveningReminder();
      },
      () => {},
    );
    leave('/');
  };
  const ask = () => {
    // Refused after the five seconds, the record would come back to somebody who has gone on.
    if (!attempt(() => rehearse(db, tx => remove(tx, id, seedDeps)))) return;
    const warning = date ? sentReportWarning(db, objectId, date) : null;
    appAlert(`Удалить: ${label}?`, warning ?? 'Пять секунд можно будет вернуть.', [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Удалить', style: 'destructive', onPress: request},
    ]);
  };
  return <Button title="Удалить" icon="trash-2" kind="danger" onPress={ask} />;
}
