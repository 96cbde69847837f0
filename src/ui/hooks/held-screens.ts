import {Listeners} from '#/domain/waiting/listeners';

type Way = () => void;

/** Has the user decide about what a screen holds, and takes the way unless he stays. */
type Ask = (way: Way) => void;

let holders: readonly Ask[] = [];
const listeners = new Listeners();

function change(next: readonly Ask[]): void {
  holders = next;
  listeners.tell();
}

/** Until it is let go, the screen holds something that is stored nowhere else. */
export function holdScreen(ask: Ask): () => void {
  change([...holders, ask]);
  return () => change(holders.filter(holder => holder !== ask));
}

export function isAnyHeld(): boolean {
  return holders.length > 0;
}

export const subscribeHeld = listeners.add;

/** For what ends all screens at once: each that holds something is asked first, the latest before the others. */
export function leaveAllScreens(way: Way): void {
  holders.reduce<Way>((next, ask) => () => ask(next), way)();
}

/** For what ends the app a while after the user has asked for it: he may be typing by then. */
export function whenNothingIsHeld(): Promise<void> {
  return new Promise(resolve => {
    const stop = subscribeHeld(check);
    function check(): void {
      if (isAnyHeld()) return;
      stop();
      resolve();
    }
    check();
  });
}
