import type {SAHPoolUtil, Sqlite3Static} from '@sqlite.org/sqlite-wasm';

/** The books and what isn't saved yet, with their journals, and room for copies with theirs while a backup is made or restored. */
const POOL_FILES = 12;

const POOL_FOLDERS = ['.opfs-sahpool', '.opaque'];

/** A closed or reloaded page lets go of its files a moment after the next page has started. */
const PATIENCE_MS = 3000;

type SyncFile = FileSystemFileHandle & {createSyncAccessHandle(): Promise<{close(): void}>};

/** False while another page uses the files that databases lie in. */
export async function takeStorage(): Promise<boolean> {
  return (await lockStorage()) && (await filesAreFree());
}

export async function openPool(sqlite3: Sqlite3Static): Promise<SAHPoolUtil> {
  forbidRemovingFolders();
  const pool = await sqlite3.installOpfsSAHPoolVfs({initialCapacity: POOL_FILES});
  await pool.reserveMinimumCapacity(POOL_FILES);
  return pool;
}

/** A pool that fails to start removes its folder with every database in it. Nothing here ever needs that. */
function forbidRemovingFolders(): void {
  const folders = FileSystemDirectoryHandle.prototype;
  // eslint-disable-next-line @typescript-eslint/unbound-method -- called with its own folder below
  const removeEntry = folders.removeEntry;
  folders.removeEntry = function (name, options) {
    if (options?.recursive) return Promise.reject(new Error('The database folder stays.'));
    return removeEntry.call(this, name, options);
  };
}

/** One page at a time; the lock lasts as long as this worker. */
function lockStorage(): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const holdForever = () => {
      resolve(true);
      return new Promise<never>(() => {});
    };
    navigator.locks
      .request('database', {signal: AbortSignal.timeout(PATIENCE_MS)}, holdForever)
      .catch((error: Error) => (error.name === 'TimeoutError' ? resolve(false) : reject(error)));
  });
}

/** Asked before the pool starts: once it has met a busy file, it can't be started again. */
async function filesAreFree(): Promise<boolean> {
  const giveUpAt = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      await openEachFile();
      return true;
    } catch (error) {
      if ((error as Error).name !== 'NoModificationAllowedError') throw error;
      if (Date.now() > giveUpAt) return false;
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  }
}

async function openEachFile(): Promise<void> {
  let folder = await navigator.storage.getDirectory();
  for (const name of POOL_FOLDERS) folder = await folder.getDirectoryHandle(name, {create: true});
  const opening: Promise<{close(): void}>[] = [];
  for await (const file of folder.values()) {
    opening.push((file as SyncFile).createSyncAccessHandle());
  }
  const opened = await Promise.allSettled(opening);
  for (const file of opened) if (file.status === 'fulfilled') file.value.close();
  await Promise.all(opening);
}
