import {Listeners} from '#/domain/waiting/listeners';
import {sameData} from '#/ui/hooks/query-runs';
import type {AttentionCounts} from './attention';
import {NO_ATTENTION} from './attention';

const BURST_MS = 300;
/** Settings hold the drafts begun by hand, and the records say whether a report has anything to bill. */
export const ATTENTION_TABLES = [
  ...['llm_jobs', 'settings', 'reports', 'report_lines', 'objects'],
  ...['outputs', 'writeoffs', 'material_uses', 'purchases'],
];

/** The counts of what waits for the user, kept up to date while anybody looks at them. */
export class AttentionStore {
  private counts: AttentionCounts | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly listeners = new Listeners(() => {
    const stopWatching = this.watch(() => this.recountSoon());
    this.recount();
    return () => {
      stopWatching();
      this.callOff();
    };
  });

  constructor(
    private readonly read: () => AttentionCounts,
    /** Calls back when the counts may have changed; gives the way to end it. */
    private readonly watch: (onChange: () => void) => () => void,
  ) {}

  readonly subscribe = this.listeners.add;

  readonly snapshot = (): AttentionCounts => (this.counts ??= this.count());

  readonly recount = (): void => {
    this.callOff();
    const next = this.count();
    if (sameData(this.counts, next)) return;
    this.counts = next;
    this.listeners.tell();
  };

  /** Once for a burst of changes, however long it goes on. */
  private recountSoon(): void {
    this.timer ??= setTimeout(this.recount, BURST_MS);
  }

  private callOff(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private count(): AttentionCounts {
    try {
      return this.read();
    } catch (error) {
      console.warn('attention: пересчёт не удался', error);
      return this.counts ?? NO_ATTENTION;
    }
  }
}
