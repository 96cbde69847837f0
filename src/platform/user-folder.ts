import {Directory, File, FileMode} from 'expo-file-system';
import {StorageAccessFramework} from 'expo-file-system/legacy';
import type {OpenWriter} from './open-files';
import {promised} from './open-files';

export interface FolderFile {
  name: string;
  /** Null when the folder doesn't tell. */
  size: number | null;
}

export interface NewFolderFile extends OpenWriter {
  size(): Promise<number | null>;
}

/** The address of a folder of the user's own, outside the app; null when he picked none. */
export async function pickFolder(): Promise<string | null> {
  try {
    return (await Directory.pickDirectoryAsync()).uri;
  } catch (error) {
    if (error instanceof Error && /cancel/i.test(error.message)) return null;
    throw error;
  }
}

/** The phone keeps the access that it gave with the pick. */
export const hasFolderAccess: (folder: string) => Promise<boolean> = () => Promise.resolve(true);
export const askFolderAccess: (folder: string) => Promise<void> = () => Promise.resolve();

/** Only the files with a name that is wanted: Android asks another process several times for each size. */
export async function listFolder(
  folder: string,
  isWanted: (name: string) => boolean,
): Promise<FolderFile[]> {
  const files = (await filesOf(folder)).filter(file => isWanted(file.name));
  return files.map(file => ({name: file.name, size: file.size ?? null}));
}

/** Does nothing when there is no such file. */
export async function removeFromFolder(folder: string, name: string): Promise<void> {
  const files = await filesOf(folder);
  files.find(file => file.name === name)?.delete();
}

/** The file keeps its name. */
export async function copyIntoFolder(folder: string, uri: string): Promise<void> {
  await new File(uri).copy(new Directory(folder));
}

export function createInFolder(folder: string, name: string, type: string): Promise<NewFolderFile> {
  return promised(() => {
    const file = new Directory(folder).createFile(name, type);
    const handle = file.open(FileMode.WriteOnly);
    return {
      write: bytes => promised(() => handle.writeBytes(bytes)),
      close: () => promised(() => handle.close()),
      size: () => promised(() => file.size ?? null),
    };
  });
}

/** The phone's own folders are listed beside the script: `list` would hold it for every file in them. */
async function filesOf(folder: string): Promise<File[]> {
  if (folder.startsWith('content://com.android.externalstorage')) {
    const addresses = await StorageAccessFramework.readDirectoryAsync(folder);
    return addresses.map(uri => new File(uri));
  }
  return new Directory(folder).list().filter(entry => entry instanceof File);
}
