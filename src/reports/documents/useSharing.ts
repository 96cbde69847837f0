import {whenIdle} from '#/platform/idle';
import type {RunBusy} from '#/ui/hooks/useBusy';
import {useBusy} from '#/ui/hooks/useBusy';

const LONGEST_WAIT_MS = 100;

type Sharing = {
  /** A document is being made or handed over. */
  busy: boolean;
  share: RunBusy;
};

/** Hands documents over one at a time. */
export function useSharing(): Sharing {
  const [busy, run] = useBusy();
  const share: RunBusy = document =>
    run(async () => {
      // A long document holds everything up: the screen says so first.
      await new Promise<void>(resolve => whenIdle(resolve, LONGEST_WAIT_MS));
      await document();
    });
  return {busy, share};
}
