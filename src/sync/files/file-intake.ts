import type {Database} from '#/db/database';
import {isPermanentTeamError, teamBackoffMs} from '#/sync/pass/failures';
import type {StepDeps} from '#/sync/pass/step-store';
import {StepStore} from '#/sync/pass/step-store';
import {comingFiles, showFile, unseenFiles} from './coming-files';
import type {VerifiedTeamFiles} from './verified-files';

/** So many lost answers in a row, and there is no network. */
const MOST_LOST = 3;
/** Till a file is asked for again that the server has refused. */
const REFUSAL_MS = 1_800_000;

export type FileSource = Pick<VerifiedTeamFiles, 'fetch' | 'takeOver'>;

interface FileIntakeDeps extends StepDeps {
  files: FileSource;
}

/** Brings the files of one account's records after them, and beside all else that the phone exchanges. */
export class FileIntake {
  private readonly refusedAt = new Map<string, number>();
  /** Runs in a row that have brought nothing. */
  private vainRuns = 0;

  constructor(
    private readonly db: Database,
    private readonly account: number,
    private readonly deps: FileIntakeDeps,
  ) {}

  /** Gives in how many milliseconds to go on; null when there is nothing left to fetch. */
  async run(): Promise<number | null> {
    const store = new StepStore(this.db, this.deps);
    if (store.state().account !== this.account) return null;
    try {
      return await this.bring(store);
    } catch (error) {
      // Other books have other files.
      if (store.isOvertaken()) return null;
      throw error;
    }
  }

  private async bring(store: StepStore): Promise<number | null> {
    const {db, deps} = this;
    for (const id of unseenFiles(db)) {
      await deps.files.takeOver(id, store);
      await store.pause();
    }
    const tried = new Set<string>();
    let lost = 0;
    for (let id = this.next(tried); id !== undefined && lost < MOST_LOST; id = this.next(tried)) {
      tried.add(id);
      try {
        const uri = await deps.files.fetch(id, store);
        store.tx(tx => showFile(tx, id, uri));
        lost = this.vainRuns = 0;
      } catch (error) {
        if (store.isOvertaken()) throw error;
        if (isPermanentTeamError(error)) this.refusedAt.set(id, this.nowMs());
        else lost++;
      }
    }
    if (comingFiles(db).length === 0) return null;
    return this.next(new Set()) === undefined ? REFUSAL_MS : teamBackoffMs(++this.vainRuns);
  }

  /** The newest of those that are left. */
  private next(tried: ReadonlySet<string>): string | undefined {
    const isRefused = (id: string) =>
      Math.abs(this.nowMs() - (this.refusedAt.get(id) ?? -Infinity)) < REFUSAL_MS;
    return comingFiles(this.db).find(id => !tried.has(id) && !isRefused(id));
  }

  private nowMs(): number {
    return Date.parse(this.deps.now());
  }
}
