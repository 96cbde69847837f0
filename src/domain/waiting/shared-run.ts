/** One run at a time; whoever asks meanwhile starts nothing and gets that run's outcome. */
export class SharedRun<T> {
  private running: Promise<T> | null = null;

  join(start: () => Promise<T>): Promise<T> {
    return (this.running ??= start().finally(() => (this.running = null)));
  }

  /** Resolves when the run in progress is over, however it ends. */
  async settled(): Promise<void> {
    await this.running?.catch(() => {});
  }
}
