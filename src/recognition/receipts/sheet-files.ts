/** The files that belong to a capture sheet: whatever no job has taken goes with the sheet. */
export class SheetFiles {
  private readonly held: Set<string>;
  private readonly given = new Set<string>();
  private isClosed = false;

  constructor(
    private readonly deleteFile: (uri: string) => void,
    held: readonly string[] = [],
  ) {
    this.held = new Set(held);
  }

  /** A copy takes a while: its file may arrive when the sheet is gone, with a list that is stale. */
  hold(uris: readonly string[]): void {
    for (const uri of uris) if (!this.given.has(uri)) this.held.add(uri);
    if (this.isClosed) this.deleteHeld();
  }

  /** From now on a job or another form names them. */
  give(uris: readonly string[]): void {
    for (const uri of uris) {
      this.held.delete(uri);
      this.given.add(uri);
    }
  }

  isHeld(uri: string): boolean {
    return this.held.has(uri);
  }

  /** Gives the way to close it. */
  open(): () => void {
    this.isClosed = false;
    return () => {
      this.isClosed = true;
      this.deleteHeld();
    };
  }

  deleteHeld(): void {
    for (const uri of this.held) this.deleteFile(uri);
    this.held.clear();
  }
}
