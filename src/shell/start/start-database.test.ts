/*
 * Runs startDatabase on in-memory databases, with the real steps where their effect matters and
 * with made-up ones where only the handling of failures does. The messages are compared whole,
 * since the user sees them: a hint in plain words where the cause is known, then the step's name
 * and the engine's text.
 */
import {sql} from 'drizzle-orm';
import {expect, it, vi} from 'vitest';
import {queryHandle} from '#/db/database';
import {memoryConnection} from '../../../tests/sqlite';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {startDatabase} from './start-database';

/**
 * Has no tables, unlike memoryDb, so the migrations have everything to do.
 */
const emptyDb = () => queryHandle(memoryConnection());
const deps = fixedDeps();

it('makes a new database ready with the shipped content, and finds it ready at the next start', () => {
  const db = emptyDb();
  // The second pass runs every step again on the same database; a seeding that was not repeatable
  // would fail or leave a second row.
  for (let start = 1; start <= 2; start++) {
    expect(startDatabase(db, deps, null)).toEqual({status: 'ready'});
    expect(db.all(sql`SELECT key FROM content_packs WHERE key = 'electrical'`)).toHaveLength(1);
  }
});

it('touches nothing when the database could not be opened', () => {
  const run = vi.fn();
  // The fourth argument replaces the real steps, so the untouched mock proves that none ran.
  const readiness = startDatabase(emptyDb(), deps, new Error('no VFS'), [{name: 'x', run}]);
  expect(readiness).toEqual({status: 'error', message: 'no VFS'});
  expect(run).not.toHaveBeenCalled();
});

const NO_ROOM = 'Похоже, кончилось свободное место. Освободите его и откройте приложение снова.';
/** What Chromium says when the database's folder can't be made. */
const OVER_QUOTA =
  'The operation failed because it would cause the application to exceed its storage quota.';

it('tells of a full disk in the words of the user, whether it shows at the opening or in a step', () => {
  // No step's name stands before the engine's text here, because the opening failed before the
  // first step.
  expect(startDatabase(emptyDb(), deps, new Error(OVER_QUOTA))).toEqual({
    status: 'error',
    message: `${NO_ROOM}\n${OVER_QUOTA}`,
  });
  // The engine's error is wrapped as a cause: both the hint and the text must come from it, not
  // from the outer message.
  const run = () => {
    throw new Error('Failed to run', {cause: new Error('disk I/O error')});
  };
  expect(startDatabase(emptyDb(), deps, null, [{name: 'Миграции', run}])).toEqual({
    status: 'error',
    message: `${NO_ROOM}\nМиграции: disk I/O error`,
  });
});

it('names the step that failed and what the engine said', () => {
  // A table that a migration is about to create makes that step fail.
  const foreign = emptyDb();
  foreign.run(sql`CREATE TABLE cash_ops (id)`);
  expect(startDatabase(foreign, deps, null)).toEqual({
    status: 'error',
    message: 'Миграции: table cash_ops already exists',
  });

  // The tables are already migrated here, so the migration step passes and the missing one is
  // first noticed by the seeding.
  const broken = memoryDb();
  broken.run(sql`DROP TABLE content_packs`);
  expect(startDatabase(broken, deps, null)).toEqual({
    status: 'error',
    message: 'Начальные данные: no such table: content_packs',
  });
});

it('goes on after an optional step has failed', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const done = vi.fn();
  // Fails as an optional step, so its error may reach only the console and the next step must
  // still run.
  const refuse = () => {
    throw new Error('no such trigger');
  };
  const steps = [
    {name: 'triggers', optional: true, run: refuse},
    {name: 'next', run: done},
  ];
  expect(startDatabase(emptyDb(), deps, null, steps)).toEqual({status: 'ready'});
  expect(warn).toHaveBeenCalledWith('triggers: no such trigger');
  expect(done).toHaveBeenCalledOnce();
  warn.mockRestore();
});
