import {Listeners} from '#/domain/waiting/listeners';
import type {RuStoreApi} from './api';
import type {Availability} from './flow';
import {checkRuStore} from './flow';

const STORE_CHECK_INTERVAL_MS = 30 * 60_000;

/** What the store has last said to a banner, which asks it only now and then. */
export class StoreWatch {
  private answer: Availability | null = null;
  private askedAt = 0;
  private readonly listeners = new Listeners();

  constructor(private readonly api: RuStoreApi) {}

  readonly lastAnswer = (): Availability | null => this.answer;

  readonly subscribe = this.listeners.add;

  async askIfDue(nowMs: number): Promise<void> {
    if (nowMs - this.askedAt < STORE_CHECK_INTERVAL_MS) return;
    this.askedAt = nowMs;
    this.answer = await checkRuStore(this.api);
    this.listeners.tell();
  }
}
