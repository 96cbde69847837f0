/** The service that replaces the app's script over the air. */
export interface ScriptUpdates {
  enabled: boolean;
  /** Whether the running script is the one that came in the package. */
  embedded: boolean;
  /** Of the running script. */
  createdAt: Date | null;
  isAvailable(): Promise<boolean>;
  /** Downloads what is available. */
  fetchIsNew(): Promise<boolean>;
  /** Starts the app anew on the downloaded script. */
  reload(): Promise<void>;
}

/** Downloaded and not yet running; the message holds its release notes. */
export type PendingScript = {id?: string; message: string};
