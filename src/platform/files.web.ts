import {SerialChain} from '#/domain/waiting/serial-chain';
import type {OpenReader, OpenWriter} from './open-files';

/** Kept files have the same kind of address as on the phone; behind it lies the origin's private file system. */
const SCHEME = 'file:///';
const ROOT = 'files';

export const documents = `${SCHEME}documents/`;
export const cache = `${SCHEME}cache/`;

/** The path of every file there is: browsers find files only asynchronously, `exists` must answer at once. */
const paths = new Set<string>();

/** What a killed write had of a file so far: the browser never clears it away. */
const torn = new Set<string>();
const TORN_ENDING = '.crswap';

/** Folders that were found before: each step of a path is a trip to another process. */
const folders = new Map<string, FileSystemDirectoryHandle>();

/** Addresses under which the browser can draw a file. */
const shown = new Map<string, string>();

/** One after the other, so that a file removed and written again at once is there in the end. */
const changes = new SerialChain();

/** Runs before the app loads. */
export async function findFiles(): Promise<void> {
  await collect(await folderAt([]), '');
}

async function collect(folder: FileSystemDirectoryHandle, prefix: string): Promise<void> {
  for await (const [name, entry] of folder.entries()) {
    if (entry.kind === 'file') (name.endsWith(TORN_ENDING) ? torn : paths).add(prefix + name);
    else await collect(entry, `${prefix}${name}/`);
  }
}

/** Those that the start has found; a write of this run has another name. */
export function removeTornWrites(): void {
  for (const path of torn) removeEntry(path);
  torn.clear();
}

export function fileIn(folder: string, ...names: string[]): string {
  const start = folder.endsWith('/') ? folder : `${folder}/`;
  return start + names.map(encodeURIComponent).join('/');
}

export function exists(uri: string): boolean {
  return paths.has(pathOf(uri));
}

export async function fileSize(uri: string): Promise<number> {
  return (await contentOf(uri)).size;
}

/** What the browser still lets this site keep. */
export async function freeBytes(): Promise<number> {
  const {quota = Infinity, usage = 0} = await navigator.storage.estimate();
  return quota - usage;
}

export function listFiles(folder: string): string[] {
  const prefix = pathOf(folder.endsWith('/') ? folder : `${folder}/`);
  return Array.from(paths)
    .filter(path => path.startsWith(prefix) && !path.includes('/', prefix.length))
    .map(path => SCHEME + path.split('/').map(encodeURIComponent).join('/'));
}

export async function copyFile(from: string, to: string): Promise<void> {
  await write(to, await contentOf(from));
}

export async function moveFile(from: string, to: string): Promise<void> {
  if (from.startsWith(SCHEME) && (await renamed(pathOf(from), pathOf(to)))) return;
  await copyFile(from, to);
  removeFile(from);
}

