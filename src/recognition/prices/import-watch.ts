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

  /** Whether it has opened one. What nobody wants any more stays on the server, and is offered again. */
  async checkPending(isWanted: () => boolean): Promise<boolean> {
    if (this.isChecking) return false;
    this.isChecking = true;
    try {
      const [first] = await this.fetchPending();
      if (!first || !isWanted()) return false;
      this.openResult(first);
      return true;
    } finally {
      this.isChecking = false;
    }
  }

  /** Checks again and again while a code is valid; gives the way to stop. */
  poll(expiresAt: string, onExpired: () => void): () => void {
    let isWanted = true;
    const check = async () => {
      if (this.isChecking) return;
      // The last time, too: a phone sleeps while its user sits at the computer.
      const isLast = Date.now() > Date.parse(expiresAt);
      if (isLast) clearInterval(timer);
      const isOpened = await this.checkPending(() => isWanted).catch((error: unknown) => {
        if (isShutOut(error)) clearInterval(timer);
        return false;
      });
      if (isLast && !isOpened && isWanted) onExpired();
    };
    const timer = setInterval(() => void check(), POLL_MS);
    return () => {
      isWanted = false;
      clearInterval(timer);
    };
  }
}

function isShutOut(error: unknown): boolean {
  return error instanceof KeloError && (error.status === 401 || error.status === 403);
}
