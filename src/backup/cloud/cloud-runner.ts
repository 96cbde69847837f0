import {closing} from '#/backup/archive/pieces';
import {BackupError, readableFailure} from '#/backup/backup-error';
import type {BackupFiles} from '#/backup/device';
import type {BackupSnapshot} from '#/backup/due';
import {
  dataRevision,
  isDayAgo,
  noteBackupFailure,
  recordBackupDelivered,
  shouldCreateBackup,
} from '#/backup/due';
import type {BackupKeeper} from '#/backup/keeper';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {setJsonSetting, setSetting} from '#/db/settings';
import {localDay, messageOf} from '#/domain';
import {SharedRun} from '#/domain/waiting/shared-run';
import {hasStatus} from '#/server/errors';
import type {CloudApi} from './cloud-api';
import type {BrokenUpload} from './cloud-settings';
import {
  brokenUpload,
  clearCloudDelivery,
  clearCloudSettings,
  clearPendingUpload,
  consentIsOld,
  enabledKey,
  isWifiOnly,
  markKeySaved,
  storeConsent,
  storedKey,
  storedSnapshot,
  unsavedKey,
} from './cloud-settings';
import type {BackupCrypto} from './recovery-key';
import {deriveKeys, formatRecoveryKey, generateRecoveryKey, typedKey} from './recovery-key';
import type {OnProgress, PendingUpload, UploadApi} from './transfer';
import {uploadCopy} from './transfer';

type CloudResult = 'off' | 'reconsent' | 'skipped' | 'no-wifi' | 'done';

interface CloudServices extends Pick<BackupKeeper, 'buildBackupZip'> {
  api: CloudApi;
  crypto: BackupCrypto;
  files: BackupFiles;
  isOnWifi: () => Promise<boolean>;
}

/** The server will never take this upload: sending it again would only be refused again. */
const FINAL_REFUSALS = [400, 403, 404, 409, 413, 507];

/** The server takes no larger copy. */
const MOST_ON_SERVER = 2 ** 30;

const ended = () => new Error('The upload was ended');

/** One call's way to the server, which can be ended from outside. */
interface Run {
  key: string;
  onProgress: OnProgress | undefined;
  /** Raises once the run has been ended. */
  goOn(): void;
  /** A start over leaves no key here, but lets the last copy of the books arrive. */
  hasKey(): boolean;
}

