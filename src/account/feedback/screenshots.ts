import {appDb, newId} from '#/db/app-db';
import {cache, copyFile, fileIn, listFiles} from '#/platform/files';
import type {PickedPhoto} from '#/platform/image-picker';
import {deleteFile} from '#/platform/kept-files';
import {getFeedbackDraft} from './draft';

export const FEEDBACK_MAX_IMAGE_BYTES = 5 * 1024 * 1024;

const FOLDER = 'screenshots';

/**
 * A browser's address for a picked picture ends with the page, and doesn't tell the picture's type.
 * The copy takes the place of the earlier ones, except that which the draft still needs.
 */
export async function copyScreenshot({uri, type}: PickedPhoto): Promise<string> {
  const extension = /^image\/(png|webp)$/.exec(type)?.[1] ?? 'jpg';
  const earlier = listFiles(fileIn(cache, FOLDER));
  const copy = fileIn(cache, FOLDER, `${newId()}.${extension}`);
  await copyFile(uri, copy);
  const needed = getFeedbackDraft(appDb)?.image_uri;
  earlier.filter(file => file !== needed).forEach(deleteFile);
  return copy;
}
