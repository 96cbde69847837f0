import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {getSetting, setJsonSetting} from '#/db/settings';
import {Listeners} from '#/domain/waiting/listeners';

/** A price list sent from a computer, which the server has read and holds for the phone. */
export interface PendingImport<Result = unknown> {
  id: number;
  created_at: string;
  result: Result;
}

export interface ImportClient<Result = unknown> {
  importPending(): Promise<PendingImport<Result>[]>;
  importConsume(id: number): Promise<unknown>;
}

const SETTING = 'import_consumed_ids';
const MOST_REMEMBERED = 30;
const ASK_AGAIN_MS = 60_000;

export class PendingImports<Result> {
  private lastCount = 0;
  private askedAt = 0;
  private readonly listeners = new Listeners();

  constructor(
    private readonly db: Database,
    private readonly client: ImportClient<Result>,
    private readonly deps: ServiceDeps,
  ) {}

  /** Without asking the server. */
  readonly last = (): number => this.lastCount;

  readonly subscribe = this.listeners.add;

  /** Those that the phone has not taken yet, in the server's order. */
  readonly fetch = async (): Promise<PendingImport<Result>[]> => {
    const pending = await this.client.importPending();
    // Only now: one may have been taken while the answer was under way.
    const taken = new Set(this.takenIds());
    for (const {id} of pending) if (taken.has(id)) this.letServerForget(id);
    return pending.filter(({id}) => !taken.has(id));
  };

  /** Asks the server once a minute at most, unless forced; without an answer the last count stands. */
  readonly count = async (force = false): Promise<number> => {
    const now = Date.parse(this.deps.now());
    if (force || now - this.askedAt >= ASK_AGAIN_MS) {
      this.askedAt = now;
      try {
        this.setCount((await this.fetch()).length);
      } catch {
        // Nobody waits for a price list from the computer: the next minute asks again.
      }
    }
    return this.lastCount;
  };

  /** The phone has saved or refused this one: it is never offered again. */
  readonly markTaken = (id: number): void => {
    const ids = [id, ...this.takenIds().filter(taken => taken !== id)].slice(0, MOST_REMEMBERED);
    setJsonSetting(this.db, SETTING, ids, this.deps);
    this.setCount(0);
    this.askedAt = 0;
    this.letServerForget(id);
  };

  private takenIds(): number[] {
    return jsonList(getSetting(this.db, SETTING)).filter(id => typeof id === 'number');
  }

  /** When this fails, the server lists the import again and is asked again. */
  private letServerForget(id: number): void {
    this.client.importConsume(id).catch(() => {});
  }

  private setCount(count: number): void {
    if (count === this.lastCount) return;
    this.lastCount = count;
    this.listeners.tell();
  }
}
