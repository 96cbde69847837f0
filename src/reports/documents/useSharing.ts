import {useRef, useState} from 'react';
import {whenIdle} from '#/platform/idle';
import {showError} from '#/ui/errors/show-error';

const LONGEST_WAIT_MS = 100;

type Sharing = {
  /** A document is being made or handed over. */
  busy: boolean;
  /** Does nothing while busy. */
  share: (document: () => Promise<void>) => Promise<void>;
};

/** Hands documents over one at a time. */
export function useSharing(): Sharing {
  const [busy, setBusy] = useState(false);
  // A second press can come before the button is drawn disabled.
  const running = useRef(false);
  const share = async (document: () => Promise<void>) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    try {
      // A long document holds everything up: the screen says so first.
      await new Promise<void>(resolve => whenIdle(resolve, LONGEST_WAIT_MS));
      await document();
    } catch (error) {
      showError(error);
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  return {busy, share};
}
