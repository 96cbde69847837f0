import {closing} from '#/backup/archive/pieces';
import {BackupError, readableFailure} from '#/backup/backup-error';
import type {BackupFiles} from '#/backup/device';
import type {BackupSnapshot} from '#/backup/due';
import {
  dataRevision,
  noteBackupFailure,
  parseBackupSnapshot,
  recordBackupDelivered,
  shouldCreateBackup,
} from '#/backup/due';
import type {BackupKeeper} from '#/backup/keeper';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {messageOf} from '#/domain';
import {SharedRun} from '#/domain/waiting/shared-run';
import {KeloError} from '#/server/errors';
import type {CloudApi} from './cloud-api';
import {
  clearCloudDelivery,
  clearCloudSettings,
  clearPendingUpload,
  consentIsOld,
  enabledKey,
  isWifiOnly,
  markKeySaved,
  pendingUpload,
  storeConsent,
  unsavedKey,
} from './cloud-settings';
import type {BackupCrypto} from './recovery-key';
import {deriveKeys, formatRecoveryKey, generateRecoveryKey} from './recovery-key';
import type {OnProgress, PendingUpload, UploadApi} from './transfer';
import {uploadCopy} from './transfer';

export type CloudResult = 'off' | 'reconsent' | 'skipped' | 'no-wifi' | 'done';

export interface CloudServices extends Pick<BackupKeeper, 'buildBackupZip'> {
  api: CloudApi;
  crypto: BackupCrypto;
  files: BackupFiles;
  isOnWifi: () => Promise<boolean>;
}

/** The server will never take this upload: sending it again would only be refused again. */
const FINAL_REFUSALS = [400, 403, 404, 409, 413, 507];

/** One call's way to the server, which can be ended from outside. */
interface Run {
  key: string;
  onProgress: OnProgress | undefined;
  /** Raises once the run has been ended. */
  goOn(): void;
}

/** Keeps the recovery key, and sends the sealed copy when one is due. */
export class CloudRunner {
  private readonly runs = new SharedRun<CloudResult>();
  /** A run goes on only while this is what it was at its start. */
  private endings = 0;
  private deletions = 0;
  /** Where the archive waits, over restarts too, until it is delivered. */
  private readonly uploadFile: string;

  constructor(
    private readonly db: Database,
    private readonly services: CloudServices,
    private readonly deps: ServiceDeps,
  ) {
    const {documents, fileIn} = services.files;
    this.uploadFile = fileIn(documents, 'cloud-upload', 'copy.zip');
  }

  readonly cloudEnabled = (): boolean => enabledKey(this.db) !== null;

  readonly needsReconsent = (): boolean => this.cloudEnabled() && consentIsOld(this.db);

  readonly acceptConsent = (): void => storeConsent(this.db, this.deps);

  /** Gives the key as it is shown. One that is stored already stays, and so do its copies. */
  readonly enableCloud = (): string => {
    const key = this.storedKey() || generateRecoveryKey(this.services.crypto);
    this.rememberRestoredKey(key);
    markKeySaved(this.db, false, this.deps);
    this.acceptConsent();
    return formatRecoveryKey(key);
  };

  /** The key as it is shown, until the user has it: without it no copy can ever be opened. */
  readonly keyToSave = (): string | null => {
    const key = unsavedKey(this.db);
    return key && formatRecoveryKey(key);
  };

  readonly keySaved = (): void => markKeySaved(this.db, true, this.deps);

  readonly rememberRestoredKey = (key: string): void => {
    this.keySaved();
    if (key === this.storedKey()) return;
    // Chunks of two keys would make a copy that neither opens.
    this.abandonUpload();
    clearCloudDelivery(this.db, this.deps);
    setSetting(this.db, 'cloud_backup_key', key, this.deps);
  };

  /** When the server doesn't delete the copies, everything stays as it is. */
  readonly disableCloud = async (): Promise<void> => {
    this.endings++;
    this.deletions++;
    try {
      await this.runs.settled();
      await this.deleteCopies();
      this.forgetCloudLocal();
    } finally {
      this.deletions--;
    }
  };

  readonly forgetCloudLocal = (): void => {
    clearCloudSettings(this.db, this.deps);
    this.abandonUpload();
  };

  /** Ends the running upload before its next request; none is resumed. */
  readonly abandonUpload = (): void => {
    this.endings++;
    this.dropUpload();
  };

  readonly runCloudBackup = (force = false, onProgress?: OnProgress): Promise<CloudResult> =>
    this.runs.join(() => this.run(force, onProgress));

