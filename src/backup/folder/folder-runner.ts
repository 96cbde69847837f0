import {breathe, closing, piecesOf} from '#/backup/archive/pieces';
import {BackupError, readableFailure} from '#/backup/backup-error';
import type {BackupFiles} from '#/backup/device';
import {clearUp} from '#/backup/device';
import type {BackupSnapshot} from '#/backup/due';
import {noteBackupFailure, recordBackupDelivered, shouldCreateBackup} from '#/backup/due';
import type {BackupKeeper} from '#/backup/keeper';
import type {Database} from '#/db/database';
import {isFullDisk} from '#/db/engine-message';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {messageOf} from '#/domain';
import {SharedRun} from '#/domain/waiting/shared-run';
import type {OpenReader} from '#/platform/open-files';
import type * as userFolder from '#/platform/user-folder';
import {autoBackupKey, autoBackupName, autoBackupsToDelete, liesOnPhone} from './copy-names';

type FolderResult = 'no-folder' | 'skipped' | 'done';

type Folders = Omit<typeof userFolder, 'askFolderAccess'>;

export interface FolderServices extends Pick<BackupKeeper, 'buildBackupZip'> {
  folders: Folders;
  canPickFolder: boolean;
  files: BackupFiles;
}

interface Archive {
  uri: string;
  name: string;
  content: OpenReader;
}

const TORN = 'копия в папку записалась не целиком - проверьте место на телефоне и папку';
const OUT_OF_REACH = 'папка недоступна - проверьте её или выберите другую';
const PIECE_BYTES = 512 * 1024;

/** Keeps a copy a day in a folder of the user's. */
export class FolderRunner {
  private readonly runs = new SharedRun<FolderResult>();

  constructor(
    private readonly db: Database,
    private readonly services: FolderServices,
    private readonly deps: ServiceDeps,
  ) {}

  /** Gives the folder's address, or null when the user picked none. */
  readonly chooseBackupFolder = async (): Promise<string | null> => {
    const folder = await this.services.folders.pickFolder();
    if (folder) setSetting(this.db, 'backup_dir_uri', folder, this.deps);
    return folder;
  };

  readonly runAutoBackup = (force = false): Promise<FolderResult> =>
    this.runs.join(() => this.run(force));

  private async run(force: boolean): Promise<FolderResult> {
    const {db, services, deps} = this;
    const folder = services.canPickFolder && getSetting(db, 'backup_dir_uri');
    if (!folder) return 'no-folder';
    const kind = liesOnPhone(folder) ? 'phone' : 'local';
    if (!force && !shouldCreateBackup(db, kind, deps.now())) return 'skipped';
    const name = autoBackupName(new Date(deps.now()));
    try {
      recordBackupDelivered(db, kind, await deliver(services, folder, name), deps);
    } catch (failure) {
      const error = readableFailure(failure);
      noteBackupFailure(db, kind, messageOf(error), deps);
      if (force) throw error;
      return 'skipped';
    }
    await prune(services.folders, folder, name).catch((error: unknown) =>
      console.warn('автокопия: старые копии не удалились', error),
    );
    return 'done';
  }
}

async function deliver(
  services: FolderServices,
  folder: string,
  name: string,
  most?: number,
): Promise<BackupSnapshot | null> {
  const {folders, files} = services;
  if (!(await folders.hasFolderAccess(folder))) {
    throw new BackupError('нет доступа к папке - нажмите «Сделать копию сейчас»');
  }
  // Asked before the books are packed: the folder may be gone, or lie on a card that was taken out.
  await inReach(folders.listFolder(folder, () => false));
  await removeUnfinished(services, folder);
  let snapshot: BackupSnapshot | null = null;
  const makeRoom = (bytes: number) => clearUp(() => clearFor(bytes, services, folder));
  const room = {most, ...(liesOnPhone(folder) && {times: 2, makeRoom})};
  const archive = await services.buildBackupZip(name, built => (snapshot = built), room);
  let size = 0;
  try {
    const mark = await markUnfinished(files, name);
    await closing(await files.openReader(archive), content => {
      ({size} = content);
      return inReach(writeInRoom(folders, folder, {uri: archive, name, content}));
    });
    files.removeFile(mark);
    return snapshot;
  } catch (error) {
    // It goes again with fewer photos, unless it was larger than asked for: then it has none.
    if (!isFullDisk(error) || size > (most ?? Infinity)) throw error;
  } finally {
    files.removeFile(archive);
  }
  return deliver(services, folder, name, size / 2);
}

