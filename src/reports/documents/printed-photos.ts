import {compressPhoto} from '#/platform/compress-photo';
import {fileSize} from '#/platform/files';
import {deleteFile, toDataUri} from '#/platform/kept-files';

/**
 * Android's print engine takes a page of 15 MiB and makes blank sheets of a larger one. Twelve
 * photos of this size take 10 of them as text, which leaves room for thousands of lines.
 */
const MOST_BYTES = 600 * 1024;

const QUALITY = 0.7;

/** In pixels. Even the last is as fine as a printer draws the 58 mm that a photo has on paper. */
const LONG_SIDES = [1600, 1100, 750];

/** The photo as the page carries it; null when it can't be read. */
export async function printedPhoto(
  uri: string,
  [longSide, ...smaller] = LONG_SIDES,
): Promise<string | null> {
  let copy: string;
  try {
    copy = await compressPhoto(uri, {quality: QUALITY, longSide});
  } catch (error) {
    console.warn(`${uri} can't be printed`, error);
    return null;
  }
  try {
    const isTooLarge = smaller.length > 0 && (await fileSize(copy)) > MOST_BYTES;
    return await (isTooLarge ? printedPhoto(uri, smaller) : toDataUri(copy));
  } finally {
    deleteFile(copy);
  }
}
