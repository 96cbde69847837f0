/** Those who want to hear of a change. */
export class Listeners<Told extends unknown[] = []> {
  private readonly listeners = new Set<(...told: Told) => void>();

  /** Gives the way to stop. */
  readonly add = (listener: (...told: Told) => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Also whoever stops listening because of another one. */
  tell(...told: Told): void {
    for (const listener of [...this.listeners]) listener(...told);
  }
}
