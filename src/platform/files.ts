import {Directory, File, Paths} from 'expo-file-system';
import {currentAddress} from './moved-documents';

/** What the user keeps: photos, documents, recordings. */
export const documents = Paths.document.uri;

/** What was made for handing on; the system may clear it at any time. */
export const cache = Paths.cache.uri;

/** The address of a file in a folder, with the names of folders between them. */
export function fileIn(folder: string, ...names: string[]): string {
  return new File(folder, ...names).uri;
}

const fileAt = (uri: string) => new File(currentAddress(uri, documents));

export function exists(uri: string): boolean {
  return fileAt(uri).exists;
}

export function fileSize(uri: string): Promise<number> {
  return Promise.resolve(fileAt(uri).size);
}

/** The files that lie directly in the folder; none when it doesn't exist. */
export function listFiles(folder: string): string[] {
  const directory = new Directory(folder);
  if (!directory.exists) return [];
  return directory
    .list()
    .filter(entry => entry instanceof File)
    .map(file => file.uri);
}

/** Copies from any address a picker gives; missing folders are made, a file of that name is replaced. */
export async function copyFile(from: string, to: string): Promise<void> {
  await fileAt(from).copy(madeRoomFor(to), {overwrite: true});
}

export async function moveFile(from: string, to: string): Promise<void> {
  await fileAt(from).move(madeRoomFor(to), {overwrite: true});
}

/** Does nothing when there is no such file. */
export function removeFile(uri: string): void {
  const file = fileAt(uri);
  if (file.exists) file.delete();
}

/** With all that lies in it; does nothing when there is no such folder. */
export function removeFolder(uri: string): Promise<void> {
  return new Promise(resolve => {
    const folder = new Directory(uri);
    resolve(folder.exists ? folder.delete() : undefined);
  });
}

export function readBytes(uri: string): Promise<Uint8Array> {
  return fileAt(uri).bytes();
}

export function readBase64(uri: string): Promise<string> {
  return fileAt(uri).base64();
}

export function writeBytes(uri: string, bytes: Uint8Array): Promise<void> {
  return filled(uri, file => file.write(bytes));
}

export function writeBase64(uri: string, text: string): Promise<void> {
  return filled(uri, file => file.write(text, {encoding: 'base64'}));
}

/** The phone writes at once; its errors come the way the browser's do. */
function filled(uri: string, fill: (file: File) => void): Promise<void> {
  return new Promise(resolve => resolve(fill(madeRoomFor(uri))));
}

function madeRoomFor(uri: string): File {
  const file = fileAt(uri);
  file.parentDirectory.create({intermediates: true, idempotent: true});
  return file;
}
