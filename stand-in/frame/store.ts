import {chmodSync, mkdirSync} from 'node:fs';
import path from 'node:path';
import Sqlite from 'libsql';
import type {Files} from './files';
import {filesInFolder, filesInMemory} from './files';

/** The binding takes no boolean and ends a text at a NUL: keep free text from outside as JSON. */
type Value = string | number | null;

interface Definition {
  name: string;
  sql: string;
}

const DEFINITIONS = `SELECT name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite%' ORDER BY rowid`;

/** All that the server remembers: rows in SQLite and files beside them. */
export class Store {
  /** Inside a transaction they follow it: a rollback takes back what was kept and removed. */
  readonly files: Files;
  private readonly db: Sqlite.Database;
  private readonly shelf: Files;
  private readonly statements = new Map<string, Sqlite.Statement>();
  private fileChanges: {kept: string[]; removed: string[]} | null = null;

  /** Without a folder everything lies in memory. A folder is closed to the machine's other users. */
  constructor(private readonly folder?: string) {
    if (folder) {
      mkdirSync(folder, {recursive: true});
      chmodSync(folder, 0o700);
    }
    this.shelf = folder ? filesInFolder(path.join(folder, 'files')) : filesInMemory();
    this.db = new Sqlite(folder ? path.join(folder, 'state.db') : ':memory:');
    this.orRefuse(() =>
      this.db.exec(
        'PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON; PRAGMA busy_timeout = 5000',
      ),
    );
    this.files = {
      keep: bytes => {
        const name = this.shelf.keep(bytes);
        this.fileChanges?.kept.push(name);
        return name;
      },
      read: name => this.shelf.read(name),
      remove: name => {
        if (this.fileChanges) this.fileChanges.removed.push(name);
        else this.shelf.remove(name);
      },
    };
  }

  /** Creates the tables and indexes that are missing; one that was made otherwise is refused. */
  ensureTables(sql: string): void {
    const present = new Map(this.all<Definition>(DEFINITIONS).map(row => [row.name, row.sql]));
    if (present.size === 0) return this.transaction(() => void this.db.exec(sql));
    this.orRefuse(() => {
      for (const wanted of definitionsOf(sql)) {
        const found = present.get(wanted.name);
        if (found === undefined) this.db.exec(wanted.sql);
        else if (wordsOf(found) !== wordsOf(wanted.sql)) throw new Error(`${wanted.name} differs`);
      }
    });
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.prepared(sql).all(values) as Row[];
  }

  get<Row>(sql: string, ...values: Value[]): Row | undefined {
    const row = this.prepared(sql).get(values) as (Row & {_metadata?: unknown}) | undefined;
    // Added by the binding.
    delete row?._metadata;
    return row;
  }

  /** Gives the number of rows changed. */
  run(sql: string, ...values: Value[]): number {
    return this.prepared(sql).run(values).changes;
  }

  /** Gives the number of the new row. */
  insert(sql: string, ...values: Value[]): number {
    return Number(this.prepared(sql).run(values).lastInsertRowid);
  }

  transaction<T>(work: () => T): T {
    this.db.exec('BEGIN IMMEDIATE');
    const {kept, removed} = (this.fileChanges = {kept: [], removed: []});
    let unused: string[] = kept;
    try {
      const result = work();
      this.db.exec('COMMIT');
      unused = removed;
      return result;
    } finally {
      if (this.db.inTransaction) this.db.exec('ROLLBACK');
      this.fileChanges = null;
      for (const name of unused) this.shelf.remove(name);
    }
  }

  close(): void {
    this.statements.clear();
    this.db.close();
  }

  private prepared(sql: string): Sqlite.Statement {
    let statement = this.statements.get(sql);
    if (!statement) this.statements.set(sql, (statement = this.db.prepare(sql)));
    return statement;
  }

  private orRefuse(open: () => void): void {
    try {
      open();
    } catch (cause) {
      const advice = `Delete the folder ${this.folder} and start again.`;
      throw new Error(`The stand-in server's state doesn't fit this version. ${advice}`, {cause});
    }
  }
}

function definitionsOf(sql: string): Definition[] {
  const scratch = new Sqlite(':memory:');
  scratch.exec(sql);
  const definitions = scratch.prepare(DEFINITIONS).all() as Definition[];
  scratch.close();
  return definitions;
}

function wordsOf(sql: string): string {
  return sql.replace(/\s+/g, ' ');
}
