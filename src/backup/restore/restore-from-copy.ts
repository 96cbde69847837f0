/*
 * Swaps the contents of the live books for those of another database file, attached to the same
 * connection as `bak`. The refusals come first: the phone's own unfinished transfers, then what
 * the attached file shows. The swap then runs in one transaction with foreign keys off and the
 * triggers dropped, and a check of the links near its end can still undo it all. `checkCopy` goes
 * the same way with no work at the end, so a caller can learn of a refusal before it changes
 * anything.
 */
import {BackupError, TOO_NEW} from '#/backup/backup-error';
import {
  ALL_ROWS,
  migrationCount,
  restorableTables,
  travellingRows,
  UNSENT_ROWS,
} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {columnsOf, countRows, inTransaction, tablesOf, withAttached} from '#/backup/sql-runner';
import {RETURN_UNFINISHED, transfersIn} from '#/backup/transfers';
import {engineMessage, isDamagedFile} from '#/db/engine-message';
import {quote} from '#/sync/capture/statements';
import {putBackInTrash, trashedSince} from './later-trash';
import {rebuildPlaces} from './rebuild-places';
import {withTeamReset} from './team-reset';

const NOT_A_COPY = 'это не копия Zurade Doda';

/**
 * A marker in another phase, such as `rolled_back`, doesn't stop a restore. `checkResettable` is
 * stricter for a start over: there `rolled_back` is the one phase that passes.
 */
const UNFINISHED_PHASES = ['applied', 'active', 'rolling_back'];

export interface RestoreResult {
  /** How many tables were copied. */
  tables: number;
  /** How many rows those hold now. */
  rows: number;
}

interface Folders {
  from: string;
  to: string;
}

/** Makes all refusals of `restoreFromCopy` that need no transaction. */
export function checkCopy(runner: SqlRunner, copyPath: string): void {
  withCheckedCopy(runner, copyPath, () => {});
}

/**
 * Replaces the books with those of the database file, in one transaction; `alongside` is its last
 * step. Addresses in the copy's documents folder become addresses in this phone's.
 */
export function restoreFromCopy(
  runner: SqlRunner,
  copyPath: string,
  copyDocuments: string,
  documents: string,
  alongside?: () => void,
): RestoreResult {
  return withCheckedCopy(runner, copyPath, () => {
    runner.exec('PRAGMA foreign_keys = OFF');
    try {
      return inTransaction(runner, () => {
        const folders = {from: copyDocuments, to: documents};
        const result = withTeamReset(runner, () =>
          withoutTriggers(runner, () => replaceTables(runner, folders)),
        );
        // Still inside the transaction: if this throws, the books are not replaced either.
        alongside?.();
        return result;
      });
    } finally {
      runner.exec('PRAGMA foreign_keys = ON');
    }
  });
}

function withCheckedCopy<T>(runner: SqlRunner, copyPath: string, work: () => T): T {
  // Looks at the phone's own tables alone, and so runs before the file is attached.
  refuseLiveTransfers(runner);
  try {
    return withAttached(runner, copyPath, 'bak', () => {
      refuseForeignCopy(runner);
      return work();
    });
  } catch (error) {
    // The attaching is inside the `try` as well, so a file that the engine can't read ends here as
    // `NOT_A_COPY`. Other errors, the refusals above among them, pass through unchanged.
    throw isDamagedFile(engineMessage(error)) ? new BackupError(NOT_A_COPY, {cause: error}) : error;
  }
}

function refuseLiveTransfers(runner: SqlRunner): void {
  const {isWorkspace, hasPreparedReturn, markerPhases} = transfersIn(runner);
  if (isWorkspace) {
    throw new BackupError(
      'Для базы бригады нужно восстановление с учётом пространства. Личная копия сюда не загружается.',
    );
  }
  if (hasPreparedReturn) throw new BackupError(RETURN_UNFINISHED);
  if (markerPhases.some(phase => UNFINISHED_PHASES.includes(phase))) {
    throw new BackupError(
      'Сначала завершите возврат объектов из бригады. Восстановление личной базы сейчас заблокировано.',
    );
  }
}

function refuseForeignCopy(runner: SqlRunner): void {
  if (transfersIn(runner, 'bak').isWorkspace) {
    throw new BackupError('Это база бригады. Личное восстановление её не поддерживает.');
  }
  // A copy with fewer migrations is let through; what it lacks is handled by working with the
  // common tables and columns.
  if (migrationCount(runner, 'bak') > migrationCount(runner)) throw new BackupError(TOO_NEW);
  const common = commonTables(runner);
  const isOurs =
    common.includes('objects') &&
    common.includes('settings') &&
    common.every(table => commonColumns(runner, table).length > 0);
  if (!isOurs) throw new BackupError(NOT_A_COPY);
}

