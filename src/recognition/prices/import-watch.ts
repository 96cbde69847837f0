import type {PendingImport} from '#/server/attention/pending-imports';
import {KeloError} from '#/server/errors';
import type {PriceImportResult} from '#/server/formats/price-import';

export type FinishedImport = PendingImport<PriceImportResult>;

const POLL_MS = 3000;

/** Looks for a price list that was sent from a computer, one request at a time. */
export class ImportWatch {
  private isChecking = false;

  constructor(
    private readonly fetchPending: () => Promise<FinishedImport[]>,
    private readonly openResult: (finished: FinishedImport) => void,
  ) {}

  /** What nobody wants any more stays on the server, and is offered again. */
  async checkPending(isWanted: () => boolean): Promise<void> {
    if (this.isChecking) return;
    this.isChecking = true;
    try {
      const [first] = await this.fetchPending();
      if (first && isWanted()) this.openResult(first);
    } finally {
      this.isChecking = false;
    }
  }

  /** Checks again and again while a code is valid; gives the way to stop. */
  poll(expiresAt: string, onExpired: () => void): () => void {
    let isWanted = true;
    const timer = setInterval(() => {
      if (Date.now() > Date.parse(expiresAt)) {
        clearInterval(timer);
        return onExpired();
      }
      this.checkPending(() => isWanted).catch((error: unknown) => {
        if (isShutOut(error)) clearInterval(timer);
      });
    }, POLL_MS);
    return () => {
      isWanted = false;
      clearInterval(timer);
    };
  }
}

function isShutOut(error: unknown): boolean {
  return error instanceof KeloError && (error.status === 401 || error.status === 403);
}
