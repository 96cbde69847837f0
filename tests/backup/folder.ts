/*
 * Runs the folder backup against a Map from file names to bytes. The Map is returned, so a test
 * can look into the folder or change it between runs. The folder is chosen before the runner is
 * handed over.
 */
import {FolderRunner} from '#/backup/folder/folder-runner';
import type {FolderServices} from '#/backup/folder/folder-runner';
import {promised} from '#/platform/open-files';
import type {BackupPhone} from './phone';

export type Folders = FolderServices['folders'];

interface Options {
  /** Stand in for what a sound folder does. */
  faults?: Partial<Folders>;
  /** The names of files that lie there. */
  there?: string[];
  canPickFolder?: boolean;
}

/** A phone whose user has picked a folder for his copies. */
export async function folderOf(phone: BackupPhone, options: Options = {}) {
  const {faults = {}, there = [], canPickFolder = true} = options;
  // Files that lie there from the start hold one byte each and are listed with size 1.
  const folder = new Map<string, Uint8Array>(there.map(name => [name, Uint8Array.of(1)]));
  const folders: Folders = {
    // The functions below ignore the folder's address, so there is only this one folder.
    pickFolder: () => Promise.resolve('content://disk/tree/primary%3AКопии'),
    hasFolderAccess: () => Promise.resolve(true),
    listFolder: (_, isWanted) =>
      promised(() =>
        [...folder]
          .filter(([name]) => isWanted(name))
          .map(([name, {length}]) => ({name, size: length})),
      ),
    removeFromFolder: (_, name) => promised(() => void folder.delete(name)),
    copyIntoFolder: (_, uri) =>
      promised(() => {
        // The file is named by the last part of its address, decoded: "a%20b.zip" lands as "a
        // b.zip".
        folder.set(decodeURIComponent(uri.split('/').at(-1)!), phone.contents.get(uri)!);
      }),
    createInFolder(_, name) {
      // The file is there, empty, from its creation on, and writes append to it. A copy stopped
      // halfway therefore stays in the folder in part.
      folder.set(name, new Uint8Array());
      return Promise.resolve({
        write: bytes =>
          promised(() => void folder.set(name, Buffer.concat([folder.get(name)!, bytes]))),
        close: () => Promise.resolve(),
        size: () => promised(() => folder.get(name)!.length),
      });
    },
    ...faults,
  };
  const services = {...phone.keeper, files: phone.device.files, folders, canPickFolder};
  const startApp = () => new FolderRunner(phone.db, services, phone.deps);
  const runner = startApp();
  await runner.chooseBackupFolder();
  // The method is passed without its runner, so it must not depend on how it is called.
  return {folder, folders, startApp, run: runner.runAutoBackup};
}
