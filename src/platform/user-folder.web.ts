/*
 * Lets the app work with a folder on the user's disk through the browser's File System Access API.
 * The rest of the app knows a folder by a text address, while the browser needs its handle:
 * `pickFolder` stores the handle under the address, and the other functions fetch it again through
 * `handleOf`. Permission is a separate matter, since a stored handle may have lost it.
 */
import {contentOf} from './files.web';
import {withKeptValues} from './kept-values.web';
import type {FolderFile, NewFolderFile} from './user-folder';

const WRITING = {mode: 'readwrite'} as const;
const HANDLES = ['user-folders', 'handles'] as const;

/** What only some browsers have. */
interface PickedFolder extends FileSystemDirectoryHandle {
  queryPermission(access: typeof WRITING): Promise<PermissionState>;
  requestPermission(access: typeof WRITING): Promise<PermissionState>;
}
const browser = window as {showDirectoryPicker?(access: typeof WRITING): Promise<PickedFolder>};

export async function pickFolder(): Promise<string | null> {
  // A browser without the picker and a user who closes it both end in undefined, and so in null;
  // other errors are thrown.
  const handle = await browser.showDirectoryPicker?.(WRITING).catch(unless('AbortError'));
  if (!handle) return null;
  // Picking the same folder again gives the same address, and `put` then replaces the handle
  // stored under it.
  const address = `folder://browser/tree/${encodeURIComponent(handle.name)}`;
  await withHandles('readwrite', handles => handles.put(handle, address));
  return address;
}

export async function hasFolderAccess(folder: string): Promise<boolean> {
  // Only looks, without asking the user; a state of 'prompt' counts as no access.
  return (await (await handleOf(folder)).queryPermission(WRITING)) === 'granted';
}

/** A browser forgets the permission with the page, and asks for it again only on a press. */
export async function askFolderAccess(folder: string): Promise<void> {
  await (await handleOf(folder)).requestPermission(WRITING);
}

export async function listFolder(
  folder: string,
  isWanted: (name: string) => boolean,
): Promise<FolderFile[]> {
  const files: FolderFile[] = [];
  for await (const [name, entry] of (await handleOf(folder)).entries()) {
    if (entry.kind !== 'file' || !isWanted(name)) continue;
    // One of the user's other files may be gone or locked by now.
    const content = await entry.getFile().catch(() => null);
    // A file that couldn't be opened is still listed, with its size unknown.
    files.push({name, size: content?.size ?? null});
  }
  return files;
}

export async function removeFromFolder(folder: string, name: string): Promise<void> {
  await (await handleOf(folder)).removeEntry(name).catch(unless('NotFoundError'));
}

export async function copyIntoFolder(folder: string, uri: string): Promise<void> {
  const name = decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1));
  // Read before the new file is created, so that a failed read leaves no empty file in the folder.
  const content = await contentOf(uri);
  const stream = await (await newFile(folder, name)).createWritable();
  await stream.write(content);
  // What was written reaches the file only when the stream closes.
  await stream.close();
}

export async function createInFolder(folder: string, name: string): Promise<NewFolderFile> {
  const file = await newFile(folder, name);
  const stream = await file.createWritable();
  return {
    write: bytes => stream.write(bytes as Uint8Array<ArrayBuffer>),
    close: () => stream.close(),
    // Asks for the file anew on each call, so the size counts what was written only after `close`.
    size: async () => (await file.getFile()).size,
  };
}

async function newFile(folder: string, name: string): Promise<FileSystemFileHandle> {
  // A file that already has this name is opened instead, and its writers start from empty content.
  return (await handleOf(folder)).getFileHandle(name, {create: true});
}

async function handleOf(folder: string): Promise<PickedFolder> {
  const handle: unknown = await withHandles('readonly', handles => handles.get(folder));
  if (!handle) throw new Error('браузер забыл эту папку - выберите её заново');
  return handle as PickedFolder;
}

/** A handle can't be written as a text. */
const withHandles = <T>(
  mode: IDBTransactionMode,
  ask: (handles: IDBObjectStore) => IDBRequest<T>,
): Promise<T> => withKeptValues(HANDLES, mode, ask);

/** Takes the browser's error of this name for an answer of nothing. */
function unless(name: string): (error: unknown) => undefined {
  return error => {
    if (!(error instanceof DOMException && error.name === name)) throw error;
  };
}
