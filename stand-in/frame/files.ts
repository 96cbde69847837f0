/*
 * Keeps bytes under random names, either in a folder or in memory, behind one interface. The
 * caller must hold on to the name that keep returns, as there is no way to list what is kept.
 */
import {randomUUID} from 'node:crypto';
import {mkdirSync, readFileSync, rmSync, writeFileSync} from 'node:fs';
import path from 'node:path';

export type Bytes = Uint8Array<ArrayBuffer>;

/** Large bytes, under names of the server's own making; a row holds the name. */
export interface Files {
  keep(bytes: Bytes): string;
  read(name: string): Bytes;
  remove(name: string): void;
}

export function filesInFolder(folder: string): Files {
  mkdirSync(folder, {recursive: true});
  return {
    keep(bytes) {
      const name = randomUUID();
      writeFileSync(path.join(folder, name), bytes);
      return name;
    },
    read: name => readFileSync(path.join(folder, name)),
    // With force a missing file is no error, which matches the map's delete; read throws for a
    // missing name in both.
    remove: name => rmSync(path.join(folder, name), {force: true}),
  };
}

export function filesInMemory(): Files {
  const kept = new Map<string, Bytes>();
  return {
    keep(bytes) {
      const name = randomUUID();
      kept.set(name, bytes);
      return name;
    },
    read(name) {
      const bytes = kept.get(name);
      if (!bytes) throw new Error(`No file ${name}.`);
      return bytes;
    },
    remove: name => void kept.delete(name),
  };
}
