/*
 * Sets the names and limits an archive has to keep to.
 */
import {FILE_FOLDERS} from '#/platform/file-folders';

export const DB_ENTRY = 'varnek-kelo.db';
export const MANIFEST_ENTRY = 'manifest.json';

export const MAX_ENTRIES = 20_000;
export const MAX_TOTAL_BYTES = 2 ** 32;

export const TOO_MANY_ENTRIES = 'в архиве слишком много файлов';
export const TOO_LARGE = 'архив больше 4 ГБ - не поддерживается';

/**
 * The first character can't be a dot, which rules out `..` and hidden files.
 */
const SAFE_BASE = /^[A-Za-z0-9_-][A-Za-z0-9._-]*$/;

export function isSafeEntryName(name: string): boolean {
  const slash = name.lastIndexOf('/');
  if (slash < 0) return name === DB_ENTRY || name === MANIFEST_ENTRY;
  // For `voice/a.m4a` the folder `voice` must be listed exactly; deeper paths fail unless listed
  // themselves.
  return FILE_FOLDERS.includes(name.slice(0, slash)) && SAFE_BASE.test(name.slice(slash + 1));
}
