import {sha256Hex} from '#/domain/sha256';

/** Stands for a share: Android hands the one that opened the app over again whenever it starts the app anew. */
export function shareId(values: readonly string[]): string | undefined {
  return sha256Hex(JSON.stringify(values));
}
