import type {BackupDevice} from '#/backup/device';
import {hasEnteredSince, REPLACED_AT, replacedAt} from '#/backup/entered-since';
import {snapshotStatement} from '#/db/database-store';
import {setSetting} from '#/db/settings';

const UNDO_WINDOW_MS = 259_200_000;

/**
 * What the last replacement of the books has decided about the safety copy and the files don't show
 * yet. It is the live database's `user_version`, which is committed with the books or not at all.
 */
const verdicts = {none: 0, nextCounts: 1, usedUp: 2};

/**
 * The books as they were before a restore or a start over. A new one is written beside the older,
 * and takes its place only once the books were really replaced.
 */
export class SafetyCopy {
  private readonly kept: string;
  private readonly next: string;
  private isTaken = false;

  constructor(private readonly device: BackupDevice) {
    const {documents, fileIn} = device.files;
    this.kept = fileIn(documents, 'backup', 'before-restore.db');
    this.next = fileIn(documents, 'backup', 'before-restore.next.db');
  }

  /** The address of the copy that an undo would bring back. */
  find(): string | null {
    const {databases} = this.device;
    const verdict = this.verdict();
    if (verdict === verdicts.usedUp) return null;
    if (verdict === verdicts.nextCounts && databases.exists(this.next)) return this.next;
    return databases.exists(this.kept) ? this.kept : null;
  }

  /** When it was taken; one that is too old is deleted. */
  date(): Date | null {
    const {databases, deps} = this.device;
    const uri = this.find();
    if (!uri) return null;
    const writtenAt = databases.writtenAt(uri);
    if (Date.parse(deps.now()) - writtenAt <= UNDO_WINDOW_MS) return new Date(writtenAt);
    for (const expired of [this.kept, this.next]) databases.remove(expired);
    return null;
  }

  /**
   * The copy that is there stays while nothing was entered since the last replacement: it holds the
   * user's work, the books only what was put in its place. Nothing may be written between this and
   * the transaction that calls `confirm`.
   */
  take(): void {
    const {connection, databases} = this.device;
    if (this.date() && !this.hasNewWork()) return;
    // An earlier verdict would make the new copy count before it is whole.
    this.settle();
    connection.execSync(snapshotStatement(databases, this.next));
    this.isTaken = true;
  }

  /** To be called as the last step of the transaction that replaces the books. */
  confirm(): void {
    const {db, deps} = this.device;
    setSetting(db, REPLACED_AT, deps.now(), deps);
    if (this.isTaken) this.decide(verdicts.nextCounts);
  }

  /** To be called inside the transaction of an undo. */
  useUp(): void {
    this.decide(verdicts.usedUp);
  }

  /** Brings the files in step with the verdict; it can be killed anywhere and run again. */
  settle(): void {
    const {databases} = this.device;
    const verdict = this.verdict();
    if (verdict === verdicts.nextCounts && databases.exists(this.next)) {
      databases.rename(this.next, this.kept);
    }
    if (verdict === verdicts.usedUp) databases.remove(this.kept);
    databases.remove(this.next);
    if (verdict !== verdicts.none) this.decide(verdicts.none);
  }

  private hasNewWork(): boolean {
    const {db, deps} = this.device;
    const since = replacedAt(db, deps.now());
    return !since || hasEnteredSince(db, since);
  }

  private verdict(): number {
    const {connection} = this.device;
    return connection.getAllSync<{user_version: number}>('PRAGMA main.user_version')[0]!
      .user_version;
  }

  private decide(verdict: number): void {
    this.device.connection.execSync(`PRAGMA main.user_version = ${verdict}`);
  }
}
