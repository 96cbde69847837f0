/** One piece of work after another, in the order of asking; a failure reaches only who asked for it. */
export class SerialChain {
  private last: Promise<unknown> = Promise.resolve();

  run<T>(work: () => T | Promise<T>): Promise<T> {
    const done = this.last.then(work);
    this.last = done.catch(() => {});
    return done;
  }
}
