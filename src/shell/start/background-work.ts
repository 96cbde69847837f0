import {useEffect} from 'react';
import {onForeground} from '#/platform/app-state';
import {runQueue, startQueueRunner} from '#/server/queue/queue-runner';

type Stop = () => void;

/** Begins once the database is ready, in this order; each gives the way to end it. */
const readyEffects: readonly (() => Stop)[] = [startQueueRunner, watchForeground];

/** Done each time the app returns to the foreground, in this order. */
const foregroundSteps: readonly (() => unknown)[] = [runQueue];

function watchForeground(): Stop {
  return onForeground(() => {
    for (const step of foregroundSteps) step();
  });
}

/** The screens work without what fails here. */
function begin(effect: () => Stop): Stop {
  try {
    return effect();
  } catch (error) {
    console.warn('background work', error);
    return () => {};
  }
}

/** Everything that goes on behind the screens while the app is open. */
export function useBackgroundWork(): void {
  useEffect(() => {
    const stops = readyEffects.map(begin);
    return () => stops.forEach(stop => stop());
  }, []);
}
