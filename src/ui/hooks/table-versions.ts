import {Listeners} from '#/domain/waiting/listeners';
const BURST_MS = 250;

type Watch = (onChange: (change: {tableName: string}) => void) => () => void;

/** Counts, table by table, the bursts of changes, for readers that follow what others write. */
export class TableVersions {
  private readonly versions = new Map<string, number>();
  private changed = new Set<string>();
  private readonly listeners = new Listeners<[changed: ReadonlySet<string>]>(() =>
    this.watch(({tableName}) => this.note(tableName)),
  );
  private timer: ReturnType<typeof setTimeout> | null = null;

  constructor(private readonly watch: Watch) {}

  /** The sum over the tables: it only grows, so a new sum calls for a new reading. */
  of(tables: readonly string[]): number {
    return tables.reduce((sum, table) => sum + (this.versions.get(table) ?? 0), 0);
  }

  readonly subscribe = this.listeners.add;

  private note(table: string): void {
    this.changed.add(table);
    this.timer ??= setTimeout(() => this.publish(), BURST_MS);
  }

  private publish(): void {
    this.timer = null;
    const {changed} = this;
    this.changed = new Set();
    for (const table of changed) this.versions.set(table, this.of([table]) + 1);
    this.listeners.tell(changed);
  }
}
