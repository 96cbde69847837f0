/** How the books came to be replaced. */
export type Replacement = 'restore' | 'undo' | 'start over';

/**
 * Runs `replace` while nothing that was begun for the old books can meet the new ones. It holds the
 * queue of copies while it waits, so it must never wait for a copy to be built.
 */
type BooksGuard = (replace: () => Promise<void>) => Promise<unknown>;

/** Who has a say before the books are replaced, and who is told afterwards. */
export class ReplacementWatch {
  private readonly guards = new Set<BooksGuard>();
  private readonly listeners = new Set<(how: Replacement) => void>();

  /** The first one added is the outermost. Gives the way to take it off. */
  readonly addGuard = (guard: BooksGuard): (() => void) => {
    this.guards.add(guard);
    return () => this.guards.delete(guard);
  };

  readonly subscribe = (listener: (how: Replacement) => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Once a guard has given up the work never begins; once it has begun, its own outcome counts. */
  async guarded<T>(work: () => Promise<T>): Promise<T> {
    let outcome: Promise<T> | undefined;
    let mayBegin = true;
    let failure: unknown = new Error('A guard of the books did not let the work run.');
    const begin = async () => {
      if (mayBegin) await (outcome ??= work());
    };
    const enter = [...this.guards].reduceRight<() => Promise<void>>(
      (inner, guard) => async () => {
        if (mayBegin) await guard(inner);
      },
      begin,
    );
    try {
      await enter();
    } catch (error) {
      failure = error;
    }
    mayBegin = false;
    if (!outcome) throw failure;
    return outcome;
  }

  /** The books are replaced by now, whatever a listener makes of it. */
  announce(how: Replacement): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(how);
      } catch (error) {
        console.warn('books replaced', error);
      }
    }
  }
}

/** That of the app's own books. */
export const booksWatch = new ReplacementWatch();

export const addBooksGuard = booksWatch.addGuard;

/** Calls back right after a restore, an undo or a start over, still under the guards. */
export const onBooksReplaced = booksWatch.subscribe;
