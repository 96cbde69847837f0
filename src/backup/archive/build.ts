/*
 * Builds a backup archive from a snapshot, so the live books can stay in use and are never edited.
 * The snapshot is stripped and its attachments are chosen first, since the manifest has to state
 * how many files go in and how many are missing. The entries are then streamed one after another
 * into an unfinished archive in the scratch folder, which is moved to its final place at the end.
 */
import {BackupError} from '#/backup/backup-error';
import type {BackupDevice, BackupFiles} from '#/backup/device';
import {buildFolder, clearUp, entryIn, removeScratch} from '#/backup/device';
import type {BackupSnapshot} from '#/backup/due';
import {captureBackupSnapshot} from '#/backup/due';
import {migrationCount} from '#/backup/scope';
import {sqlRunner} from '#/backup/sql-runner';
import type {OpenReader} from '#/platform/open-files';
import type {Attachments} from './choose-attachments';
import {chooseAttachments} from './choose-attachments';
import {DB_ENTRY, MANIFEST_ENTRY} from './entries';
import type {BackupManifest} from './manifest';
import {FORMAT, FORMAT_VERSION} from './manifest';
import type {PackEntry} from './pack-zip';
import {packZip} from './pack-zip';
import {breathe, closing, gathering, piecesOf} from './pieces';
import type {Room} from './room';
import {roomFor} from './room';
import {stripDeviceSettings} from './strip-snapshot';
import {zipLibrary} from './zip-library';

/**
 * The most that is read from a file at once, so that a long recording isn't held in memory whole.
 */
const READ_BYTES = 524_288;

/** Packs the books with their files into `archive`, which appears only once it is whole. */
export async function buildArchive(
  device: BackupDevice,
  archive: string,
  room: Room = {},
): Promise<BackupSnapshot> {
  const {db, connection, files, databases, deps} = device;
  const scratch = buildFolder(files);
  const database = files.fileIn(scratch, DB_ENTRY);
  try {
    await removeScratch(device, scratch);
    // Read first: a record that slips in before the snapshot only makes the next copy due.
    const snapshot = captureBackupSnapshot(db, deps.now());
    await databases.snapshot(connection, database);
    // Must finish before the database entry is read: it still deletes and rewrites rows in that
    // file.
    const attachments = await cleanSnapshot(device, database, room);
    const manifest = manifestOf(device, snapshot, attachments);
    // Each `chunks` is a function, so a file is opened only when its turn comes, and thousands of
    // attachments don't hold thousands of open files.
    const entries: PackEntry[] = [
      {name: MANIFEST_ENTRY, deflate: true, chunks: () => [manifest]},
      {name: DB_ENTRY, deflate: true, chunks: () => chunksOf(databases.openReader(database))},
      ...attachments.names.map(name => ({name, chunks: () => attachmentChunks(files, name)})),
    ];
    const unfinished = files.fileIn(scratch, 'archive.zip');
    await closing(gathering(await files.openWriter(unfinished)), file =>
      packZip(entries, chunk => file.write(chunk)),
    );
    // Reached only after the writer has closed; a failure before this leaves nothing under the
    // final name.
    await files.moveFile(unfinished, archive);
    return {...snapshot, ...missingIn(attachments)};
  } finally {
    await clearUp(() => removeScratch(device, scratch));
  }
}

/** Gives the files that go with it. Over the live connection each deleted row would be an event. */
async function cleanSnapshot({files, databases}: BackupDevice, database: string, room: Room) {
  const size = await closing(await databases.openReader(database), reader =>
    Promise.resolve(reader.size),
  );
  // Room is asked for the database and the files together, and the database's share is taken off
  // the answer. With a database of 10 MB and files of 30 MB it asks for 40; if 25 are granted, 15
  // remain for files.
  const roomForFiles = async (bytes: number) =>
    (await roomFor(size + bytes, room, files.freeBytes)) - size;
  const snapshot = databases.connect(database);
  try {
    // Stripping comes first, so that files named only by removed rows aren't packed.
    stripDeviceSettings(sqlRunner(snapshot));
    await breathe();
    return await chooseAttachments(sqlRunner(snapshot), files, roomForFiles);
  } finally {
    // Closed even after a failure, and before the snapshot is read as an archive entry.
    snapshot.closeSync();
  }
}

/** What a copy says of it; a complete one says nothing. */
const missingIn = ({missing}: Attachments) => (missing > 0 ? {missing} : {});

function manifestOf(
  device: BackupDevice,
  {created_at}: BackupSnapshot,
  attachments: Attachments,
): Uint8Array {
  // One folder address is enough, because rows with an earlier folder were already pointed at the
  // present one. `files` is what opening later compares with the attachments it unpacked.
  const manifest: BackupManifest = {
    format: FORMAT,
    format_version: FORMAT_VERSION,
    app_version: device.appVersion,
    migrations: migrationCount(sqlRunner(device.connection)),
    created_at,
    document_uri: device.files.documents,
    files: attachments.names.length,
    ...missingIn(attachments),
  };
  return zipLibrary().strToU8(JSON.stringify(manifest, null, 1));
}

async function* attachmentChunks(files: BackupFiles, name: string): AsyncGenerator<Uint8Array> {
  const uri = entryIn(files, files.documents, name);
  try {
    yield* chunksOf(files.openReader(uri));
  } catch (error) {
    // Only a file that has really disappeared gets the advice to try again; other read errors pass
    // unchanged.
    if (files.exists(uri)) throw error;
    throw new BackupError(`файл ${name} удалён, пока готовилась копия - сделайте её ещё раз`);
  }
}

async function* chunksOf(opening: Promise<OpenReader>): AsyncGenerator<Uint8Array> {
  const file = await opening;
  try {
    for (const {offset, length} of piecesOf(file.size, READ_BYTES)) {
      const chunk = await file.read(offset, length);
      // Its checksum would be right, and the copy would pass for whole.
      if (chunk.length !== length) throw new BackupError('файл для копии прочитался не целиком');
      yield chunk;
    }
  } finally {
    // Also runs when the consumer stops early, as when packing fails midway.
    file.close();
  }
}
