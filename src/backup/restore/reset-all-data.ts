import {notInArray, sql} from 'drizzle-orm';
import {START_OVER_KEEP} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {RETURN_UNFINISHED, transfersIn} from '#/backup/transfers';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {settings} from '#/db/schema/records';
import type {Entity} from '#/server/formats/team-records';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';
import {readTeamState, withoutCapture, writeTeamState} from '#/sync/capture/state';
import {hasVersion} from '#/sync/capture/statements';
import {NO_FAILURE} from '#/sync/pass/store';
import {booksAccount} from '#/team/passes/books-account';
import {withTeamForgotten} from './team-reset';

/** Children before their parents. */
export const WIPED_TABLES = [
  'razu_return_marks',
  'razu_transfer_markers',
  'buy_items',
  'trash',
  'material_stock',
  'stock_moves',
  'material_uses',
  'brigade_reports',
  'brigade_payouts',
  '_team_payouts',
  '_team_answers',
  'brigade_labor',
  'brigade_given',
  '_team_handovers',
  'brigade_handovers',
  'brigade_returns',
  'brigade_materials',
  'report_lines',
  'reports',
  'output_photos',
  'writeoffs',
  'output_items',
  'outputs',
  'cash_ops',
  'purchase_photos',
  'purchase_items',
  'purchases',
  'brigade_works',
  'object_works',
  'consumption_norms',
  'brigade_links',
  'objects',
  'work_types',
  'materials',
  'report_templates',
  'llm_jobs',
];

/** Makes the refusals of `resetAllData`. */
export function checkResettable(db: Database): void {
  const {isWorkspace, hasPreparedReturn, markerPhases} = transfersIn({
    all: text => db.all(sql.raw(text)),
  });
  if (isWorkspace) throw new DomainError('Сброс базы бригады через личные настройки заблокирован.');
  if (hasPreparedReturn) throw new DomainError(RETURN_UNFINISHED);
  if (markerPhases.some(phase => phase !== 'rolled_back')) {
    throw new DomainError(
      'Сначала завершите возврат объектов из бригады. Сброс личной базы заблокирован.',
    );
  }
}

/** Told again, with a later time, their deletion would undo what other devices have made of them. */
function dropKnownDeleted(tx: Database, entity: Entity): void {
  const isKnown = sql.raw(hasVersion(entity, `${entity}.id`));
  withoutCapture(tx, () =>
    tx.run(sql`DELETE FROM ${sql.identifier(entity)} WHERE deleted_at IS NOT NULL AND ${isKnown}`),
  );
}

/** Deletes the books, and every setting but those named. */
export function resetAllData(db: Database, keptSettings: readonly string[]): void {
  db.transaction(tx => {
    checkResettable(tx);
    for (const table of WIPED_TABLES) {
      const entity = ENTITY_ORDER.find(name => name === table);
      if (entity) dropKnownDeleted(tx, entity);
      tx.run(sql`delete from ${sql.identifier(table)}`);
    }
    tx.delete(settings)
      .where(notInArray(settings.key, [...keptSettings]))
      .run();
  });
}

/** Whether a start over would empty the space of the account too, and so its other devices. */
export function clearsSpace(db: Database): boolean {
  return booksAccount(db).is === 'signed in' && readTeamState(db).space !== null;
}

/** The whole start over, for the caller's transaction; `runner` is on the same connection. */
export function emptyBooks(tx: Database, runner: SqlRunner): void {
  const reset = () => resetAllData(tx, START_OVER_KEEP);
  if (!clearsSpace(tx)) return withTeamForgotten(runner, reset);
  atOneMoment(tx, reset);
  // What the sync has stopped at is gone, and what it has to tell of.
  writeTeamState(tx, {...NO_FAILURE, conflict: null, settled: null});
}

/** Other devices tell by the time what went with an object. */
function atOneMoment(tx: Database, wipe: () => void): void {
  const {sequence} = readTeamState(tx);
  wipe();
  tx.run(sql`
    UPDATE _team_dirty SET body = json_set(body, '$.updated_at', last.time)
    FROM (SELECT max(body ->> '$.updated_at') time FROM _team_dirty WHERE seq > ${sequence}) last
    WHERE seq > ${sequence}`);
}
