import type {PendingScript, ScriptUpdates} from './script-service';

/** A page gets its newest script by being opened. */
export const scriptUpdates: ScriptUpdates = {
  enabled: false,
  embedded: true,
  createdAt: null,
  isAvailable: () => Promise.resolve(false),
  fetchIsNew: () => Promise.resolve(false),
  reload: () => Promise.resolve(),
};

export function usePendingScript(): PendingScript | null {
  return null;
}
