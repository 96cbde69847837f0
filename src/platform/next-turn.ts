import {whenIdle} from './idle';

const LONGEST_WAIT_MS = 1000;

/**
 * Resolves once touches and drawing have had their turn. Not a timer: that would wait for the next
 * frame, and Android draws none once the app has left the screen.
 */
export function nextTurn(): Promise<void> {
  return new Promise(resolve => whenIdle(resolve, LONGEST_WAIT_MS));
}
