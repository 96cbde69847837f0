/** The connection that a group of clients shares: it can be cut under all of them at once. */
export class Line {
  private cuts = 0;
  private readonly open = new Set<() => void>();

  get isCut(): boolean {
    return this.cuts > 0;
  }

  /** Ends what is on its way, and lets nothing begin until the way back is taken. */
  readonly cut = (): (() => void) => {
    this.cuts++;
    for (const end of [...this.open]) end();
    return () => void this.cuts--;
  };

  /** Calls `end` when the line is cut, unless it was given back before. */
  take(end: () => void): () => void {
    this.open.add(end);
    return () => void this.open.delete(end);
  }
}
