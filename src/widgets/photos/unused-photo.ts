import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {isPhotoInUse} from '#/ledger/photo-files';
import {deleteFile} from '#/platform/kept-files';

/**
 * Deletes the file of a photo taken out of a form, unless a record still needs it: an edit may be
 * left unsaved. So a form that saved an edit asks again, for every photo it took out.
 */
export function deleteUnusedPhoto(db: Database, uri: string): void {
  if (!isPhotoInUse(db, uri, seedDeps)) deleteFile(uri);
}
