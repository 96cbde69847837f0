import {useState} from 'react';
import {useBusy} from '#/ui/hooks/useBusy';
import {useWorkspaceActions} from '#/ui/workspace/context';

const DRAWING_MS = 50;

type Work = (relabel: (label: string) => void) => Promise<unknown>;

/** Gives the screen the time to show that it is busy, before work that holds it. */
export function labelDrawn(): Promise<void> {
  return new Promise(resolve => setTimeout(resolve, DRAWING_MS));
}

/** One long action at a time, under a label that stands on the buttons meanwhile. */
export function useLabelledWork(): [
  label: string | null,
  run: (label: string, work: Work) => void,
] {
  const {isCurrent} = useWorkspaceActions();
  const [, runAlone] = useBusy();
  const [label, setLabel] = useState<string | null>(null);
  const run = (first: string, work: Work) =>
    runAlone(async () => {
      setLabel(first);
      try {
        await labelDrawn();
        if (isCurrent()) await work(setLabel);
      } finally {
        setLabel(null);
      }
    });
  return [label, run];
}
