import {compressPhoto} from '#/platform/compress-photo';
import {openReader} from '#/platform/files';
import {deleteFile} from '#/platform/kept-files';
import {extensionOfContent} from './file-kinds';
import {isTeamFileSize} from './verified-files';

const SMALLER = {quality: 0.7, longSide: 2560};

/**
 * Sends the photo as the server takes it. One that came from another app, or from a large gallery, may be
 * of a kind or a size that it refuses, and its record would never leave.
 */
export async function withSentPhoto<T>(uri: string, send: (uri: string) => Promise<T>): Promise<T> {
  const copy = (await isTaken(uri)) ? null : await compressPhoto(uri, SMALLER).catch(() => null);
  try {
    return await send(copy ?? uri);
  } finally {
    deleteFile(copy);
  }
}

async function isTaken(uri: string): Promise<boolean> {
  const file = await openReader(uri);
  try {
    return isTeamFileSize(file.size) && extensionOfContent(await file.read(0, 8)) !== '.bin';
  } finally {
    file.close();
  }
}
