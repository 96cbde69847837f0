import type {BackupFiles} from '#/backup/device';
import {entryIn} from '#/backup/device';
import {isRestoredTable} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {tablesOf} from '#/backup/sql-runner';
import {currentAddress} from '#/platform/moved-documents';
import {attachmentsIn} from './attachments';
import {breathe} from './pieces';
import type {Reference} from './references';
import {dropMissingJobPayloads, readdressFiles, referencesIn} from './references';
import type {Attachment} from './room';
import {bytesOf, whatFits} from './room';

export interface Attachments {
  /** Of the files that go into the archive with the snapshot. */
  names: string[];
  /** How many files of live records are gone or found no room. A copy without them is better than none. */
  missing: number;
}

/** `roomFor` tells how many bytes there are for files of that many. */
export async function chooseAttachments(
  snapshot: SqlRunner,
  files: BackupFiles,
  roomFor: (bytes: number) => Promise<number>,
): Promise<Attachments> {
  const references: Reference[] = [];
  for (const table of tablesOf(snapshot).filter(isRestoredTable)) {
    for (const found of await presentReferences(snapshot, table, files.documents)) {
      references.push(found);
    }
  }
  const present = await presentFiles(files, references);
  const total = [...present.values()].reduce((sum, file) => sum + bytesOf(file), 0);
  const fitting = whatFits([...present.values()], await roomFor(total));
  const isPacked = (uri: string) => fitting.has(present.get(uri)?.name ?? '');
  const missing = references.filter(({uri}) => !isPacked(uri));
  const ofJobs = missing.filter(({table}) => table === 'llm_jobs').map(({uri}) => uri);
  if (ofJobs.length > 0) dropMissingJobPayloads(snapshot, ofJobs);
  const needed = new Set(missing.flatMap(({uri, isNeeded}) => (isNeeded ? uri : [])));
  const names = [...present.values()].map(({name}) => name).filter(name => fitting.has(name));
  return {names, missing: needed.size};
}

/** Those that are named, by their addresses. */
async function presentFiles(files: BackupFiles, references: readonly Reference[]) {
  const changed = new Map<string, string>();
  for (const {uri, at} of references) {
    if (at >= (changed.get(uri) ?? '')) changed.set(uri, at);
  }
  const present = new Map<string, Attachment>();
  for (const name of attachmentsIn(files, files.documents)) {
    const uri = entryIn(files, files.documents, name);
    const at = changed.get(uri);
    if (at !== undefined) present.set(uri, {name, size: await files.fileSize(uri), at});
    await breathe();
  }
  return present;
}

/** Rows that name the documents folder of an earlier installation get the present one first. */
async function presentReferences(
  snapshot: SqlRunner,
  table: string,
  documents: string,
): Promise<Reference[]> {
  const found = await referencesOf(snapshot, table);
  const earlierFolders = new Set(
    found.flatMap(({uri}) => {
      const present = currentAddress(uri, documents);
      return present === uri ? [] : [uri.slice(0, documents.length - present.length)];
    }),
  );
  if (earlierFolders.size === 0) return found;
  for (const folder of earlierFolders) readdressFiles(snapshot, table, folder, documents);
  return referencesOf(snapshot, table);
}

async function referencesOf(snapshot: SqlRunner, table: string): Promise<Reference[]> {
  const found: Reference[][] = [];
  for (const some of referencesIn(snapshot, table)) {
    found.push(some);
    await breathe();
  }
  return found.flat();
}
