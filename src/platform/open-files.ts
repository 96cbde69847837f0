/** A file that is open for reading at any offset. */
export interface OpenReader {
  readonly size: number;
  /** Fewer bytes only where the file ends. */
  read(offset: number, length: number): Promise<Uint8Array>;
  close(): void;
}

/** A file that is written piece by piece from its start; it is whole once `close` has resolved. */
export interface OpenWriter {
  write(bytes: Uint8Array): Promise<void>;
  close(): Promise<void>;
}

/** The outcome of work that is done at once, its error included, as a promise. */
export function promised<T>(work: () => T): Promise<T> {
  return new Promise(resolve => resolve(work()));
}