  private async run(force: boolean, onProgress?: OnProgress): Promise<CloudResult> {
    const {db, services, deps, endings} = this;
    const key = enabledKey(db);
    if (!key || this.deletions > 0) return 'off';
    if (consentIsOld(db)) return 'reconsent';
    const pending = services.files.exists(this.uploadFile) ? pendingUpload(db) : null;
    if (!force && !pending && !shouldCreateBackup(db, 'cloud', deps.now())) return 'skipped';
    if (isWifiOnly(db) && !(await services.isOnWifi())) {
      if (!force) return 'no-wifi';
      throw new BackupError('Нет Wi-Fi. Подключитесь к Wi-Fi или разрешите мобильную сеть ниже.');
    }

    const goOn = () => {
      if (this.endings !== endings) throw new Error('The upload was ended');
    };
    try {
      await this.deliver({key, onProgress, goOn}, pending, force);
      return 'done';
    } catch (failure) {
      if (this.endings !== endings) return 'skipped';
      const error = readableFailure(failure);
      this.noteFailure(error);
      if (force) throw error;
      return 'skipped';
    }
  }

  private async deliver(run: Run, pending: PendingUpload | null, force: boolean): Promise<void> {
    run.goOn();
    if (pending) {
      const sent = await this.send(run, pending);
      // Who asks for a copy now means the books of now, not those of the day it broke off.
      if (!force || sent?.revision === dataRevision(this.db)) return;
    }
    await this.build(run);
    await this.send(run, null);
  }

  private async build(run: Run): Promise<void> {
    const {uploadFile} = this;
    const {files} = this.services;
    // First of all: after a kill no record of an older upload may meet the new file.
    this.dropUpload();
    let snapshot = '';
    const archive = await this.services.buildBackupZip('cloud-copy.zip', built => {
      snapshot = JSON.stringify(built);
    });
    try {
      await files.moveFile(archive, uploadFile);
      run.goOn();
    } catch (error) {
      for (const uri of [archive, uploadFile]) files.removeFile(uri);
      throw error;
    }
    setSetting(this.db, 'cloud_backup_snapshot', snapshot, this.deps);
  }

  /** Gives what the delivered copy holds. */
  private async send(run: Run, pending: PendingUpload | null): Promise<BackupSnapshot | null> {
    const {db, deps} = this;
    const {api, crypto, files} = this.services;
    const keys = await deriveKeys(crypto, run.key);
    const onStarted = (opened: PendingUpload) => {
      run.goOn();
      setSetting(db, 'cloud_backup_pending', JSON.stringify(opened), deps);
    };
    const options = {pending, onStarted, onProgress: run.onProgress};
    await closing(await files.openReader(this.uploadFile), source =>
      uploadCopy(whileRunning(api, run), crypto, keys, source, options),
    );
    run.goOn();
    const snapshot = parseBackupSnapshot(getSetting(db, 'cloud_backup_snapshot'));
    recordBackupDelivered(db, 'cloud', snapshot, deps);
    this.dropUpload();
    return snapshot;
  }

  private noteFailure(error: unknown): void {
    noteBackupFailure(this.db, 'cloud', messageOf(error), this.deps);
    if (isRefusal(error, FINAL_REFUSALS)) this.dropUpload();
  }

  private dropUpload(): void {
    clearPendingUpload(this.db, this.deps);
    this.services.files.removeFile(this.uploadFile);
  }

  private async deleteCopies(): Promise<void> {
    const key = this.storedKey();
    if (!key) return;
    const {api, crypto} = this.services;
    const {backupId, auth} = await deriveKeys(crypto, key);
    try {
      await api.delete(backupId, auth);
    } catch (error) {
      if (!isRefusal(error, [404])) throw error;
    }
  }

  private storedKey(): string | null {
    return getSetting(this.db, 'cloud_backup_key');
  }
}

function isRefusal(error: unknown, statuses: readonly number[]): boolean {
  return error instanceof KeloError && statuses.includes(error.status ?? 0);
}

/** The same operations, of which none leaves the phone once the run has been ended. */
function whileRunning(api: UploadApi, run: Run): UploadApi {
  const checked =
    <Args extends unknown[], Answer>(request: (...args: Args) => Promise<Answer>) =>
    async (...args: Args) => {
      run.goOn();
      return request(...args);
    };
  return {
    start: checked(api.start),
    state: checked(api.state),
    put: checked(api.put),
    finish: checked(api.finish),
  };
}
