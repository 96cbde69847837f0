/*
 * Takes in sealed backups chunk by chunk and serves them to whoever has the key. A device starts
 * an upload, puts its chunks in any order and finishes it; the finished_at stamp is what turns an
 * upload into a copy. An upload answers only to the device that began it, a copy to its backup_id
 * and auth from whichever device. Chunk bytes lie in store.files under names kept in
 * backup_chunks, so uploads are deleted through remove, which clears both.
 */
import {z} from 'zod';
import type {Call, Family} from './frame/family';
import {route} from './frame/family';
import type {Incoming} from './frame/incoming';
import {KIB, MIB} from './frame/incoming';
import {Refusal} from './frame/refusal';
import {digestOf, randomHex} from './frame/secrets';
import type {Store} from './frame/store';

const CHUNK_BYTES = 4 * MIB;
/** The IV and the tag around each chunk. */
const SEAL_BYTES = 28;
/**
 * Bounds a single copy in start and, in surplus, all the copies of one key together.
 */
const MOST_BYTES = 1024 * MIB;
const COPIES_KEPT = 3;
const LEAST_CONSENT = 3;

const NO_COPY = 'Копии с таким ключом на сервере нет. Проверьте ключ.';

const KeySchema = z.object({
  backup_id: z.string().regex(/^[0-9a-f]{32}$/),
  auth: z.string().regex(/^[0-9a-f]{64}$/),
});
const StartSchema = KeySchema.extend({
  chunks: z.int(),
  size: z.int().nonnegative(),
  consent_version: z.int(),
});

/** A copy once it is finished. */
interface Upload {
  id: string;
  backup_id: string;
  device_id: number;
  chunks: number;
  size: number;
  finished_at: string | null;
}

/**
 * Passes the request on as it is, for handlers that need its params, headers or raw body instead
 * of JSON.
 */
const asItCame = (incoming: Incoming) => incoming;

/** Sealed copies of the books, which the server can't read. They belong to a key, not to an account. */
export const backups: Family = {
  tables: `
    CREATE TABLE backup_keys (
      backup_id TEXT PRIMARY KEY,
      auth_digest TEXT NOT NULL
    );
    CREATE TABLE backup_uploads (
      id TEXT PRIMARY KEY,
      backup_id TEXT NOT NULL REFERENCES backup_keys,
      device_id INTEGER NOT NULL REFERENCES devices,
      chunks INTEGER NOT NULL,
      size INTEGER NOT NULL,
      finished_at TEXT
    );
    CREATE TABLE backup_chunks (
      upload_id TEXT NOT NULL REFERENCES backup_uploads ON DELETE CASCADE,
      position INTEGER NOT NULL,
      file TEXT NOT NULL,
      PRIMARY KEY (upload_id, position)
    );`,
  routes: [
    route('POST /backups/start', {access: 'device', json: StartSchema, answer: start}),
    route('GET /backups/uploads/:id', {
      access: 'device',
      read: asItCame,
      answer: (call, {params}) => ({received: received(call.store, ownUpload(call, params.id))}),
    }),
    route('PUT /backups/uploads/:id/chunks/:n', {
      access: 'device',
      maxBytes: CHUNK_BYTES + 64 * KIB,
      read: asItCame,
      answer: putChunk,
    }),
    route('POST /backups/uploads/:id/finish', {access: 'device', read: asItCame, answer: finish}),
    route('POST /backups/latest', {
      access: 'device',
      json: KeySchema,
      answer({store}, {backup_id, auth}) {
        checkAuth(store, backup_id, auth);
        const [copy] = copiesOf(store, backup_id);
        if (!copy) throw new Refusal(404, NO_COPY);
        const {id, chunks, size, finished_at} = copy;
        return {upload_id: id, chunks, size, created_at: finished_at};
      },
    }),
    route('GET /backups/copies/:id/chunks/:n', {
      access: 'device',
      read: asItCame,
      answer: getChunk,
    }),
    route('POST /backups/delete', {
      access: 'device',
      json: KeySchema,
      answer({store}, {backup_id, auth}) {
        checkAuth(store, backup_id, auth);
        // Open uploads are included, whichever device began them. The row in backup_keys stays, so
        // the id remains tied to its key.
        const uploads = uploadsWhere(store, 'backup_id = ?', backup_id);
        if (uploads.length === 0) throw new Refusal(404, NO_COPY);
        remove(store, uploads);
      },
    }),
  ],
  // Uploads know their device but no account, so they are found through the devices. This has to
  // run before the account's row goes, because account_id in devices then becomes null and the
  // link is lost.
  forgetAccount({store}, accountId) {
    const itsDevices = 'device_id IN (SELECT id FROM devices WHERE account_id = ?)';
    remove(store, uploadsWhere(store, itsDevices, accountId));
  },
};