type MovableFile = FileSystemFileHandle & {
  move?(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
};

/** False in a browser that moves no files, or none onto another. */
function renamed(from: string, to: string): Promise<boolean> {
  return changes.run(async () => {
    const source = await placeOf(from);
    const file: MovableFile = await source.folder.getFileHandle(source.name);
    if (!file.move) return false;
    const {folder, name} = await placeOf(to, {create: true});
    try {
      await file.move(folder, name);
    } catch {
      return false;
    }
    forgetShown(from);
    forgetShown(to);
    paths.delete(from);
    paths.add(to);
    return true;
  });
}

export function removeFile(uri: string): void {
  // A picked file is the user's own: all there is to remove is its address.
  if (!uri.startsWith(SCHEME)) return URL.revokeObjectURL(uri);
  const path = pathOf(uri);
  if (!paths.has(path)) return;
  paths.delete(path);
  removeEntry(path);
}

function removeEntry(path: string): void {
  void changes
    .run(async () => {
      forgetShown(path);
      const {folder, name} = await placeOf(path);
      await folder.removeEntry(name);
      paths.delete(path);
    })
    .catch((error: unknown) => console.warn(`${path} was not removed`, error));
}

export function removeFolder(uri: string): Promise<void> {
  const path = pathOf(uri).replace(/\/$/, '');
  return changes.run(async () => {
    for (const file of paths) {
      if (!file.startsWith(`${path}/`)) continue;
      paths.delete(file);
      forgetShown(file);
    }
    try {
      const {folder, name} = await placeOf(path);
      await folder.removeEntry(name, {recursive: true});
    } catch (error) {
      if ((error as Error).name !== 'NotFoundError') throw error;
    } finally {
      folders.clear();
    }
  });
}

export async function openReader(uri: string): Promise<OpenReader> {
  const content = await contentOf(uri);
  return {
    size: content.size,
    read: async (offset, length) =>
      new Uint8Array(await content.slice(offset, offset + length).arrayBuffer()),
    close() {},
  };
}

export async function openWriter(uri: string): Promise<OpenWriter> {
  const path = pathOf(uri);
  const file = await changes.run(async () => {
    const opened = await writableAt(path);
    // The empty file is there from now on, and must be found by whoever clears up after a failure.
    paths.add(path);
    return opened;
  });
  return {
    write: bytes => file.write(bytes as Uint8Array<ArrayBuffer>),
    close: () => changes.run(() => file.close()),
  };
}

export async function readBytes(uri: string): Promise<Uint8Array> {
  return new Uint8Array(await (await contentOf(uri)).arrayBuffer());
}

export async function readBase64(uri: string): Promise<string> {
  const content = await contentOf(uri);
  const dataUrl = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error!);
    reader.readAsDataURL(content);
  });
  return dataUrl.slice(dataUrl.indexOf(',') + 1);
}

export function writeBytes(uri: string, bytes: Uint8Array): Promise<void> {
  return write(uri, new Blob([bytes as Uint8Array<ArrayBuffer>]));
}

export function writeBase64(uri: string, text: string): Promise<void> {
  return write(uri, new Blob([Uint8Array.from(atob(text), char => char.charCodeAt(0))]));
}

/** An address that an image element understands, for a kept file or one just picked. */
export async function displayUri(uri: string): Promise<string> {
  if (!uri.startsWith(SCHEME)) return uri;
  const path = pathOf(uri);
  const known = shown.get(path);
  if (known) return known;
  const address = URL.createObjectURL(await contentOf(uri));
  shown.set(path, address);
  return address;
}

function forgetShown(path: string): void {
  const address = shown.get(path);
  if (address) URL.revokeObjectURL(address);
  shown.delete(path);
}

/** A picker's file has an address of the browser's own. */
export async function contentOf(uri: string): Promise<Blob> {
  if (!uri.startsWith(SCHEME)) {
    const response = await fetch(uri);
    if (!response.ok) throw new Error(`${uri}: ${response.status}`);
    return response.blob();
  }
  await changes.run(() => {});
  const {folder, name} = await placeOf(pathOf(uri));
  return (await folder.getFileHandle(name)).getFile();
}

function write(uri: string, content: Blob): Promise<void> {
  const path = pathOf(uri);
  return changes.run(async () => {
    const file = await writableAt(path);
    await file.write(content);
    await file.close();
    paths.add(path);
  });
}

async function writableAt(path: string): Promise<FileSystemWritableFileStream> {
  forgetShown(path);
  const {folder, name} = await placeOf(path, {create: true});
  return (await folder.getFileHandle(name, {create: true})).createWritable();
}

function pathOf(uri: string): string {
  if (!uri.startsWith(SCHEME)) throw new Error(`Not a kept file: ${uri}`);
  return uri.slice(SCHEME.length).split('/').map(decodeURIComponent).join('/');
}

async function placeOf(path: string, options?: {create: boolean}) {
  const names = path.split('/');
  const name = names.pop()!;
  return {folder: await folderAt(names, options), name};
}

async function folderAt(
  names: string[],
  options?: {create: boolean},
): Promise<FileSystemDirectoryHandle> {
  const path = names.join('/');
  let folder = folders.get(path);
  if (folder) return folder;
  const name = names.at(-1);
  if (name === undefined) {
    folder = await (
      await navigator.storage.getDirectory()
    ).getDirectoryHandle(ROOT, {create: true});
  } else {
    folder = await (await folderAt(names.slice(0, -1), options)).getDirectoryHandle(name, options);
  }
  folders.set(path, folder);
  return folder;
}
