import {randomUUID} from 'node:crypto';
import {onTestFinished, vi} from 'vitest';
import {stripDeviceSettings} from '#/backup/archive/strip-snapshot';
import {emptyBooks} from '#/backup/restore/reset-all-data';
import {restoreFromCopy} from '#/backup/restore/restore-from-copy';
import {sqlRunner} from '#/backup/sql-runner';
import type {Database} from '#/db/database';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import {connectionOf, fileConnection} from '../sqlite';
import {fixedDeps} from '../support';
import {removeVfsFile} from './storage';

const DOCUMENTS = 'file:///documents/';

/** Puts the copy in the place of these books, or of another phone's. */
export type Restore = (into?: Database) => void;

/** The database of a copy, without the archive around it. */
export function takeCopy(db: Database): Restore {
  const path = `/copy-${randomUUID()}.db`;
  connectionOf(db).execSync(`VACUUM INTO '${path}'`);
  onTestFinished(() => removeVfsFile(path));
  const copy = fileConnection(path);
  stripDeviceSettings(sqlRunner(copy));
  copy.closeSync();
  return (into = db) => {
    const runner = sqlRunner(connectionOf(into));
    restoreFromCopy(runner, path, DOCUMENTS, DOCUMENTS);
    forgetTeamSync(into);
    forgetOutcomes();
  };
}

/** Without the safety copy. What goes bears the time of SQLite's own clock, which is the machine's. */
export function startOver(db: Database, deps = fixedDeps()): void {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.parse(deps.now()));
  db.transaction(tx => emptyBooks(tx, sqlRunner(connectionOf(db))));
  clock.mockRestore();
  forgetTeamSync(db);
  forgetOutcomes();
}
