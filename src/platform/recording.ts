export interface RecorderReading {
  /** Decibels, 0 for the loudest; none where the microphone tells nothing. */
  db?: number;
  /** How much has been recorded. */
  ms: number;
}

/** A recording under way. It pauses while the app is out of sight. */
export interface Recording {
  read(): RecorderReading;
  /** Frees the microphone, also when it fails. The file, if there is one, is the caller's to delete. */
  stop(): Promise<string | null>;
}
