/*
 * Puts `expo-updates` behind the `ScriptUpdates` interface, and offers a hook that tells of a
 * downloaded script waiting for a restart. The three plain fields are read once, when the module
 * loads.
 */
import * as Updates from 'expo-updates';
import type {PendingScript, ScriptUpdates} from './script-service';

export const scriptUpdates: ScriptUpdates = {
  enabled: Updates.isEnabled,
  embedded: Updates.isEmbeddedLaunch,
  createdAt: Updates.createdAt,
  isAvailable: async () => (await Updates.checkForUpdateAsync()).isAvailable,
  fetchIsNew: async () => (await Updates.fetchUpdateAsync()).isNew,
  reload: () => Updates.reloadAsync(),
};

export function usePendingScript(): PendingScript | null {
  const {isUpdatePending, downloadedUpdate} = Updates.useUpdates();
  if (!Updates.isEnabled || !isUpdatePending) return null;
  const manifest = downloadedUpdate?.manifest as {metadata?: {message?: unknown}} | undefined;
  // The manifest's shape is only assumed by the cast, so a message that isn't a string becomes an
  // empty one.
  const message = manifest?.metadata?.message;
  return {id: downloadedUpdate?.updateId, message: typeof message === 'string' ? message : ''};
}