function start({store, deviceId}: Call<'device'>, asked: z.infer<typeof StartSchema>) {
  const {backup_id: backupId, auth, chunks, size} = asked;
  checkAuth(store, backupId, auth);
  if (asked.consent_version < LEAST_CONSENT) {
    throw new Refusal(400, 'Условия копии на сервере обновились. Обновите приложение.');
  }
  if (size > MOST_BYTES) throw new Refusal(413, 'Копия больше 1 ГБ - на сервер она не поместится.');
  // An empty copy still has one chunk. A size of 4 MiB needs 1 and one byte more needs 2.
  if (chunks !== Math.max(1, Math.ceil(size / CHUNK_BYTES))) {
    throw new Refusal(400, 'Число кусков не сходится с размером копии.');
  }
  // The first start ties the id to its key. Later ones have passed checkAuth with the same digest,
  // so the existing row can stand.
  store.run('INSERT OR IGNORE INTO backup_keys VALUES (?, ?)', backupId, digestOf(auth));
  // A phone that starts anew never comes back to what it had begun.
  const givenUp = 'backup_id = ? AND device_id = ? AND finished_at IS NULL';
  // Takes only this device's unfinished uploads for this key; finished copies and other devices'
  // uploads stay.
  remove(store, uploadsWhere(store, givenUp, backupId, deviceId));

  const id = randomHex(32);
  store.run(
    'INSERT INTO backup_uploads VALUES (?, ?, ?, ?, ?, NULL)',
    id,
    backupId,
    deviceId,
    chunks,
    size,
  );
  return {upload_id: id, chunk_bytes: CHUNK_BYTES};
}

function putChunk(call: Call<'device'>, {params, body}: Incoming): void {
  const {store} = call;
  const upload = ownUpload(call, params.id);
  const position = positionIn(upload, params.n);
  // Every chunk but the last is full, and the last has the rest. For a size of 5 MiB, position 0
  // must bring 4 MiB and 28 bytes, position 1 must bring 1 MiB and 28 bytes. The one chunk of an
  // empty copy is 28 bytes long.
  if (body.length !== Math.min(CHUNK_BYTES, upload.size - position * CHUNK_BYTES) + SEAL_BYTES) {
    throw new Refusal(400, 'Кусок копии пришёл не того размера.');
  }
  // A chunk sent again replaces the earlier one. Its old file has to be removed separately, as the
  // INSERT OR REPLACE below changes only the row that names it.
  const earlier = chunkFile(store, upload, position);
  if (earlier) store.files.remove(earlier);
  const file = store.files.keep(body);
  store.run('INSERT OR REPLACE INTO backup_chunks VALUES (?, ?, ?)', upload.id, position, file);
}

function finish(call: Call<'device'>, {params}: Incoming): void {
  const {store, clock} = call;
  const upload = ownUpload(call, params.id);
  // A repeat succeeds and keeps the first finished_at, so it can't make an old copy look new.
  if (upload.finished_at) return;
  // Counting is enough: the primary key rules out duplicate positions, and positionIn has kept
  // each below chunks.
  if (received(store, upload).length < upload.chunks) {
    throw new Refusal(409, 'Копия дошла не целиком.');
  }
  // The stamp comes first so that copiesOf already counts this copy when surplus decides which
  // older ones must go.
  store.run('UPDATE backup_uploads SET finished_at = ? WHERE id = ?', clock.now(), upload.id);
  remove(store, surplus(copiesOf(store, upload.backup_id)));
}

