/*
 * Brings an opened database to the state the app needs and reports whether it can be used.
 * startDatabase runs the steps one after another: a failed optional step is logged and passed
 * over, while a failed required one ends the start with a message for the user. The order matters,
 * since triggers are set aside before the migrations and put back after them, and the content is
 * seeded into the migrated tables.
 */
import {seedShippedContent} from '#/content/shipped';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {engineMessage, isDamagedFile, isFullDisk} from '#/db/engine-message';
import {migrateTo, pendingMigrations} from '#/db/migrate';
import {setCrewInbox} from '#/ledger/crews/inbox';
import {setCrewRecordHooks} from '#/ledger/crews/record-hooks';
import {explainStock} from '#/ledger/past/explained-stock';
import {setCrewReportSum} from '#/reports/list/object-reports';
import {afterMigrations, beforeMigrations} from '#/sync/capture/triggers';
import {recordDrafting} from '#/team/member/drafts/record-drafts';
import {composeBrigadeReport} from '#/team/member/reports/compose';
import {storedInbox} from '#/team/owner/inbox/waiting';

export type DatabaseReadiness =
  {status: 'loading'} | {status: 'ready'} | {status: 'error'; message: string};

interface StartStep {
  /** Says in the error message what failed. */
  name: string;
  /** A failure is only a warning in the console. */
  optional?: boolean;
  /**
   * Runs synchronously and reports failure by throwing; a returned promise would not be awaited,
   * nor its rejection caught.
   */
  run: (db: Database, deps: ServiceDeps) => void;
}

/** In this order, at every start. */
const startSteps: StartStep[] = [
  {name: 'Записи бригад', run: plugInCrews},
  {name: 'Снятие триггеров', optional: true, run: setTriggersAside},
  {name: 'Миграции', run: db => migrateTo(db)},
  {name: 'Установка триггеров', optional: true, run: putTriggersBack},
  {name: 'Остатки по записям', optional: true, run: explainStock},
  {name: 'Начальные данные', run: seedShippedContent},
];

/**
 * Hands the team's functions to the ledger and the reports through setters. It comes first, so
 * they are in place before any step that works on the data.
 */
function plugInCrews(): void {
  setCrewRecordHooks(recordDrafting);
  setCrewInbox(storedInbox);
  setCrewReportSum((db, objectId, period) => composeBrigadeReport(db, objectId, period).total);
}

function setTriggersAside(db: Database): void {
  // With nothing to migrate the triggers stay as they are.
  if (pendingMigrations(db) > 0) beforeMigrations(db);
}

function putTriggersBack(db: Database): void {
  // Failures come back as a list, not as an exception. Throwing turns them into a failed step,
  // which is optional and so ends as one warning with all of them.
  const failed = afterMigrations(db);
  if (failed.length > 0) throw new Error(failed.join(', '));
}

/**
 * Gives a hint that ends in a line break, or an empty string when the cause is not a known one, so
 * the result can be put straight before the message.
 */
function reasonOf(error: unknown): string {
  if (isFullDisk(error)) {
    return 'Похоже, кончилось свободное место. Освободите его и откройте приложение снова.\n';
  }
  return isDamagedFile(engineMessage(error))
    ? 'Файл с данными повреждён, прочитать его не удаётся.\n'
    : '';
}

/** In the user's words where there are any, with the engine's own for support. */
function failure(error: unknown, message = engineMessage(error)): DatabaseReadiness {
  // A disk I/O error in the migrations gives the hint about free space, then "Миграции: disk I/O
  // error" on the next line.
  return {status: 'error', message: reasonOf(error) + message};
}

export function startDatabase(
  db: Database,
  deps: ServiceDeps,
  openingError: unknown,
  steps = startSteps,
): DatabaseReadiness {
  // Only null means that the database opened; any other value, undefined too, counts as a failure.
  if (openingError !== null) return failure(openingError);
  for (const {name, optional, run} of steps) {
    try {
      run(db, deps);
    } catch (error) {
      const message = `${name}: ${engineMessage(error)}`;
      // The error itself goes along with the message, because the hint is chosen from the error
      // and not from the text with the step's name. The later steps don't run.
      if (!optional) return failure(error, message);
      console.warn(message);
    }
  }
  return {status: 'ready'};
}
