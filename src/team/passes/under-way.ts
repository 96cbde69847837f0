/** The work that may still get an answer from the server, also after a deadline has given it up. */
export class UnderWay {
  private readonly works = new Set<Promise<unknown>>();

  track<T>(work: Promise<T>): Promise<T> {
    this.works.add(work);
    return work.finally(() => this.works.delete(work));
  }

  async ended(): Promise<void> {
    while (this.works.size > 0) await Promise.allSettled([...this.works]);
  }
}
