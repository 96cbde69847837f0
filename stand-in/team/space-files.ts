/*
 * Stores the files of a team space: the bytes go to the file store, while a table row keeps the
 * id, digest, size, type and the name under which the store holds them. An upload is read and
 * checked first, then kept under the id from its address. A download looks up the row and sends
 * the bytes with their digest in a header. Other modules use the same functions to find and list
 * files.
 */
import type {StoredFile} from '#/server/formats/team/spaces';
import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';
import {RecordId} from '#/server/formats/team-records';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import type {Bytes} from '../frame/files';
import type {Incoming} from '../frame/incoming';
import {checked, KIB, readForm} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import {digestOf} from '../frame/secrets';
import type {Store} from '../frame/store';
import {ownSpace} from './spaces';

/**
 * `file` is the name in the file store, which `keep` returns and `read` and `remove` take; it is
 * not the id that phones use.
 */
interface Row extends StoredFile {
  file: string;
}

export interface SpaceFile {
  id: string;
  mime: string;
  bytes: Bytes;
}

/** The largest file with the form around it. */
export const UPLOAD_BYTES = MAX_TEAM_FILE_BYTES + 64 * KIB;

export const spaceFiles: Family = {
  tables: `
    CREATE TABLE space_files (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      id TEXT NOT NULL,
      sha256 TEXT NOT NULL,
      size INTEGER NOT NULL,
      mime TEXT NOT NULL,
      file TEXT NOT NULL,
      PRIMARY KEY (space_id, id)
    );`,
  routes: [
    route('PUT /razu/spaces/:space/files/:file', {
      access: 'account',
      maxBytes: UPLOAD_BYTES,
      read: async incoming => ({space: incoming.params.space, file: await readSpaceFile(incoming)}),
      answer: (call, {space, file}) => keepSpaceFile(call.store, ownSpace(call, space).id, file),
    }),
    route('GET /razu/spaces/:space/files/:file', {
      access: 'account',
      read: ({params}) => params,
      answer(call, {space, file = ''}) {
        const row = findSpaceFile(call.store, ownSpace(call, space).id, file);
        if (!row) throw new Refusal(404, 'Файл не найден.');
        return new Response(call.store.files.read(row.file), {
          headers: {'Content-Type': 'application/octet-stream', 'X-Content-SHA256': row.sha256},
        });
      },
    }),
  ],
  // The cascade deletes rows but not stored bytes, so these are removed here. The join needs the
  // account's spaces and file rows, and would find nothing once they are gone.
  forgetAccount({store}, accountId) {
    const sql = 'SELECT file FROM space_files JOIN spaces ON spaces.id = space_id';
    for (const {file} of store.all<Row>(`${sql} WHERE account_id = ?`, accountId)) {
      store.files.remove(file);
    }
  },
};

/** An id never changes its content. */
export function keepSpaceFile(
  store: Store,
  space: string,
  {id, mime, bytes}: SpaceFile,
): StoredFile {
  // Sending the same bytes under the same id again is harmless: the digests match, nothing is
  // written, and the answer has the type stored the first time. Different bytes under a used id
  // are refused with 409.
  const [sha256, size] = [digestOf(bytes), bytes.length];
  const earlier = findSpaceFile(store, space, id);
  if (!earlier) {
    const sql = 'INSERT INTO space_files VALUES (?, ?, ?, ?, ?, ?)';
    // The bytes are written just for a new id, so a repeat leaves no second copy in the store.
    store.run(sql, space, id, sha256, size, mime, store.files.keep(bytes));
  } else if (earlier.sha256 !== sha256) {
    throw new Refusal(409, 'Под этим номером уже хранится другой файл.');
  }
  return {id, sha256, size, mime: earlier?.mime ?? mime};
}

export function findSpaceFile(store: Store, space: string, id: string): Row | undefined {
  return store.get('SELECT * FROM space_files WHERE space_id = ? AND id = ?', space, id);
}

export function listSpaceFiles(store: Store, space: string): SpaceFile[] {
  // Follows the order of insertion, and reads the bytes of all the files into memory at once.
  return store
    .all<Row>('SELECT * FROM space_files WHERE space_id = ? ORDER BY rowid', space)
    .map(({id, mime, file}) => ({id, mime, bytes: store.files.read(file)}));
}

export async function readSpaceFile(incoming: Incoming): Promise<SpaceFile> {
  // The id is checked before the form is read, so a malformed one fails early.
  const id = checked(RecordId, incoming.params.file);
  const form = await readForm(incoming);
  const [upload] = await form.uploads('upload', {min: 1, max: 1, maxBytes: MAX_TEAM_FILE_BYTES});
  // Having one upload does not mean that it has content: a file of zero bytes is refused here.
  if (!upload?.bytes.length) throw new Refusal(422, 'Файл пустой.');
  return {id, mime: upload.type, bytes: upload.bytes};
}