/** No copy is larger than all the room, so the newest always stays. */
function surplus(newestFirst: Upload[]): Upload[] {
  let bytes = 0;
  // The sum grows before either test and counts dropped copies too, so once it passes the limit
  // all older copies go. With 2 bytes, 600 MiB and 600 MiB, the third brings it to over 1200 MiB
  // and is dropped, though three copies would be allowed.
  return newestFirst.filter(
    ({size}, index) => (bytes += size) > MOST_BYTES || index >= COPIES_KEPT,
  );
}

function getChunk({store}: Call<'device'>, {params, headers}: Incoming): Response {
  // Found by id alone, whichever device asks. The key can be checked only afterwards, since the
  // backup_id comes from this row.
  const [copy] = uploadsWhere(store, 'id = ? AND finished_at IS NOT NULL', params.id ?? '');
  if (!copy) throw new Refusal(404, NO_COPY);
  checkAuth(store, copy.backup_id, headers.get('X-Backup-Auth') ?? '');
  // A finished copy has a row for each position below chunks, and positionIn refuses the rest, so
  // a file is found.
  const file = chunkFile(store, copy, positionIn(copy, params.n))!;
  return new Response(store.files.read(file), {
    headers: {'Content-Type': 'application/octet-stream'},
  });
}

/** An id that no start has named yet belongs to nobody. */
function checkAuth(store: Store, backupId: string, auth: string): void {
  // Looks for a contradiction: it refuses only when the id is on record with another digest. An
  // unknown id passes; start then records it, while latest and delete find no uploads and answer
  // 404.
  const sql = 'SELECT 1 FROM backup_keys WHERE backup_id = ? AND auth_digest <> ?';
  if (store.get(sql, backupId, digestOf(auth))) {
    throw new Refusal(403, 'Ключ не подходит к этой копии.');
  }
}

/**
 * Another device's upload gets the same 404 as one that does not exist.
 */
function ownUpload({store, deviceId}: Call<'device'>, id = ''): Upload {
  const [upload] = uploadsWhere(store, 'id = ? AND device_id = ?', id, deviceId);
  if (!upload) throw new Refusal(404, 'На сервере нет такой отправки копии.');
  return upload;
}

function positionIn({chunks}: Upload, text = ''): number {
  // The pattern is tested before the conversion, so an empty text, '-1', '1.5' and '1e2' are
  // refused. With 3 chunks, positions 0 to 2 pass.
  if (!/^\d+$/.test(text) || Number(text) >= chunks) {
    throw new Refusal(400, 'В копии нет куска с таким номером.');
  }
  return Number(text);
}

/** Newest first. */
function uploadsWhere(store: Store, condition: string, ...values: (string | number)[]): Upload[] {
  // The condition becomes part of the SQL, so it must be fixed text from the code, with the values
  // bound through the placeholders. Copies finished at the same clock reading are ordered by
  // rowid, the later started first, and open uploads come last because their finished_at is null.
  const sql = `SELECT * FROM backup_uploads WHERE ${condition} ORDER BY finished_at DESC, rowid DESC`;
  return store.all<Upload>(sql, ...values);
}

function copiesOf(store: Store, backupId: string): Upload[] {
  return uploadsWhere(store, 'backup_id = ? AND finished_at IS NOT NULL', backupId);
}

function chunksOf(store: Store, {id}: Upload): {position: number; file: string}[] {
  return store.all('SELECT * FROM backup_chunks WHERE upload_id = ? ORDER BY position', id);
}

function received(store: Store, upload: Upload): number[] {
  return chunksOf(store, upload).map(chunk => chunk.position);
}

function chunkFile(store: Store, upload: Upload, position: number): string | undefined {
  return chunksOf(store, upload).find(chunk => chunk.position === position)?.file;
}

function remove(store: Store, uploads: Upload[]): void {
  for (const upload of uploads) {
    // The files go first, because their names stand in the chunk rows, which are deleted along
    // with the upload.
    for (const {file} of chunksOf(store, upload)) store.files.remove(file);
    store.run('DELETE FROM backup_uploads WHERE id = ?', upload.id);
  }
}
