import {Directory, File, FileMode, Paths} from 'expo-file-system';
import {currentAddress} from './moved-documents';
import type {OpenReader, OpenWriter} from './open-files';
import {promised} from './open-files';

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

/** How much the phone has room for. */
export function freeBytes(): Promise<number> {
  return promised(() => Paths.availableDiskSpace);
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

/** With all that is in it; does nothing when there is no such folder. */
export function removeFolder(folder: string): Promise<void> {
  return promised(() => {
    const directory = new Directory(folder);
    if (directory.exists) directory.delete();
  });
}

export function openReader(uri: string): Promise<OpenReader> {
  return promised(() => {
    const file = fileAt(uri);
    const handle = file.open(FileMode.ReadOnly);
    return {
      size: handle.size ?? file.size,
      read: (offset, length) =>
        promised(() => {
          handle.offset = offset;
          return length > 0 ? handle.readBytes(length) : new Uint8Array();
        }),
      close: () => handle.close(),
    };
  });
}

/** Missing folders are made, a file of that name is replaced. */
export function openWriter(uri: string): Promise<OpenWriter> {
  return promised(() => {
    const file = madeRoomFor(uri);
    file.create({overwrite: true});
    const handle = file.open(FileMode.WriteOnly);
    return {
      write: bytes => promised(() => handle.writeBytes(bytes)),
      close: () => promised(() => handle.close()),
    };
  });
}

/** Milliseconds since 1970; 0 when the phone does not tell. */
export function modifiedAt(uri: string): number {
  return fileAt(uri).lastModified ?? 0;
}

/** At once, for what must not be interrupted. A file of that name is removed first. */
export function renameFile(from: string, to: string): void {
  fileAt(from).moveSync(madeRoomFor(to), {overwrite: true});
}

export function makeFolderFor(uri: string): void {
  madeRoomFor(uri);
}

export function readBytes(uri: string): Promise<Uint8Array> {
  return fileAt(uri).bytes();
}

export function readBase64(uri: string): Promise<string> {
  return fileAt(uri).base64();
}

export function writeBytes(uri: string, bytes: Uint8Array): Promise<void> {
  return promised(() => madeRoomFor(uri).write(bytes));
}

export function writeBase64(uri: string, text: string): Promise<void> {
  return promised(() => madeRoomFor(uri).write(text, {encoding: 'base64'}));
}

function madeRoomFor(uri: string): File {
  const file = fileAt(uri);
  file.parentDirectory.create({intermediates: true, idempotent: true});
  return file;
}