/** Old copies on a full phone make room for the new one. */
async function clearFor(bytes: number, {folders, files}: FolderServices, folder: string) {
  for (let free = await files.freeBytes(); free < bytes;) {
    const before = free;
    if (!(await removeOldest(folders, folder))) return;
    free = await files.freeBytes();
    // The folder lies on a card.
    if (free <= before) return;
  }
}

const copiesIn = (folders: Folders, folder: string) =>
  folders.listFolder(folder, name => autoBackupKey(name) !== null);

/** False when there is but one good copy, which stays whatever happens. */
async function removeOldest(folders: Folders, folder: string, written?: string): Promise<boolean> {
  const copies = await copiesIn(folders, folder);
  const good = copies.filter(({name, size}) => size !== 0 && name !== written);
  const names = good.map(({name}) => name);
  const oldest = autoBackupsToDelete(names, 1).at(-1);
  if (!oldest) return false;
  await folders.removeFromFolder(folder, oldest);
  return true;
}

async function writeInRoom(folders: Folders, folder: string, archive: Archive): Promise<void> {
  for (;;) {
    try {
      return await writeVerified(folders, folder, archive);
    } catch (error) {
      // What lies in another app's folder takes no room on the phone.
      const mayHelp = isFullDisk(error) && liesOnPhone(folder);
      if (!mayHelp || !(await removeOldest(folders, folder, archive.name))) throw error;
    }
  }
}

/** What ails a folder each system says in English words of its own. */
async function inReach<T>(work: Promise<T>): Promise<T> {
  try {
    return await work;
  } catch (failure) {
    const error = readableFailure(failure);
    throw error instanceof BackupError ? error : new BackupError(OUT_OF_REACH, {cause: failure});
  }
}

function marksFolder({documents, fileIn}: BackupFiles): string {
  return fileIn(documents, 'folder-unfinished');
}

/** A kill leaves a torn file under a proper name: an empty file of that name on the phone tells it. */
async function markUnfinished(files: BackupFiles, name: string): Promise<string> {
  const mark = files.fileIn(marksFolder(files), name);
  await (await files.openWriter(mark)).close();
  return mark;
}

async function removeUnfinished({files, folders}: FolderServices, folder: string): Promise<void> {
  for (const mark of files.listFiles(marksFolder(files))) {
    await clearUp(async () => {
      await folders.removeFromFolder(folder, decodeURIComponent(mark.split('/').at(-1)!));
      files.removeFile(mark);
    });
  }
}

/** Some folders, such as those of a cloud drive, take no copied file or only a part of it. */
async function writeVerified(
  folders: Folders,
  folder: string,
  {uri, name, content}: Archive,
): Promise<void> {
  const listed = async () => (await folders.listFolder(folder, other => other === name))[0];
  const isWhole = ({size}: {size: number | null}) => size === null || size === content.size;

  await folders.removeFromFolder(folder, name);
  const copied = await folders.copyIntoFolder(folder, uri).then(listed, () => undefined);
  if (copied && isWhole(copied)) return;

  await folders.removeFromFolder(folder, name);
  try {
    const file = await folders.createInFolder(folder, name, 'application/zip');
    await closing(file, async () => {
      for (const {offset, length} of piecesOf(content.size, PIECE_BYTES)) {
        await file.write(await content.read(offset, length));
        await breathe();
      }
    });
    if (!isWhole((await listed()) ?? {size: await file.size()})) throw new BackupError(TORN);
  } catch (error) {
    // A torn file would count among the copies that are kept.
    await clearUp(() => folders.removeFromFolder(folder, name));
    throw error;
  }
}

/** The copy just written stays, also when a clock that was set back makes it the oldest. */
async function prune(folders: Folders, folder: string, written: string): Promise<void> {
  const copies = await copiesIn(folders, folder);
  const [empty, whole] = [true, false].map(isEmpty =>
    copies.filter(({size}) => (size === 0) === isEmpty).map(({name}) => name),
  ) as [string[], string[]];
  for (const name of [...empty, ...autoBackupsToDelete(whole)]) {
    if (name !== written) await folders.removeFromFolder(folder, name);
  }
}
