/*
 * Tests the Store on real folders, since what is checked here shows only on disk: state that
 * survives a reopening, files that follow a rollback, and folder permissions. Each test works in a
 * temporary folder of its own, which is removed when the test finishes.
 */
import {chmodSync, mkdtempSync, readdirSync, rmSync, statSync} from 'node:fs';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {expect, onTestFinished, test} from 'vitest';
import {Store} from './store';

const NOTES = 'CREATE TABLE notes (text TEXT UNIQUE);';

function newFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'stand-in-'));
  onTestFinished(() => rmSync(folder, {recursive: true}));
  return folder;
}

test('the state outlives a run, gains missing tables, and is refused when it does not fit', () => {
  const folder = newFolder();
  const first = new Store(folder);
  first.ensureTables(NOTES);
  first.run('INSERT INTO notes VALUES (?)', 'кабель');
  first.close();

  const second = new Store(folder);
  // The notes table is asked for again unchanged and must keep its row, while the new table and
  // index are added beside it.
  second.ensureTables(`${NOTES} CREATE TABLE more (id); CREATE INDEX more_ids ON more (id);`);
  expect(second.get('SELECT * FROM notes')).toEqual({text: 'кабель'});
  expect(second.all('SELECT * FROM more')).toEqual([]);
  expect(() => second.ensureTables('CREATE TABLE notes (text, author);')).toThrow(
    `Delete the folder ${folder}`,
  );
  second.close();
});

test('rows and files stand or fall with their transaction', () => {
  const folder = newFolder();
  const store = new Store(folder);
  store.ensureTables(NOTES);
  // Kept outside a transaction, so it is on disk at once and no later rollback can take it away.
  const old = store.files.keep(Uint8Array.of(1));
  const replace = (...texts: string[]) =>
    store.transaction(() => {
      store.files.remove(old);
      const name = store.files.keep(Uint8Array.of(2));
      for (const text of texts) store.run('INSERT INTO notes VALUES (?)', text);
      return name;
    });
  const state = () => [readdirSync(path.join(folder, 'files')), store.all('SELECT * FROM notes')];

  // The second 'a' breaks the UNIQUE rule after the old file was marked for removal and the new
  // one written. The rollback must therefore leave the old file, drop the new one and lose the
  // first 'a' too.
  expect(() => replace('a', 'a')).toThrow('UNIQUE');
  expect(state()).toEqual([[old], []]);
  const name = replace('b');
  expect(state()).toEqual([[name], [{text: 'b'}]]);
  expect([...store.files.read(name)]).toEqual([2]);
  store.close();
});

test("the machine's other users can't read the state", () => {
  const folder = newFolder();
  chmodSync(folder, 0o755);
  // The first folder exists already with open permissions, and the second is created by the Store;
  // both must end up closed.
  for (const place of [folder, path.join(folder, 'new')]) {
    new Store(place).close();
    // The mask strips the file type bits, which mode carries beside the permissions.
    expect(statSync(place).mode & 0o777).toBe(0o700);
  }
});
