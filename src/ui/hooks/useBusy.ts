import {useRef, useState} from 'react';
import {showError} from '#/ui/errors/show-error';

/** Does nothing while busy. */
export type RunBusy = (action: () => Promise<unknown>) => void;

/** For buttons whose work waits: one action at a time, and its failure becomes a dialog. */
export function useBusy(): [busy: boolean, run: RunBusy] {
  const [busy, setBusy] = useState(false);
  // A second press can come before the button is drawn disabled.
  const running = useRef(false);
  const run = async (action: () => Promise<unknown>) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    try {
      await action();
    } catch (error) {
      showError(error);
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  return [busy, action => void run(action)];
}
