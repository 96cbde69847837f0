import {attachmentsIn} from '#/backup/archive/attachments';
import {referencedFiles} from '#/backup/archive/references';
import type {BackupDevice} from '#/backup/device';
import {entryIn} from '#/backup/device';
import {sqlRunner} from '#/backup/sql-runner';
import {getJsonSetting, setJsonSetting, setSetting} from '#/db/settings';
import {currentAddress} from '#/platform/moved-documents';
import {SafetyCopy} from './safety-copy';

const SETTING = 'held_files';

/** The rest waits for the next start. */
const MOST_AT_ONCE = 1000;

/** The files of books that were replaced: they stay for as long as the safety copy that names them. */
export class HeldFiles {
  /** What one safety copy names: to read a large one takes a moment. */
  private named: {copy: string; uris: Set<string>} | null = null;

  constructor(private readonly device: BackupDevice) {}

  /** For the transaction that replaces the books: whatever is there by then may be of the old ones. */
  noteAll(): void {
    const {db, deps, files} = this.device;
    const {documents} = files;
    const all = attachmentsIn(files, documents).map(name => entryIn(files, documents, name));
    setJsonSetting(db, SETTING, all, deps);
  }

  /** True when a file that is to be deleted has to stay for now. */
  hold(uri: string): boolean {
    return this.namedByCopy().has(this.present(uri));
  }

  /**
   * Once there is no safety copy, deletes those that the books don't name again. It never waits: the sync
   * may just be fetching one of them anew.
   */
  release(): void {
    const {connection, db, deps, files} = this.device;
    const held = (getJsonSetting(db, SETTING) ?? []) as string[];
    if (held.length === 0 || new SafetyCopy(this.device).date()) return;
    const named = this.namedIn(referencedFiles(sqlRunner(connection)));
    for (const uri of held.slice(0, MOST_AT_ONCE)) {
      if (!named.has(this.present(uri))) files.removeFile(uri);
    }
    const left = held.slice(MOST_AT_ONCE);
    setSetting(db, SETTING, left.length > 0 ? JSON.stringify(left) : '', deps);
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
