/*
 * Connects the shared logic for team files to the phone's storage, digests and network. Uploads go
 * through a temporary copy that is read back before sending, while downloads are saved under the
 * file's id. Both lean on the same byte comparison, `holds`, which reads the whole file again.
 */
import {bytesToHex} from '@noble/hashes/utils.js';
import {DomainError} from '#/db/domain-error';
import {uuidv7} from '#/domain';
import {sha256Digest} from '#/platform/digest';
import {
  cache,
  documents,
  exists,
  fileIn,
  fileSize,
  readBytes,
  removeFolder,
  writeBytes,
} from '#/platform/files';
import {fileExists} from '#/platform/kept-files';
import {randomBytes} from '#/platform/random';
import type {RazuApi} from '#/server/client/team/razu-api';
import {extensionOfContent, uploadedAs} from '#/server/files/file-kinds';
import {withSentPhoto} from '#/server/files/sent-photo';
import type {Sha1} from '#/sync/name-ids';
import {sha1Sync} from '#/sync/name-ids';
import {isTeamFileSize, sameBytes, teamFileId, VerifiedTeamFiles} from './verified-files';

export const deviceSha1: Sha1 = bytes => Promise.resolve(sha1Sync(bytes));

export async function deviceSha256(bytes: Uint8Array): Promise<string> {
  return bytesToHex(new Uint8Array(await sha256Digest(bytes)));
}

/** The team's files over the phone's own folders. */
export function deviceTeamFiles(
  api: Pick<RazuApi, 'upload' | 'downloadVerified'>,
): VerifiedTeamFiles {
  return new VerifiedTeamFiles({
    read,
    // If preparing the photo to send fails, the original is read instead, and that read throws for
    // a missing file or a size out of bounds.
    readToSend: uri =>
      withSentPhoto({uri, ...uploadedAs('', uri)}, sent => readBytes(sent.uri)).catch(() =>
        read(uri),
      ),
    hash: deviceSha256,
    fileId: (space, uri, sha256) => teamFileId(space, uri, sha256, deviceSha1),

    // From a copy, since the user may remove the photo between its digest and its upload.
    async upload(space, fileId, bytes, source) {
      const {name, type} = uploadedAs(fileId, source);
      // A fresh folder for each upload keeps two uploads of the same name apart, and lets the
      // cleanup remove everything at once.
      const folder = fileIn(cache, 'team-uploads', uuidv7(randomBytes));
      const uri = fileIn(folder, name);
      try {
        await writeBytes(uri, bytes);
        if (!(await holds(uri, bytes))) throw new DomainError('Файл отправки не прошёл проверку');
        return await api.upload(space, fileId, {uri, name, type, exact: true});
      } finally {
        // Cleanup only warns: an error thrown from `finally` would replace the result of an upload
        // that had succeeded.
        await removeFolder(folder).catch((error: unknown) =>
          console.warn(`${folder} was not removed`, error),
        );
      }
    },

    download: (space, fileId) => api.downloadVerified(space, fileId),

    // Among the phone's own photos, where backups find it.
    save: (fileId, bytes) =>
      keepBytes(fileIn(documents, 'photos', fileId + extensionOfContent(bytes)), bytes),
  });
}

/** For a name that stands for this content: a whole file stays untouched, a damaged one is replaced. */
export async function keepBytes(uri: string, bytes: Uint8Array): Promise<string> {
  // A file that cannot be read counts as damaged and is written again.
  const isWhole = exists(uri) && (await holds(uri, bytes).catch(() => false));
  if (!isWhole) await writeBytes(uri, bytes);
  return uri;
}

async function holds(uri: string, bytes: Uint8Array): Promise<boolean> {
  return sameBytes(await readBytes(uri), bytes);
}

async function read(uri: string): Promise<Uint8Array> {
  // Existence is checked first, so the size is asked only of a file that is there.
  if (fileExists(uri) && isTeamFileSize(await fileSize(uri))) return readBytes(uri);
  throw new DomainError('Файл отсутствует или превышает лимит пилота');
}
