/*
 * Wraps the backup routes in calls over the shared pipeline. Starting, checking and looking up a
 * copy return the reply's JSON as it came, fetching a chunk returns raw bytes, and the remaining
 * calls go through `tell`. Chunks are put and fetched by upload id and chunk number.
 */
import type {Pipeline} from './pipeline';
import {GET, POST, postJson, route} from './requests';
import type {ServerRequest} from './transport';

export interface BackupStart {
  backup_id: string;
  auth: string;
  chunks: number;
  size: number;
  consent_version: number;
}

/** Copies in the cloud. The replies are passed on unchecked: the backup knows what they must hold. */
export function backupCalls({authed, tell}: Pipeline) {
  const answerTo = async (path: string, request: ServerRequest) =>
    (await authed(path, request)).json();

  return {
    backupStart: (start: BackupStart) => answerTo('/backups/start', postJson(start)),
    // `route` throws on an id that would change the path, and `async` turns that throw into a
    // rejected promise.
    backupState: async (uploadId: string) => answerTo(route`/backups/uploads/${uploadId}`, GET),

    backupPut: async (uploadId: string, chunk: number, bytes: Uint8Array) =>
      tell(route`/backups/uploads/${uploadId}/chunks/${chunk}`, {
        method: 'PUT',
        headers: {'Content-Type': 'application/octet-stream'},
        body: bytes,
      }),

    backupFinish: async (uploadId: string) =>
      tell(route`/backups/uploads/${uploadId}/finish`, POST),
    backupLatest: (backupId: string, auth: string) =>
      answerTo('/backups/latest', postJson({backup_id: backupId, auth})),

    // Here `auth` travels in a header, as a GET has no body to carry it.
    backupGet: async (uploadId: string, chunk: number, auth: string) => {
      const path = route`/backups/copies/${uploadId}/chunks/${chunk}`;
      return (await authed(path, {...GET, headers: {'X-Backup-Auth': auth}})).bytes();
    },

    backupDelete: (backupId: string, auth: string) =>
      tell('/backups/delete', postJson({backup_id: backupId, auth})),
  };
}
