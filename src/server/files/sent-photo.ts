import {compressPhoto} from '#/platform/compress-photo';
import {openReader} from '#/platform/files';
import {deleteFile} from '#/platform/kept-files';
import type {FileRef} from '#/server/client/requests';
import {needsJpeg, START_BYTES} from './file-kinds';

const SMALLER = {quality: 0.7, longSide: 2560};

/**
 * Gives the file to `send` as the server takes it. A gallery or another app may hand over a photo of a
 * kind or a size that is refused, under any name. Fails where no JPEG can be made of it.
 */
export async function withSentPhoto<T>(
  file: FileRef,
  send: (file: FileRef) => Promise<T>,
): Promise<T> {
  if (file.exact || file.bytes || !(await isRefused(file))) return send(file);
  const copy = await compressPhoto(file.uri, SMALLER);
  try {
    const name = file.name.replace(/(\.[^.]*)?$/, '.jpg');
    return await send({uri: copy, name, type: 'image/jpeg'});
  } finally {
    deleteFile(copy);
  }
}

async function isRefused({uri, type}: FileRef): Promise<boolean> {
  const file = await openReader(uri);
  try {
    return needsJpeg(await file.read(0, START_BYTES), file.size, type);
  } finally {
    file.close();
  }
}
