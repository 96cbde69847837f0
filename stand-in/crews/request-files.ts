/*
 * Takes a file that a crew member uploads and puts it among the files of the space. The route
 * checks the membership and the object, then the id, then the content, and only then writes;
 * crew_files remembers which account sent which file.
 */
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {isPdf, pictureType} from '../frame/file-kinds';
import type {Bytes} from '../frame/files';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import {findSpaceFile, keepSpaceFile, readSpaceFile, UPLOAD_BYTES} from '../team/space-files';
import type {Crew} from './crew';
import {membership, visibleObject} from './crew';

/** They lie among the files of the space, where the owner reads them. */
export const requestFiles: Family = {
  tables: `
    CREATE TABLE crew_files (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      id TEXT NOT NULL,
      account_id INTEGER NOT NULL,
      PRIMARY KEY (space_id, id)
    );`,
  routes: [
    route('PUT /razu/shared/spaces/:space/objects/:object/files/:file', {
      access: 'account',
      maxBytes: UPLOAD_BYTES,
      read: readSpaceFile,
      answer(call, {id, bytes}) {
        const {store} = call;
        const crew = membership(call);
        visibleObject(store, crew, call.params.object);
        // A sender may repeat his own upload under the same id. An id whose file his account
        // didn't upload is refused before anything is stored.
        if (findSpaceFile(store, crew.space_id, id) && !hasUploaded(store, crew, id)) {
          throw new Refusal(409, 'Под этим номером уже хранится другой файл.');
        }
        // typeOf runs before keepSpaceFile is entered, so bytes of a refused type leave nothing
        // behind.
        keepSpaceFile(store, crew.space_id, {id, mime: typeOf(bytes), bytes});
        const sql = 'INSERT OR IGNORE INTO crew_files VALUES (?, ?, ?)';
        store.run(sql, crew.space_id, id, crew.account_id);
        return {id};
      },
    }),
  ],
};

export function hasUploaded(store: Store, crew: Crew, file: string): boolean {
  const sql = 'SELECT 1 FROM crew_files WHERE space_id = ? AND id = ? AND account_id = ?';
  return store.get(sql, crew.space_id, file, crew.account_id) !== undefined;
}

function typeOf(bytes: Bytes): string {
  // WebP is refused by name, even when pictureType recognises it.
  const type = isPdf(bytes) ? 'application/pdf' : pictureType(bytes);
  if (!type || type === 'image/webp') throw new Refusal(422, 'Нужен файл JPEG, PNG или PDF');
  return type;
}
