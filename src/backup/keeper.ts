import {buildArchive} from '#/backup/archive/build';
import type {PickedBackup} from '#/backup/archive/open';
import {openArchive} from '#/backup/archive/open';
import type {Room} from '#/backup/archive/room';
import {HeldFiles} from '#/backup/restore/held-files';
import {finishMovingIn} from '#/backup/restore/move-in';
import {
  NOT_OPEN,
  prepareRestore,
  replaceWithCopy,
  replaceWithSafetyCopy,
  wipeBooks,
} from '#/backup/restore/replace-books';
import type {RestoreResult} from '#/backup/restore/restore-from-copy';
import {SafetyCopy} from '#/backup/restore/safety-copy';
import {formatDate, localDay} from '#/domain';
import {SerialChain} from '#/domain/waiting/serial-chain';
import {promised} from '#/platform/open-files';
import {BackupError, readableFailure} from './backup-error';
import type {BackupDevice} from './device';
import {buildFolder, clearUp, openFolder, removeScratch} from './device';
import type {BackupSnapshot} from './due';
import {recordBackupDelivered} from './due';
import type {Replacement, ReplacementWatch} from './replacement';

const MANUAL_PREFIX = 'varnek-kelo-копия-';

/** Copies and replaces the books of one phone, one thing after another. */
export class BackupKeeper {
  private readonly queue = new SerialChain();
  /** Every open uses the same folder: only the latest is valid. */
  private picked: PickedBackup | null = null;
  private readonly heldFiles: HeldFiles;

  constructor(
    private readonly device: BackupDevice,
    private readonly watch: ReplacementWatch,
  ) {
    this.heldFiles = new HeldFiles(device);
  }

  /** Gives the address of the archive in the cache folder, by default under today's manual name. */
  readonly buildBackupZip = (
    name = `${MANUAL_PREFIX}${formatDate(localDay(this.device.deps.now()))}.zip`,
    onSnapshot?: (snapshot: BackupSnapshot) => void,
    room?: Room,
  ): Promise<string> =>
    this.inTurn(async () => {
      const {files} = this.device;
      // Shared copies stay for the app that takes them, but not one for every day.
      if (name.startsWith(MANUAL_PREFIX)) await clearUp(() => this.removeArchives('manual'));
      const archive = files.fileIn(files.cache, name);
      const snapshot = await buildArchive(this.device, archive, room);
      onSnapshot?.(snapshot);
      return archive;
    });

  /** A copy is out of the app as a file. */
  readonly markBackupDone = (snapshot?: BackupSnapshot | null): void => {
    const {db, deps} = this.device;
    recordBackupDelivered(db, 'local', snapshot, deps);
  };

  /** Deletes the archive in every case. */
  readonly openBackupZip = (archive: string, limit?: number): Promise<PickedBackup> =>
    this.inTurn(async () => {
      this.picked = null;
      this.picked = await openArchive(this.device, archive, limit);
      return this.picked;
    });

  /** Never fails, and does nothing to a copy that a restore has taken or a later open replaced. */
  readonly discardPicked = (picked: PickedBackup): Promise<void> =>
    this.inTurn(() => this.discard(picked));

  /** `picked` is the very object that the open gave; it is used up however the restore ends. */
  readonly restoreBackup = (picked: PickedBackup): Promise<RestoreResult> =>
    this.inTurn(async () => {
      if (picked !== this.picked) throw new BackupError(NOT_OPEN);
      try {
        return await this.watch.guarded(async () => {
          await prepareRestore(this.device, picked);
          return this.announced('restore', replaceWithCopy(this.device, picked));
        });
      } finally {
        await this.discard(picked);
      }
    });

  readonly undoRestore = (): Promise<RestoreResult> => this.replace('undo', replaceWithSafetyCopy);

  readonly startOver = (): Promise<void> => this.replace('start over', wipeBooks);

  /** When the books that an undo would bring back were set aside, while that is on offer. */
  readonly safetyCopyDate = (): Date | null => new SafetyCopy(this.device).date();

  /** For whoever deletes a file of the books: true when an undo would need it. */
  readonly holdFile = (uri: string): boolean => this.heldFiles.hold(uri);

  /** For the start: finishes or clears away what a killed run left. Never fails. */
  readonly clearLeftovers = (): Promise<void> =>
    this.inTurn(async () => {
      const {files} = this.device;
      await clearUp(() => new SafetyCopy(this.device).settle());
      await clearUp(() => finishMovingIn(files));
      await clearUp(() => this.heldFiles.release());
      await clearUp(() => removeScratch(this.device, buildFolder(files)));
      if (!this.picked) await clearUp(() => removeScratch(this.device, openFolder(files)));
      await clearUp(() => this.removeArchives('others'));
    });

  private replace<T>(how: Replacement, change: (device: BackupDevice) => T): Promise<T> {
    return this.inTurn(() =>
      this.watch.guarded(() => promised(() => this.announced(how, change(this.device)))),
    );
  }

  private announced<T>(how: Replacement, result: T): T {
    this.watch.announce(how);
    return result;
  }

  private async discard(picked: PickedBackup): Promise<void> {
    if (picked !== this.picked) return;
    this.picked = null;
    await clearUp(() => removeScratch(this.device, picked.dir));
  }

  private removeArchives(which: 'manual' | 'others'): void {
    const {files} = this.device;
    for (const uri of files.listFiles(files.cache)) {
      const isManual = decodeURIComponent(uri).includes(`/${MANUAL_PREFIX}`);
      if (uri.endsWith('.zip') && isManual === (which === 'manual')) files.removeFile(uri);
    }
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.queue.run(work).catch((error: unknown) => {
      throw readableFailure(error);
    });
  }
}
