import {onTestFinished} from 'vitest';
import type {BackupDevice} from '#/backup/device';
import {BackupKeeper} from '#/backup/keeper';
import {ReplacementWatch} from '#/backup/replacement';
import {restorableTables, travellingRows} from '#/backup/scope';
import {sqlRunner} from '#/backup/sql-runner';
import {PooledDatabases} from '#/db/browser/pooled-databases';
import type {Database} from '#/db/database';
import {queryHandle} from '#/db/database';
import {setKeyStore} from '#/db/secrets';
import {uuidv7} from '#/domain';
import {connectionOf, snapshotOf} from '../sqlite';
import {fixedDeps, memoryDb} from '../support';
import type {OnWrite} from './storage';
import {memoryFiles, MemoryPool} from './storage';

const LIVE = '/live.db';

const randomBytes = (count: number) => crypto.getRandomValues(new Uint8Array(count));

interface Options {
  documents?: string;
  /** Begins with all that this one holds. */
  like?: BackupPhone;
  /** Begins with these, whose secrets have a key already. */
  books?: Database;
}

/** A phone with books and files in memory, which can be stopped at any write and started again. */
export class BackupPhone {
  readonly contents = new Map<string, Uint8Array>();
  readonly deps = {...fixedDeps(), newId: () => uuidv7(randomBytes)};
  readonly watch = new ReplacementWatch();
  readonly pool: MemoryPool;
  onWrite: OnWrite = () => {};
  device: BackupDevice;
  keeper: BackupKeeper;

  constructor(private readonly options: Options = {}) {
    if (!options.books) setKeyStore({readKey: () => '5a'.repeat(32), writeKey() {}}, randomBytes);
    const now = () => Date.parse(this.deps.now());
    this.pool = new MemoryPool(now, (...write) => this.onWrite(...write));
    options.like?.contents.forEach((content, uri) => this.contents.set(uri, content));
    if (options.like) options.like.pool.copyInto(this.pool, LIVE);
    else this.pool.write(LIVE, snapshotOf(connectionOf(options.books ?? memoryDb())));
    this.device = this.openDevice();
    this.keeper = new BackupKeeper(this.device, this.watch);
    onTestFinished(() => this.switchOff());
  }

  get db() {
    return this.device.db;
  }

  get sql() {
    return sqlRunner(this.device.connection);
  }

  /** A new process: what was not committed is gone, and nothing is cleared up yet. */
  restart(): void {
    this.onWrite = () => {};
    this.device.connection.closeSync();
    this.device = this.openDevice();
    this.keeper = new BackupKeeper(this.device, this.watch);
  }

  /** Gives the memory back; the end of the test does so too. */
  switchOff(): void {
    this.device.connection.closeSync();
    this.pool.empty(LIVE);
  }

  /** Keeps a file under the documents folder and gives its address. */
  keep(name: string, content: Uint8Array = randomBytes(300)): string {
    const uri = this.device.files.documents + name;
    this.contents.set(uri, content);
    return uri;
  }

  /** The bytes of a new copy. */
  async copy(): Promise<Uint8Array> {
    const uri = await this.keeper.buildBackupZip('copy.zip');
    const archive = this.contents.get(uri)!;
    this.contents.delete(uri);
    return archive;
  }

  open(archive: Uint8Array, limit?: number) {
    this.contents.set('file:///cache/picked.zip', archive);
    return this.keeper.openBackupZip('file:///cache/picked.zip', limit);
  }

  async restore(archive: Uint8Array) {
    return this.keeper.restoreBackup(await this.open(archive));
  }

  /** The rows that travel, in their order, with "~/" for this phone's documents folder. */
  books(): Record<string, unknown[]> {
    const {sql} = this;
    const tables = restorableTables(sql).map(table => [
      table,
      sql.all(`SELECT * FROM ${table} WHERE ${travellingRows(table)} ORDER BY rowid`),
    ]);
    const text = JSON.stringify(Object.fromEntries(tables));
    return JSON.parse(text.replaceAll(this.device.files.documents, '~/')) as Record<
      string,
      unknown[]
    >;
  }

  /** The contents of the files under the documents folder, by their names there. */
  keptFiles(): Record<string, string> {
    const {documents} = this.device.files;
    const kept = [...this.contents].filter(([uri]) => uri.startsWith(documents));
    return Object.fromEntries(
      kept.map(([uri, bytes]) => [uri.slice(documents.length), Buffer.from(bytes).toString('hex')]),
    );
  }

  /** Files and databases that are neither the books' nor the safety copy. */
  leftovers(): string[] {
    const {documents, cache} = this.device.files;
    const isScratch = (uri: string) =>
      uri.startsWith(cache) || uri.startsWith(`${documents}backup/`);
    const databases = [...this.pool.paths];
    const safetyCopy = databases.find(path => path.includes('before-restore.db='));
    const isSafetyCopy = (path: string) =>
      path === safetyCopy || safetyCopy?.endsWith(`=${path.slice(1)}`);
    return [
      ...[...this.contents.keys()].filter(isScratch),
      ...databases.filter(path => path !== LIVE && !isSafetyCopy(path)),
    ];
  }

  private openDevice(): BackupDevice {
    const connection = this.pool.connect(LIVE);
    const documents = this.options.documents ?? 'file:///documents/';
    return {
      connection,
      db: queryHandle(connection),
      files: memoryFiles(this.contents, documents, (...write) => this.onWrite(...write)),
      databases: new PooledDatabases(this.pool),
      deps: this.deps,
      appVersion: '1.2.3',
    };
  }
}
