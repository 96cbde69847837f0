import {eq} from 'drizzle-orm';
import {appDb, nowIso, seedDeps} from '#/db/app-db';
import {DomainError} from '#/db/domain-error';
import {outputPhotos, purchasePhotos, purchases} from '#/db/schema/ledger';
import {teamFiles} from '#/db/schema/team';
import {cache, documents, exists, fileIn} from '#/platform/files';
import {deleteFile} from '#/platform/kept-files';
import type {RazuApi} from '#/server/client/team/razu-api';
import {extensionOfCabinetFile, extensionOfType} from '#/server/files/file-kinds';
import {AnyUuid} from '#/server/formats/team/values';
import {TeamStore} from '#/sync/pass/store';
import {deviceSha1, deviceSha256, keepBytes} from './device-files';

type Downloads = Pick<RazuApi, 'downloadVerified'>;

interface Attachment {
  space: string;
  fileId: string;
  /** What to raise when the bytes are not those that the server declares. */
  damaged: () => Error;
  placeOf: (bytes: Uint8Array) => string;
}

const damagedRequestFile = () => new DomainError('Файл заявки не прошёл проверку');

/** What entering a crew's request in the books needs of the phone. */
export function deviceApplyDeps(api: Downloads, space: string) {
  return {
    ...seedDeps,
    sha1: deviceSha1,
    saveFile: (fileId: string, mime: string) =>
      kept(api, {
        space,
        fileId,
        damaged: damagedRequestFile,
        placeOf: () => fileIn(documents, 'team', 'requests', fileId + extensionOfType(mime)),
      }),
  };
}

/** A request's file for a look before the decision; no record will name this copy. */
export async function previewRequestFile(
  api: Downloads,
  space: string,
  fileId: string,
  mime: string,
): Promise<string> {
  const uri = fileIn(cache, 'team-preview', AnyUuid.parse(fileId) + extensionOfType(mime));
  if (exists(uri)) return uri;
  return (await fetched(api, {space, fileId, damaged: damagedRequestFile, placeOf: () => uri})).uri;
}

/** What entering the web cabinet's commands needs of the phone. */
export function deviceCommandDeps(api: Downloads, space: string) {
  return {
    now: nowIso,
    nowMs: () => Date.now(),
    sha1: deviceSha1,
    saveFile: deviceCommandFile(api, space),
    dropFile: deviceDropCommandFile(),
  };
}

/** Keeps the files that come with commands of the web cabinet. */
export function deviceCommandFile(api: Downloads, space: string) {
  return (fileId: string) =>
    kept(api, {
      space,
      fileId,
      // No `DomainError`: the command waits for another try.
      damaged: () => new Error('файл не прошёл проверку'),
      placeOf: bytes =>
        fileIn(documents, 'receipts', `pc-${fileId}${extensionOfCabinetFile(bytes)}`),
    });
}

/** Removes the file of a failed command, unless some record names it, even a deleted one. */
export function deviceDropCommandFile() {
  return (fileId: string, uri: string): void => {
    const isNamed = [outputPhotos.uri, purchasePhotos.uri, purchases.photo_uri].some(column =>
      appDb.select({uri: column}).from(column.table).where(eq(column, uri)).limit(1).get(),
    );
    if (isNamed) return;
    deleteFile(uri);
    appDb.delete(teamFiles).where(eq(teamFiles.file_id, fileId)).run();
  };
}

/** Registered, so that a record that names it goes to the space without an upload. */
async function kept(api: Downloads, attachment: Attachment): Promise<string> {
  const store = new TeamStore(appDb, seedDeps);
  const known = store.fileInfo(attachment.fileId);
  if (known && exists(known.local_uri)) return known.local_uri;
  const {uri, sha256} = await fetched(api, attachment);
  store.rememberFile(attachment.fileId, uri, sha256);
  return uri;
}

async function fetched(api: Downloads, {space, fileId, damaged, placeOf}: Attachment) {
  const {bytes, sha256} = await api.downloadVerified(space, fileId);
  if ((await deviceSha256(bytes)) !== sha256) throw damaged();
  return {uri: await keepBytes(placeOf(bytes), bytes), sha256};
}
