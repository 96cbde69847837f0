import {DomainError} from '#/db/domain-error';
import {FILE_REFERENCE} from '#/domain/file-reference';
import type {WireRecord} from '#/server/formats/team-records';
import type {StoredFile} from '#/server/formats/team/spaces';
import {MAX_TEAM_FILE_BYTES} from '#/server/formats/team/spaces';
import type {FileField} from '#/sync/capture/fields';
import {FILE_FIELDS} from '#/sync/capture/fields';
import type {Sha1} from '#/sync/name-ids';
import {uuidV5} from '#/sync/name-ids';
import {errorStatus, errorText} from '#/sync/pass/failures';
import {filesNamedBy} from './coming-files';

/** With these the server says of the file itself that it will never take it. */
const FILE_REFUSALS: readonly unknown[] = [400, 413, 415, 422];

/** One record can't be sent as it is; the others go on without it. */
export class TeamRecordError extends Error {
  override name = 'TeamRecordError';

  constructor(
    message: string,
    /** The file field at fault. */
    readonly field?: FileField,
  ) {
    super(message);
  }
}

/** Digests are SHA-256 in lower-case hexadecimal digits. */
export interface TeamFileAdapters {
  read(uri: string): Promise<Uint8Array>;
  /** The bytes under which the file goes to the space: those of a JPEG for a photo that few could show. */
  readToSend(uri: string): Promise<Uint8Array>;
  hash(bytes: Uint8Array): Promise<string>;
  fileId(space: string, uri: string, sha256: string): Promise<string>;
  upload(space: string, fileId: string, bytes: Uint8Array, uri: string): Promise<StoredFile>;
  /** With the digest that the server declares. */
  download(space: string, fileId: string): Promise<{bytes: Uint8Array; sha256: string}>;
  /** Gives the address of the file on the phone. */
  save(fileId: string, bytes: Uint8Array): Promise<string>;
}

/** The files that both the phone and its space are known to hold. */
interface FileRegistry {
  space(): string;
  fileInfo(fileId: string): {local_uri: string; sha256: string | null} | null | undefined;
  /** Without a digest, any file that went from this address. */
  fileForUri(uri: string, sha256?: string): string | null | undefined;
  rememberFile(fileId: string, uri: string, sha256: string): void;
  /** For a file that the phone has no more: it is to come again. */
  expectFile(fileId: string): void;
}

/** An upload that is repeated after an interruption addresses the same file on the server. */
export function teamFileId(space: string, uri: string, sha256: string, sha1: Sha1) {
  return uuidV5(space, `team-file:${uri}:${sha256}`, sha1);
}

export function isTeamFileSize(size: number): boolean {
  return size > 0 && size <= MAX_TEAM_FILE_BYTES;
}

export function sameBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}

/** Turns the files that records name into references and back, and trusts no copy unchecked. */
export class VerifiedTeamFiles {
  constructor(private readonly adapters: TeamFileAdapters) {}

  checkSize(bytes: Uint8Array): void {
    if (!isTeamFileSize(bytes.length)) {
      throw new DomainError('Размер файла бригады вне лимита пилота');
    }
  }

  async readLocal(uri: string, field: FileField): Promise<Uint8Array> {
    let bytes: Uint8Array;
    try {
      bytes = await this.adapters.readToSend(uri);
    } catch {
      throw new TeamRecordError('Файл не найден на телефоне', field);
    }
    if (isTeamFileSize(bytes.length)) return bytes;
    throw new TeamRecordError('Файл больше 10 МБ или пустой', field);
  }

  /** A copy of the record that names files of the space in place of the phone's own. */
  async encode(record: WireRecord, store: FileRegistry): Promise<WireRecord> {
    const data = {...record.data};
    for (const field of FILE_FIELDS) {
      const value = data[field];
      if (value === undefined || value === null || value === '') continue;
      data[field] = await this.referenceTo(value, field, store);
    }
    return {...record, data};
  }

  /** Without a digest the file has to be there, and is taken for what it was. */
  async intact(uri: string, sha256: string | null): Promise<boolean> {
    for (const reading of ['read', 'readToSend'] as const) {
      try {
        const bytes = await this.adapters[reading](uri);
        this.checkSize(bytes);
        if (sha256 === null || (await this.adapters.hash(bytes)) === sha256) return true;
      } catch {
        // A photo too large for the space may still be there as a smaller one.
      }
    }
    return false;
  }

