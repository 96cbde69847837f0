import {BackupError} from '#/backup/backup-error';
import {EMPTIED_TABLES, IN_ACCOUNT, isTeamTable, travellingRows} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {hasColumn, inTransaction, tablesOf} from '#/backup/sql-runner';
import {RETURN_UNFINISHED, transfersIn} from '#/backup/transfers';
import {storedJson} from '#/db/stored-json';
import {DICTIONARIES, ENTITY_ORDER} from '#/sync/capture/entity-order';
import {quote} from '#/sync/capture/statements';

const DAMAGED_TRANSFER = 'Повреждён архив переноса';

/** Takes out of a snapshot, over a connection to it, all that belongs to this phone and not to the books. */
export function stripDeviceSettings(snapshot: SqlRunner): void {
  const {isWorkspace, hasPreparedReturn, markerPhases} = transfersIn(snapshot);
  if (isWorkspace) {
    throw new BackupError('Для копии бригады нужно резервирование с учётом пространства.');
  }
  if (hasPreparedReturn) throw new BackupError(RETURN_UNFINISHED);
  if (markerPhases.some(phase => phase === 'applied' || phase === 'rolling_back')) {
    throw new BackupError('Сначала завершите перенос объекта.');
  }
  inTransaction(snapshot, () => {
    if (markerPhases.includes('active')) dropTransferredObjects(snapshot);
    dropPhoneRows(snapshot);
  });
}

function dropPhoneRows(snapshot: SqlRunner): void {
  const tables = tablesOf(snapshot);
  for (const table of EMPTIED_TABLES) {
    if (tables.includes(table)) snapshot.exec(`DELETE FROM ${table}`);
  }
  // Before the team's tables: the snapshot has the live triggers, which note this in the outbox.
  if (hasColumn(snapshot, 'objects', 'shared_at')) {
    snapshot.exec('UPDATE objects SET shared_at = NULL WHERE shared_at IS NOT NULL');
  }
  if (tables.includes('_team_state')) noteAccount(snapshot);
  for (const table of [...tables.filter(isTeamTable), 'settings']) {
    snapshot.exec(`DELETE FROM ${quote(table)} WHERE NOT (${travellingRows(table)})`);
  }
}

/** While restored books have yet to hear from their account, they know of it only what their copy has said. */
function noteAccount(snapshot: SqlRunner): void {
  snapshot.exec(`
    DELETE FROM settings
    WHERE key = '${IN_ACCOUNT}' AND EXISTS (SELECT 1 FROM _team_state WHERE restored = 0);
    INSERT INTO settings (id, created_at, updated_at, key, value)
    SELECT '${IN_ACCOUNT}', now, now, '${IN_ACCOUNT}', '1'
    FROM _team_state, (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS now)
    WHERE cursor > 0 AND restored = 0`);
}

/** An object that was handed to a crew's workspace lives there; what is left of it here is stale. */
function dropTransferredObjects(snapshot: SqlRunner): void {
  const markers = snapshot.all<{object_id: string; archive_json: string}>(
    `UPDATE razu_transfer_markers SET phase = 'rolled_back' WHERE phase = 'active'
     RETURNING object_id, archive_json`,
  );
  const records = markers.flatMap(({archive_json}) => transferredRecords(archive_json));
  for (const {object_id} of markers) {
    snapshot.run('DELETE FROM trash WHERE object_id = ?', [object_id]);
    snapshot.run(
      `DELETE FROM llm_jobs
       WHERE CASE WHEN json_valid(context_json) THEN context_json ->> '$.object_id' END = ?`,
      [object_id],
    );
  }
  for (const {id} of records) snapshot.run('DELETE FROM trash WHERE record_id = ?', [id]);
  for (const entity of [...ENTITY_ORDER].reverse()) {
    for (const {table, id} of records) {
      if (table === entity) snapshot.run(`DELETE FROM ${entity} WHERE id = ?`, [id]);
    }
  }
}

function transferredRecords(archiveJson: string): {table: string; id: string}[] {
  const archive = storedJson(archiveJson);
  if (!Array.isArray(archive)) throw new BackupError(DAMAGED_TRANSFER);
  return (archive as [table: string, records: {id: string}[]][]).flatMap(([table, records]) => {
    if (DICTIONARIES.some(entity => entity === table)) return [];
    if (!ENTITY_ORDER.some(entity => entity === table)) throw new BackupError(DAMAGED_TRANSFER);
    return records.map(({id}) => ({table, id}));
  });
}
