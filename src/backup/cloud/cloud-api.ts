/*
 * Wraps the client's backup calls and validates with zod the replies whose fields are read here:
 * start, state and latest. The other calls pass on the client's result as it is.
 */
import {z} from 'zod';
import type {BackupStart} from '#/server/client/backup-calls';
import type {KeloClient} from '#/server/client/kelo-client';
import {parsed} from '#/server/client/replies';

/**
 * Rejects fractions and negative numbers, so indexes and sizes can be used without further checks.
 */
const Count = z.int().nonnegative();
const StartedSchema = z.object({upload_id: z.string(), chunk_bytes: z.number()});
const StateSchema = z.object({received: z.array(Count)});
const LatestSchema = z.object({
  upload_id: z.string(),
  chunks: Count,
  size: Count,
  created_at: z.string(),
});

export type CloudApi = ReturnType<typeof cloudApi>;

/** What the server does with sealed copies, with its answers checked. */
export function cloudApi(client: KeloClient) {
  return {
    start: async (start: BackupStart) => parsed(StartedSchema, await client.backupStart(start)),
    state: async (uploadId: string) => parsed(StateSchema, await client.backupState(uploadId)),
    put: (uploadId: string, index: number, sealed: Uint8Array) =>
      client.backupPut(uploadId, index, sealed),
    finish: (uploadId: string) => client.backupFinish(uploadId),
    // Takes the backup's id, whereas get needs an upload's id, which this reply supplies along
    // with the number of chunks.
    latest: async (backupId: string, auth: string) =>
      parsed(LatestSchema, await client.backupLatest(backupId, auth)),
    get: (uploadId: string, index: number, auth: string) => client.backupGet(uploadId, index, auth),
    delete: (backupId: string, auth: string) => client.backupDelete(backupId, auth),
  };
}
