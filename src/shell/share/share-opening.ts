import {messageOf} from '#/domain';
import {peekIncoming, shareScreenOpened} from '#/recognition/shared-files';

const RETRY_MS = 800;
const TRIES = 6;

interface OpeningOptions {
  /** Raises while the router is not ready. */
  navigate: () => void;
  log: (text: string) => void;
  delayMs: number;
}

/**
 * Asks for the share screen until it has shown the files that wait for the workspace: right after a
 * share the app may still be starting, or coming to the foreground. Gives the way to stop asking.
 */
export function openShareScreen(key: string, {navigate, log, delayMs}: OpeningOptions): () => void {
  const ask = (tries: number) => {
    if (peekIncoming(key).length === 0 || shareScreenOpened(key)) return;
    if (tries === TRIES) {
      log('экран не открылся');
      return;
    }
    try {
      navigate();
    } catch (error) {
      log(`переход: ${messageOf(error)}`);
    }
    timer = setTimeout(() => ask(tries + 1), RETRY_MS);
  };
  let timer = setTimeout(() => ask(0), delayMs);
  return () => clearTimeout(timer);
}
