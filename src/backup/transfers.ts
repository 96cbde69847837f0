import {quote} from '#/sync/capture/statements';
import type {SqlRunner} from './sql-runner';
import {tablesOf} from './sql-runner';

export const RETURN_UNFINISHED = 'Сначала завершите возврат объекта.';

/** What a database still holds of the earlier way of handing objects to a crew's workspace. */
interface Transfers {
  /** The database is such a workspace itself. */
  isWorkspace: boolean;
  hasPreparedReturn: boolean;
  markerPhases: string[];
}

export function transfersIn(runner: Pick<SqlRunner, 'all'>, schema = 'main'): Transfers {
  const tables = tablesOf(runner, schema);
  const phasesIn = (table: string): string[] =>
    tables.includes(table)
      ? runner
          .all<{phase: string}>(`SELECT DISTINCT phase FROM ${quote(schema)}.${table}`)
          .map(({phase}) => phase)
      : [];
  return {
    isWorkspace: tables.includes('_razu_workspace'),
    hasPreparedReturn: phasesIn('razu_return_marks').includes('prepared'),
    markerPhases: phasesIn('razu_transfer_markers'),
  };
}
