/** Those who want to hear of a change. */
export class Listeners<Told extends unknown[] = []> {
  private readonly listeners = new Set<(...told: Told) => void>();
  private stopWatching: (() => void) | undefined;

  /** `watch` is called when the first one begins to listen, and what it gives once the last one has stopped. */
  constructor(private readonly watch?: () => () => void) {}

  /** Gives the way to stop. */
  readonly add = (listener: (...told: Told) => void): (() => void) => {
    this.listeners.add(listener);
    this.stopWatching ??= this.watch?.();
    return () => {
      this.listeners.delete(listener);
      if (this.listeners.size > 0) return;
      this.stopWatching?.();
      this.stopWatching = undefined;
    };
  };

  /** Also whoever stops listening because of another one. */
  readonly tell = (...told: Told): void => {
    for (const listener of [...this.listeners]) listener(...told);
  };
}
