import type {Pause} from '#/domain/waiting/pause';
import type {
  PullResult,
  PushBatch,
  PushResult,
  RemoteRecord,
  WireRecord,
} from '#/server/formats/team-records';
import type {Settles} from '#/sync/capture/state';
import type {TeamStore} from './store';

export interface ChangesApi {
  push(space: string, batch: PushBatch): Promise<PushResult>;
  pull(space: string, after: number): Promise<PullResult>;
}

export interface FileLayer {
  /** A copy of the record that names uploaded files in place of the phone's. */
  encode(record: WireRecord, store: TeamStore): Promise<WireRecord>;
  /** Finds out which of the files that the records name the phone has lost. */
  check(records: readonly RemoteRecord[], store: TeamStore): Promise<void>;
  /** As what a file of the phone goes to the space; null when it can't. */
  sentAs(uri: string, store: TeamStore): Promise<{id: string; sha256: string} | null>;
}

/** What the steps of one run work with. */
export interface RunParts {
  store: TeamStore;
  api: ChangesApi;
  files: FileLayer;
  newId: () => string;
  pause: Pause;
  settles: Settles;
}