  /** A repeated upload would give the file the same id. */
  async sentAs(uri: string, store: FileRegistry): Promise<{id: string; sha256: string} | null> {
    const bytes = await this.adapters.readToSend(uri).catch(() => null);
    if (!bytes) return null;
    const sha256 = await this.adapters.hash(bytes);
    return {id: await this.adapters.fileId(store.space(), uri, sha256), sha256};
  }

  /** Finds out which of the files that the records name the phone has lost. */
  async check(records: readonly Pick<WireRecord, 'data'>[], store: FileRegistry): Promise<void> {
    for (const id of filesNamedBy(records)) {
      const known = store.fileInfo(id);
      if (known?.local_uri.startsWith('file:') && !(await this.isHere(known))) {
        store.expectFile(id);
      }
    }
  }

  /** For a file that came with a copy, unless the copy had no room for it. */
  async takeOver(id: string, store: FileRegistry): Promise<void> {
    const uri = store.fileInfo(id)!.local_uri;
    const sha256 = await this.hashAsKept(uri);
    if (sha256) store.rememberFile(id, uri, sha256);
    else store.expectFile(id);
  }

  /** Unless the phone has it; gives its address there. */
  async fetch(id: string, store: FileRegistry): Promise<string> {
    const known = store.fileInfo(id);
    if (known && (await this.isHere(known))) return known.local_uri;

    const {bytes, sha256} = await this.adapters.download(store.space(), id);
    this.checkSize(bytes);
    if ((await this.adapters.hash(bytes)) !== sha256) {
      throw new DomainError('Файл сервера не прошёл проверку');
    }
    if (known && known.sha256 !== null && known.sha256 !== sha256) {
      throw new DomainError('Файл сервера отличается от известного телефону');
    }
    const uri = await this.adapters.save(id, bytes);
    if (!sameBytes(await this.adapters.read(uri), bytes)) {
      throw new DomainError('Копия файла не прошла проверку');
    }
    store.rememberFile(id, uri, sha256);
    return uri;
  }

  private isHere({local_uri, sha256}: {local_uri: string; sha256: string | null}) {
    return this.intact(local_uri, sha256);
  }

  private async referenceTo(value: unknown, field: FileField, store: FileRegistry) {
    const address = typeof value === 'string' ? value : '';
    if (address.startsWith('file://')) {
      return FILE_REFERENCE + (await this.uploaded(address, field, store));
    }
    if (!address.startsWith(FILE_REFERENCE)) {
      throw new TeamRecordError('Неизвестный путь файла', field);
    }
    if (store.fileInfo(address.slice(FILE_REFERENCE.length))) return address;
    throw new TeamRecordError('Файл ещё не подготовлен', field);
  }

  private async uploaded(uri: string, field: FileField, store: FileRegistry): Promise<string> {
    // What another device or an earlier version sent as it is needs no JPEG beside it.
    const sentAsKept = store.fileForUri(uri) && store.fileForUri(uri, await this.hashAsKept(uri));
    if (sentAsKept) return sentAsKept;

    const bytes = await this.readLocal(uri, field);
    const sha256 = await this.adapters.hash(bytes);
    const known = store.fileForUri(uri, sha256);
    if (known) return known;

    const space = store.space();
    const id = await this.adapters.fileId(space, uri, sha256);
    const stored = await this.adapters.upload(space, id, bytes, uri).catch((error: unknown) => {
      if (!FILE_REFUSALS.includes(errorStatus(error))) throw error;
      throw new TeamRecordError(`Сервер не принял файл: ${errorText(error)}`, field);
    });
    if (stored.id !== id || stored.sha256 !== sha256) {
      throw new DomainError('Загруженный файл отличается от снимка');
    }
    store.rememberFile(id, uri, sha256);
    return id;
  }

  private hashAsKept(uri: string): Promise<string> {
    return this.adapters.read(uri).then(
      bytes => this.adapters.hash(bytes),
      () => '',
    );
  }
}
