import {cache, documents} from '#/platform/files';
import {deleteFile, liesIn} from '#/platform/kept-files';
import type {SharedFile} from './shared-files';

/** Some phones hand over the user's own document instead of a copy. */
export function deleteOwnCopy({uri}: Pick<SharedFile, 'uri'>): void {
  if (liesIn(cache, uri) || liesIn(documents, uri)) deleteFile(uri);
}
