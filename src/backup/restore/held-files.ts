import {referencedFiles} from '#/backup/archive/references';
import type {BackupDevice} from '#/backup/device';
import {sqlRunner} from '#/backup/sql-runner';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {currentAddress} from '#/platform/moved-documents';
import {SafetyCopy} from './safety-copy';

const SETTING = 'held_files';

/** Files that were to be deleted, and stay for as long as the safety copy that names them. */
export class HeldFiles {
  /** What one safety copy names: to read a large one takes a moment. */
  private named: {copy: string; uris: Set<string>} | null = null;

  constructor(private readonly device: BackupDevice) {}

  /** True when the file has to stay for now. */
  hold(uri: string): boolean {
    const {db, deps} = this.device;
    if (!this.namedByCopy().has(this.present(uri))) return false;
    const held = this.held();
    if (!held.includes(uri)) setSetting(db, SETTING, JSON.stringify([...held, uri]), deps);
    return true;
  }

  /** Once there is no safety copy, deletes those that the books don't name again. */
  release(): void {
    const {connection, db, deps, files} = this.device;
    const held = this.held();
    if (held.length === 0 || new SafetyCopy(this.device).date()) return;
    const named = this.namedIn(referencedFiles(sqlRunner(connection)));
    for (const uri of held) if (!named.has(this.present(uri))) files.removeFile(uri);
    setSetting(db, SETTING, '', deps);
  }

  private held(): string[] {
    return (storedJson(getSetting(this.device.db, SETTING)) ?? []) as string[];
  }

  private namedByCopy(): Set<string> {
    const safety = new SafetyCopy(this.device);
    const date = safety.date();
    const uri = date && safety.find();
    if (!uri) return new Set();
    const copy = `${uri} ${date.getTime()}`;
    if (this.named?.copy !== copy) {
      const connection = this.device.databases.connect(uri);
      try {
        this.named = {copy, uris: this.namedIn(referencedFiles(sqlRunner(connection)))};
      } finally {
        connection.closeSync();
      }
    }
    return this.named.uris;
  }

  private namedIn(uris: Set<string>): Set<string> {
    return new Set([...uris].map(uri => this.present(uri)));
  }

  private present(uri: string): string {
    return currentAddress(uri, this.device.files.documents);
  }
}
