import type {ScriptUpdates} from '#/platform/script-service';

const RETURN_GAP_MS = 6 * 60 * 60_000;
const IN_FRONT_GAP_MS = 24 * 60 * 60_000;
const TICK_MS = 60_000;

interface AppPresence {
  onForeground(listener: () => void): () => void;
  isAppActive(): boolean;
}

/** Asks for a newer script rarely, never at the start, until it has one; gives the way to stop. */
export function startScriptChecks(
  service: Pick<ScriptUpdates, 'enabled' | 'isAvailable' | 'fetchIsNew'>,
  app: AppPresence,
): () => void {
  if (!service.enabled) return () => {};
  let checkedAt = Date.now();
  let fetched = false;

  async function checkAfter(gapMs: number): Promise<void> {
    if (fetched || Date.now() - checkedAt < gapMs) return;
    checkedAt = Date.now();
    try {
      if ((await service.isAvailable()) && (await service.fetchIsNew())) fetched = true;
    } catch {
      // Nobody asked for it, and the next gap brings another try.
    }
  }

  const stopListening = app.onForeground(() => void checkAfter(RETURN_GAP_MS));
  const timer = setInterval(() => {
    if (app.isAppActive()) void checkAfter(IN_FRONT_GAP_MS);
  }, TICK_MS);
  return () => {
    stopListening();
    clearInterval(timer);
  };
}
