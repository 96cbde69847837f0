import type {BackupFiles} from '#/backup/device';
import {entryIn} from '#/backup/device';
import {isRestoredTable} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {tablesOf} from '#/backup/sql-runner';
import {currentAddress} from '#/platform/moved-documents';
import {attachmentsIn} from './attachments';
import {breathe} from './pieces';
import {dropMissingJobPayloads, readdressFiles, referencedFiles} from './references';

interface Reference {
  uri: string;
  table: string;
  isNeeded: boolean;
}

export interface Attachments {
  /** Of the files that go into the archive with the snapshot. */
  names: string[];
  /** How many files of live records are gone. A copy without them is better than none. */
  missing: number;
}

export async function chooseAttachments(
  snapshot: SqlRunner,
  files: BackupFiles,
): Promise<Attachments> {
  const references: Reference[] = [];
  for (const table of tablesOf(snapshot).filter(isRestoredTable)) {
    for (const found of presentReferences(snapshot, table, files.documents)) references.push(found);
    await breathe();
  }
  const named = new Set(references.map(({uri}) => uri));
  const packed = new Map<string, string>();
  for (const name of attachmentsIn(files, files.documents)) {
    const uri = entryIn(files, files.documents, name);
    if (named.has(uri)) packed.set(uri, name);
    await breathe();
  }
  const missing = references.filter(({uri}) => !packed.has(uri));
  const ofJobs = missing.filter(({table}) => table === 'llm_jobs').map(({uri}) => uri);
  if (ofJobs.length > 0) dropMissingJobPayloads(snapshot, ofJobs);
  const needed = new Set(missing.flatMap(({uri, isNeeded}) => (isNeeded ? uri : [])));
  return {names: [...packed.values()], missing: needed.size};
}

/** Rows that name the documents folder of an earlier installation get the present one first. */
function presentReferences(snapshot: SqlRunner, table: string, documents: string): Reference[] {
  const found = referencesOf(snapshot, table);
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

function referencesOf(snapshot: SqlRunner, table: string): Reference[] {
  const found: Reference[] = [];
  referencedFiles(snapshot, {
    include: name => name === table,
    onRef: (uri, _table, isNeeded) => found.push({uri, table, isNeeded}),
  });
  return found;
}
