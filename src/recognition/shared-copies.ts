import {cache, documents} from '#/platform/files';
import {deleteFile, keepFile, liesIn} from '#/platform/kept-files';
import {isPdfFile} from './file-kinds';
import type {SharedFile} from './shared-files';
import {takeIncoming} from './shared-files';

/** Some phones hand over the user's own document instead of a copy. */
export function deleteOwnCopy({uri}: SharedFile): void {
  if (liesIn(cache, uri) || liesIn(documents, uri)) deleteFile(uri);
}

/** Takes the shared document of a purchase and keeps it as files that a record may name. */
export async function keepSharedReceipt(key: string): Promise<string[]> {
  const files = takeIncoming(key);
  const kept: string[] = [];
  try {
    for (const file of files) {
      kept.push(await keepFile(file.uri, 'receipts', isPdfFile(file) ? 'pdf' : 'jpg'));
    }
    return kept;
  } catch (error) {
    kept.forEach(deleteFile);
    throw error;
  } finally {
    files.forEach(deleteOwnCopy);
  }
}