/** Keeps the recovery key, and sends the sealed copy when one is due. */
export class CloudRunner {
  private readonly runs = new SharedRun<CloudResult>();
  /** A run goes on only while this is what it was at its start. */
  private endings = 0;
  private deletions = 0;
  /** The day on which the server was last asked whether it still has the copy. */
  private lookedOn = '';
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
    const key = storedKey(this.db) ?? generateRecoveryKey(this.services.crypto);
    this.rememberRestoredKey(key);
    markKeySaved(this.db, false, this.deps);
    this.acceptConsent();
    return formatRecoveryKey(key);
  };

  /** Goes on under the key, of which the server must have a copy: a mistyped one would open none. */
  readonly enableWithKey = async (typed: string): Promise<void> => {
    const key = typedKey(typed);
    const {backupId, auth} = await deriveKeys(this.services.crypto, key);
    await this.services.api.latest(backupId, auth);
    this.rememberRestoredKey(key);
    this.acceptConsent();
  };

  /** The key as it is shown, until the user has it: without it no copy can ever be opened. */
  readonly keyToSave = (): string | null => {
    const key = unsavedKey(this.db);
    return key && formatRecoveryKey(key);
  };

  readonly keySaved = (): void => markKeySaved(this.db, true, this.deps);

  readonly rememberRestoredKey = (key: string): void => {
    this.keySaved();
    if (key === storedKey(this.db)) return;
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
    const {db, services, endings} = this;
    if (this.deletions > 0) return 'off';
    const key = enabledKey(db);
    if (!key) {
      // Left by a start over and a kill: nobody can send it any more.
      this.dropUpload();
      return 'off';
    }
    if (consentIsOld(db)) return 'reconsent';
    const broken = services.files.exists(this.uploadFile) ? brokenUpload(db) : null;
    if (!force && !broken && !this.isDue()) {
      await this.lookForCopy(key);
      if (!this.isDue()) return 'skipped';
    }
    if (isWifiOnly(db) && !(await services.isOnWifi())) {
      if (!force) return 'no-wifi';
      throw new BackupError('Нет Wi-Fi. Подключитесь к Wi-Fi или разрешите мобильную сеть ниже.');
    }

    const goOn = () => {
      if (this.endings !== endings) throw ended();
    };
    const hasKey = () => enabledKey(db) === key;
    try {
      await this.deliver({key, onProgress, goOn, hasKey}, broken, force);
      return 'done';
    } catch (failure) {
      if (this.endings !== endings || !hasKey()) return 'skipped';
      const error = readableFailure(failure);
      this.noteFailure(error);
      if (force) throw error;
      return 'skipped';
    }
  }

  private isDue(): boolean {
    const {db, services, deps} = this;
    // Of a copy that was refused only the record is left: packed anew, it would be refused again.
    const refused = services.files.exists(this.uploadFile) ? null : storedSnapshot(db);
    if (refused && !isDayAgo(refused.created_at, deps.now())) return false;
    return shouldCreateBackup(db, 'cloud', deps.now());
  }

  /** Another phone with the key may have deleted its copies: then a new one is due. */
  private async lookForCopy(key: string): Promise<void> {
    const {api, crypto} = this.services;
    const today = localDay(this.deps.now());
    if (this.lookedOn === today) return;
    const {backupId, auth} = await deriveKeys(crypto, key);
    try {
      await api.latest(backupId, auth);
    } catch (error) {
      if (!hasStatus(error, 404)) return;
      if (enabledKey(this.db) === key) clearCloudDelivery(this.db, this.deps);
    }
    this.lookedOn = today;
  }

  private async deliver(run: Run, broken: BrokenUpload | null, force: boolean): Promise<void> {
    run.goOn();
    if (broken) {
      await this.send(run, broken.snapshot, broken.upload);
      // Who asks for a copy now means the books of now, not those of the day it broke off.
      const isOutdated = force ? broken.snapshot.revision !== dataRevision(this.db) : this.isDue();
      if (!isOutdated) return;
    }
    await this.send(run, await this.build(run));
  }

  private async build(run: Run): Promise<BackupSnapshot> {
    const {uploadFile} = this;
    const {files} = this.services;
    // First of all: after a kill no record of an older upload may meet the new file.
    this.dropUpload();
    let snapshot: BackupSnapshot | undefined;
    const onSnapshot = (built: BackupSnapshot) => {
      // What is packed after a start over would take the place of the books that were wiped.
      if (run.hasKey()) snapshot = built;
    };
    const room = {most: MOST_ON_SERVER};
    const archive = await this.services.buildBackupZip('cloud-copy.zip', onSnapshot, room);
    try {
      await files.moveFile(archive, uploadFile);
      run.goOn();
      if (!snapshot) throw ended();
    } catch (error) {
      for (const uri of [archive, uploadFile]) files.removeFile(uri);
      throw error;
    }
    this.store(snapshot);
    return snapshot;
  }

  private store(snapshot: BackupSnapshot): void {
    setJsonSetting(this.db, 'cloud_backup_snapshot', snapshot, this.deps);
  }

  private async send(run: Run, snapshot: BackupSnapshot, pending?: PendingUpload): Promise<void> {
    const {db, deps} = this;
    const {api, crypto, files} = this.services;
    const keys = await deriveKeys(crypto, run.key);
    const onStarted = (opened: PendingUpload) => {
      run.goOn();
      setJsonSetting(db, 'cloud_backup_pending', opened, deps);
    };
    const options = {pending, onStarted, onProgress: run.onProgress};
    await closing(await files.openReader(this.uploadFile), source =>
      uploadCopy(whileRunning(api, run), crypto, keys, source, options),
    );
    run.goOn();
    if (run.hasKey()) recordBackupDelivered(db, 'cloud', snapshot, deps);
    this.dropUpload();
  }

  private noteFailure(error: unknown): void {
    noteBackupFailure(this.db, 'cloud', messageOf(error), this.deps);
    if (!hasStatus(error, ...FINAL_REFUSALS)) return;
    const refused = storedSnapshot(this.db);
    this.dropUpload();
    if (refused) this.store(refused);
  }

  private dropUpload(): void {
    clearPendingUpload(this.db, this.deps);
    this.services.files.removeFile(this.uploadFile);
  }

  private async deleteCopies(): Promise<void> {
    const key = storedKey(this.db);
    if (!key) return;
    const {api, crypto} = this.services;
    const {backupId, auth} = await deriveKeys(crypto, key);
    try {
      await api.delete(backupId, auth);
    } catch (error) {
      if (!hasStatus(error, 404)) throw error;
    }
  }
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
