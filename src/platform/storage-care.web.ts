import {removeTornWrites} from './files.web';

/** For after the start: no other tab has the books open then. */
export function careForStorage(): void {
  removeTornWrites();
  // Else it may throw the books away when the disk is short.
  navigator.storage.persist().catch((error: unknown) => console.warn('storage', error));
}
