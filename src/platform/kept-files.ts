import {uuidv7} from '#/domain';
import {FILE_FOLDERS} from './file-folders';
import {cache, copyFile, documents, exists, fileIn, readBase64, removeFile} from './files';
import {currentAddress} from './moved-documents';
import {randomBytes} from './random';

/** Copies a picked or recorded file to where it stays, under a name of its own; the source remains. */
export async function keepFile(source: string, folder: string, extension: string): Promise<string> {
  const kept = fileIn(documents, folder, `${uuidv7(randomBytes)}.${extension}`);
  await copyFile(source, kept);
  return kept;
}

/** A file that can't be looked for is not there, and neither is one that isn't the app's own. */
export function fileExists(uri: string): boolean {
  try {
    return isOwn(uri) && exists(uri);
  } catch {
    return false;
  }
}

let mustStay: (uri: string) => boolean = () => false;

/** For whoever needs files longer than the records that named them, and deletes those later. */
export function holdDeletions(hold: (uri: string) => boolean): () => void {
  mustStay = hold;
  return () => (mustStay = () => false);
}

/** A file that is gone already, or can't be deleted now, is no failure. Another's file stays. */
export function deleteFile(uri: string | null | undefined): void {
  if (!uri || !isOwn(uri)) return;
  try {
    if (!mustStay(uri)) removeFile(uri);
  } catch (error) {
    console.warn(`${uri} was not deleted`, error);
  }
}

/**
 * Rows come from restored copies too, and may name the database or another app's file. A browser's
 * own address for a picked file holds nothing that could be lost.
 */
function isOwn(uri: string): boolean {
  const folders = [cache, ...FILE_FOLDERS.map(name => `${fileIn(documents, name)}/`)];
  const address = currentAddress(uri, documents);
  return uri.startsWith('blob:') || folders.some(folder => liesIn(folder, address));
}

/** Whether an address from outside names a file in this folder of the app, or below it. */
export function liesIn(folder: string, uri: string): boolean {
  try {
    const path = decodeURIComponent(uri);
    return path.startsWith(decodeURIComponent(folder)) && !path.split('/').includes('..');
  } catch {
    return false;
  }
}

/** The whole file as a "data:" address, or null when it can't be read. */
export async function toDataUri(uri: string, mime = 'image/jpeg'): Promise<string | null> {
  try {
    return `data:${mime};base64,${await readBase64(uri)}`;
  } catch {
    return null;
  }
}

/** Of the files a record keeps, one that isn't a PDF is a photo. */
export function isPdf(path: string): boolean {
  return path.toLowerCase().endsWith('.pdf');
}
