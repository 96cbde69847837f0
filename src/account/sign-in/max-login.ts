import {isOffline} from '#/server/errors';
import type {AccountView, MaxLoginStatus} from '#/server/formats/account';

const POLL_MS = 2500;

interface MaxLoginWatch {
  /** When the login expires, in milliseconds. */
  until: number;
  nowMs(): number;
  askStatus(): Promise<MaxLoginStatus>;
  /** The login is pending no longer, however it ended. */
  onEnd(): void;
  onDone(account: AccountView | null): void;
  onError(error: unknown): void;
}

/** Asks after a login until the messenger has confirmed it; gives the way to stop. */
export function watchMaxLogin(watch: MaxLoginWatch): () => void {
  let asking = false;
  let stopped = false;
  const timer = setInterval(() => void tick(), POLL_MS);

  function stop(): void {
    stopped = true;
    clearInterval(timer);
  }

  function end(): void {
    if (stopped) return;
    stop();
    watch.onEnd();
  }

  async function tick(): Promise<void> {
    if (asking) return;
    if (watch.nowMs() > watch.until) return end();
    asking = true;
    try {
      const status = await watch.askStatus();
      // Even after a stop: the server has signed this phone in.
      if (status.state === 'done') complete(status.account);
    } catch (error) {
      if (stopped || isOffline(error)) return;
      end();
      watch.onError(error);
    } finally {
      asking = false;
    }
  }

  function complete(account: AccountView | null): void {
    end();
    try {
      watch.onDone(account);
    } catch (error) {
      watch.onError(error);
    }
  }

  return stop;
}
