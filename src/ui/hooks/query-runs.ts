import {withTables} from '#/db/noted-tables';

export type Dependencies = readonly unknown[];

/** Following the books, a query takes a tenth of the time at most. */
const REST = 10;
/** And leaves its screen time to draw. */
const SHORTEST_REST_MS = 250;

function sameItems(a: Dependencies, b: Dependencies): boolean {
  return a.length === b.length && a.every((item, index) => Object.is(item, b[index]));
}

function isPlain(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null || Array.isArray(value);
}

/** Whether two answers hold the same records, so that the screen need not draw again. */
export function sameData(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (a instanceof Map && b instanceof Map) return sameData([...a], [...b]);
  if (!isPlain(a) || !isPlain(b) || Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every(key => Object.hasOwn(b, key) && sameData(a[key], b[key]))
  );
}

type QueryHost<T> = {
  store: (value: T) => void;
  /** Takes the failure of a run that nobody called for. */
  fail: (error: unknown) => void;
  /** Calls back once the screen has settled, but not before the delay; gives the way to call it off. */
  whenSettled: (run: () => void, delayMs?: number) => () => void;
  writtenRows: () => number;
  now: () => number;
};

/**
 * When a screen's query runs: at once while the screen opens, later only after the screen has
 * settled, so that it slides in with the data it had. A return after a write can't wait: the old
 * rows could be pressed, and they may name records that are gone.
 */
export class QueryRuns<T> {
  private focused = false;
  /** The opening run has just read what the first focus would read again. */
  private fresh: boolean;
  private writtenAtLastRun = -1;
  private tables: ReadonlySet<string> = new Set();
  private restsUntil = 0;
  private cancel: (() => void) | null = null;

  constructor(
    private query: () => T,
    private dependencies: Dependencies,
    private readonly host: QueryHost<T>,
    /** It has no opening run, and waits for the screen to settle after a write, too. */
    private readonly patient = false,
  ) {
    this.fresh = !patient;
  }

  readonly reload = (): void => {
    this.host.store(this.read());
  };

  read(): T {
    const start = this.host.now();
    const [value, tables] = withTables(this.query);
    this.tables = tables;
    this.writtenAtLastRun = this.host.writtenRows();
    const end = this.host.now();
    this.restsUntil = end + (end - start) * REST;
    return value;
  }

  /**
   * Reads again what was written while the screen shows it: `now` after a press, else once the query
   * has rested, and `soon` where that may follow from a press.
   */
  follow(written: ReadonlySet<string>, when: 'now' | 'soon' | 'settled'): void {
    if (!this.focused || ![...this.tables].some(table => written.has(table))) return;
    const rest = this.restsUntil - this.host.now();
    const isUrgent = when === 'now' || (when === 'soon' && rest <= 0);
    if (isUrgent && !this.patient) return this.catchUp();
    this.cancel ??= this.host.whenSettled(() => {
      this.cancel = null;
      this.catchUp();
    }, rest);
  }

  /** A reading that waits for changed inputs goes on waiting where nothing was written since the last. */
  private catchUp(): void {
    if (!this.isOverwritten()) return;
    this.callOff();
    this.run();
    this.restsUntil = Math.max(this.restsUntil, this.host.now() + SHORTEST_REST_MS);
  }

  /** Such a screen shows later, when what it read may be out of date. */
  preparedOutOfSight(): void {
    this.fresh = false;
  }

  focus(): void {
    this.focused = true;
    if (this.isOverwritten() && !this.patient) this.run();
    else if (!this.fresh) this.schedule();
    this.fresh = false;
  }

  blur(): void {
    this.focused = false;
    this.callOff();
  }

  /** Every render hands in its query; the one of the last changed inputs counts. */
  update(query: () => T, dependencies: Dependencies): void {
    if (sameItems(this.dependencies, dependencies)) return;
    this.query = query;
    this.dependencies = dependencies;
    this.fresh = false;
    if (this.focused) this.schedule();
  }

  private isOverwritten(): boolean {
    return this.host.writtenRows() !== this.writtenAtLastRun;
  }

  private schedule(): void {
    this.callOff();
    this.cancel = this.host.whenSettled(() => {
      this.cancel = null;
      this.run();
    });
  }

  private run(): void {
    try {
      this.reload();
    } catch (error) {
      this.host.fail(error);
    }
  }

  private callOff(): void {
    this.cancel?.();
    this.cancel = null;
  }
}
