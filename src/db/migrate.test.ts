/*
 * Checks the upgrade from several starting points: an empty database, one stopped halfway, one
 * made by the script for new files, and one where a statement fails. The outcome is judged by the
 * count of pending migrations and by the schema as SQLite stores it, so two ways to the same
 * version must leave the same tables and indexes.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {memoryConnection} from '../../tests/sqlite';
import {memoryDb} from '../../tests/support';
import type {Database} from './database';
import {queryHandle} from './database';
import {migrateTo, pendingMigrations} from './migrate';
import {migrations} from './migrations';
import {newDatabaseScript} from './migrations/script';

/**
 * Compares the stored CREATE text and the order of the entries too, not just the names.
 */
const content = (db: Database) => db.all(sql`SELECT type, name, sql FROM sqlite_master`);

test('the migrations stand in the order of their times, each statement whole', () => {
  const times = migrations.map(({when}) => when);
  // The Set drops duplicates, so two equal times fail as well. migrateTo takes only times later
  // than the last recorded one and would pass over a second migration of the same time.
  expect(times).toEqual([...new Set(times)].sort((a, b) => a - b));
  for (const {text} of migrations) {
    for (const statement of text.split('--> statement-breakpoint')) {
      // [^] also matches line breaks, which a dot would not.
      expect(statement.trim()).toMatch(/^[A-Z][^]*;$/);
    }
  }
});

describe('an upgrade', () => {
  it('runs what the database lacks, and nothing twice', () => {
    const db = memoryDb(0);
    expect(pendingMigrations(db)).toBe(migrations.length);
    migrateTo(db, 12);
    expect(pendingMigrations(db)).toBe(migrations.length - 12);
    migrateTo(db);
    expect(pendingMigrations(db)).toBe(0);

    const current = content(db);
    migrateTo(db);
    expect(content(db)).toEqual(current);
    expect(current).toEqual(content(memoryDb()));
  });

  it('has nothing to do on a file that was made in one go', () => {
    const connection = memoryConnection();
    // The browser makes it before the app has set anything.
    connection.execSync('PRAGMA foreign_keys = OFF');
    // The script has to record the migrations as well as make the tables, or all of them would
    // count as pending here.
    connection.execSync(newDatabaseScript());
    const db = queryHandle(connection);
    expect(pendingMigrations(db)).toBe(0);
    expect(content(db)).toEqual(content(memoryDb()));
    connection.closeSync();
  });

  it('counts every migration as pending in a new file, and none less than zero', () => {
    const db = memoryDb(0);
    // Without the record table nothing counts as applied, and the count must not fail on the
    // missing table.
    db.run(sql`DROP TABLE __drizzle_migrations`);
    expect(pendingMigrations(db)).toBe(migrations.length);
    // More are applied than the 30 said to be shipped, so the plain difference would be negative.
    expect(pendingMigrations(memoryDb(), 30)).toBe(0);
  });

  it('leaves the file as it was when it fails, and finishes the next time', () => {
    const db = memoryDb(8);
    // In the way of the fifteenth migration.
    db.run(sql`CREATE TABLE trash (name text)`);
    const before = content(db);

    // The ninth to the fourteenth have run by the time this one fails; sharing its transaction,
    // they are undone too.
    expect(() => migrateTo(db)).toThrow();
    expect(content(db)).toEqual(before);
    expect(pendingMigrations(db)).toBe(migrations.length - 8);

    db.run(sql`DROP TABLE trash`);
    migrateTo(db);
    expect(pendingMigrations(db)).toBe(0);
  });
});