/**
 * Row by row, the triggers take longer than the rows themselves. They are back, and the revision is
 * raised, before the transaction ends.
 */
function withoutTriggers<T>(runner: SqlRunner, work: () => T): T {
  // The SQL has to be read before the drop, which removes it from `sqlite_master`. If `work`
  // throws, nothing here puts the triggers back: that is left to the rollback, which in SQLite
  // covers schema changes too.
  const triggers = runner.all<{name: string; sql: string}>(
    `SELECT name, sql FROM main.sqlite_master WHERE type = 'trigger' ORDER BY rowid`,
  );
  runner.exec(triggers.map(({name}) => `DROP TRIGGER main.${quote(name)};`).join('\n'));
  const result = work();
  runner.exec(triggers.map(({sql}) => `${sql};`).join('\n'));
  runner.exec('UPDATE main.backup_state SET revision = revision + 1 WHERE id = 1');
  return result;
}

function replaceTables(runner: SqlRunner, folders: Folders): RestoreResult {
  // Has to come before the deletes, which change the rows it compares.
  const trashed = trashedSince(runner);
  // Goes over the phone's tables, not the common ones: a table that the copy lacks must not keep
  // rows that point at replaced books.
  for (const table of restorableTables(runner)) {
    runner.exec(`DELETE FROM main.${quote(table)}${conditionOf(table)}`);
  }
  const common = commonTables(runner);
  let rows = 0;
  for (const table of common) {
    fillTable(runner, table, folders);
    // Counts what the live table holds, rows that stayed on the phone included, but not yet those
    // that the two steps after the loop may add.
    rows += countRows(runner, `main.${quote(table)}`);
  }
  addUnsentRows(runner);
  putBackInTrash(runner, trashed);
  if (!common.includes('material_stock')) {
    rebuildPlaces(runner, restorableTables(runner, 'bak').includes('customer_stock'));
  }
  // With foreign keys off nothing has checked the links so far. One broken row is enough to
  // refuse, and the throw rolls the whole replacement back.
  const [broken] = runner.all<{table: string}>('PRAGMA main.foreign_key_check');
  if (broken) throw new BackupError(`копия повреждена: нарушены связи в таблице ${broken.table}`);
  return {tables: common.length, rows};
}

/** Without a condition SQLite frees whole pages, and needs not look at the rows. */
function conditionOf(table: string): string {
  const rows = travellingRows(table);
  return rows === ALL_ROWS ? '' : ` WHERE ${rows}`;
}

/** In the order in which the rows were written: reports and feeds read them so. */
function fillTable(runner: SqlRunner, table: string, {from, to}: Folders): void {
  const columns = commonColumns(runner, table);
  const params: string[] = [];
  const values = columns.map(({name, type}) => {
    const column = quote(name);
    if (from === to || !/TEXT/i.test(type)) return column;
    // One value for each `?` of the expression below, in its order: find `from`, then replace
    // `from` with `to`. An address in the middle of a longer text is changed too, and a NULL falls
    // to the ELSE and stays NULL.
    params.push(from, from, to);
    return `CASE WHEN instr(${column}, ?) THEN replace(${column}, ?, ?) ELSE ${column} END`;
  });
  runner.run(
    `INSERT INTO main.${quote(table)} (${columns.map(({name}) => quote(name)).join()})
     SELECT ${values.join()} FROM bak.${quote(table)} WHERE ${travellingRows(table)} ORDER BY rowid`,
    params,
  );
}

/** They may have left since the copy was made. Where the phone has the row too, it knows better. */
function addUnsentRows(runner: SqlRunner): void {
  const copied = tablesOf(runner, 'bak');
  for (const [table, unsent] of Object.entries(UNSENT_ROWS)) {
    if (!copied.includes(table)) continue;
    const names = commonColumns(runner, table).map(({name}) => name);
    // `attempted` is not taken from the copy but written as 1, since such a row may have been sent
    // after the copy was made.
    const columns = names.filter(name => name !== 'attempted').map(quote);
    runner.exec(`INSERT OR IGNORE INTO main.${table} (${columns.join()}, attempted)
      SELECT ${columns.join()}, 1 FROM bak.${table} WHERE ${unsent} ORDER BY rowid`);
  }
}

function commonTables(runner: SqlRunner): string[] {
  const live = restorableTables(runner);
  return restorableTables(runner, 'bak').filter(table => live.includes(table));
}

function commonColumns(runner: SqlRunner, table: string) {
  const live = columnsOf(runner, table).map(({name}) => name);
  // The type comes from the copy's column. A column that the phone doesn't know is dropped, and
  // one that the copy lacks gets the phone's default.
  return columnsOf(runner, table, 'bak').filter(({name}) => live.includes(name));
}
