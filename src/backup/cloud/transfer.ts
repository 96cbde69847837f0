import {utf8ToBytes} from '@noble/hashes/utils.js';
import {breathe} from '#/backup/archive/pieces';
import type {ArchiveSource} from '#/backup/archive/zip-directory';
import {BackupError} from '#/backup/backup-error';
import {KeloError} from '#/server/errors';
import type {CloudApi} from './cloud-api';
import {CONSENT_VERSION} from './consent';
import type {BackupCrypto, DerivedKeys} from './recovery-key';

export const DEFAULT_CHUNK_BYTES = 4 * 1024 * 1024;
const IV_AND_TAG_BYTES = 12 + 16;
const RETRY_AFTER_MS = [1000, 5000, 15_000];

/** An upload that the server has opened, and that can go on after a break. */
export interface PendingUpload {
  upload_id: string;
  chunk_bytes: number;
  total: number;
  size: number;
}

export type OnProgress = (done: number, total: number) => void;

export type UploadApi = Pick<CloudApi, 'start' | 'state' | 'put' | 'finish'>;

interface UploadOptions {
  pending?: PendingUpload | null;
  /** Before the first chunk of a new upload. */
  onStarted?: (pending: PendingUpload) => void;
  onProgress?: OnProgress;
}

export function sealedSize(plainSize: number): number {
  return plainSize + IV_AND_TAG_BYTES;
}

/** A chunk opens only in its own copy and upload, at its own place among so many. */
export function chunkAad(
  backupId: string,
  uploadId: string,
  index: number,
  total: number,
): Uint8Array {
  return utf8ToBytes([backupId, uploadId, index, total].join(':'));
}

export async function uploadCopy(
  api: UploadApi,
  crypto: BackupCrypto,
  keys: DerivedKeys,
  source: Omit<ArchiveSource, 'close'>,
  {pending, onStarted, onProgress}: UploadOptions = {},
): Promise<void> {
  const received = pending?.size === source.size ? await receivedChunks(api, pending) : null;
  const upload = pending && received ? pending : await startUpload(api, keys, source.size);
  if (upload !== pending) onStarted?.(upload);

  const {upload_id: uploadId, chunk_bytes: chunkBytes, total} = upload;
  for (let index = 0; index < total; index++) {
    if (!received?.has(index)) {
      const offset = index * chunkBytes;
      const plain = await source.read(offset, Math.min(chunkBytes, source.size - offset));
      const aad = chunkAad(keys.backupId, uploadId, index, total);
      const sealed = await crypto.encrypt(keys.enc, plain, aad);
      // A browser works on so large a chunk in the page's own thread, at each of these steps.
      await breathe();
      await api.put(uploadId, index, sealed);
    }
    onProgress?.(index + 1, total);
  }
  await api.finish(uploadId);
}

/** Null when the server doesn't say, for whatever reason: the upload then starts anew. */
function receivedChunks(api: UploadApi, pending: PendingUpload): Promise<Set<number> | null> {
  return api.state(pending.upload_id).then(
    ({received}) => new Set(received),
    () => null,
  );
}

async function startUpload(
  api: UploadApi,
  {backupId, auth}: DerivedKeys,
  size: number,
): Promise<PendingUpload> {
  const total = Math.max(1, Math.ceil(size / DEFAULT_CHUNK_BYTES));
  const {upload_id, chunk_bytes} = await api.start({
    backup_id: backupId,
    auth,
    chunks: total,
    size,
    consent_version: CONSENT_VERSION,
  });
  if (chunk_bytes !== DEFAULT_CHUNK_BYTES) {
    throw new BackupError('сервер ждёт другой размер куска - обновите приложение');
  }
  return {upload_id, chunk_bytes, total, size};
}

interface DownloadOptions {
  onProgress?: OnProgress;
  pause?: (ms: number) => Promise<unknown>;
}

/** Hands the newest copy to `receive`, chunk by chunk. */
export async function downloadCopy(
  api: Pick<CloudApi, 'latest' | 'get'>,
  crypto: BackupCrypto,
  {backupId, auth, enc}: DerivedKeys,
  receive: (plain: Uint8Array) => unknown,
  {onProgress, pause = ms => new Promise(resolve => setTimeout(resolve, ms))}: DownloadOptions = {},
): Promise<{createdAt: string; size: number}> {
  const {upload_id: uploadId, chunks, size, created_at} = await api.latest(backupId, auth);
  let arrived = 0;
  for (let index = 0; index < chunks; index++) {
    const sealed = await persistently(() => api.get(uploadId, index, auth), pause);
    await breathe();
    let plain: Uint8Array;
    try {
      plain = await crypto.decrypt(enc, sealed, chunkAad(backupId, uploadId, index, chunks));
    } catch {
      throw new BackupError('копия не расшифровывается - ключ не тот или копия повреждена');
    }
    await breathe();
    await receive(plain);
    arrived += plain.length;
    onProgress?.(index + 1, chunks);
  }
  if (arrived !== size) throw new BackupError('копия скачалась не целиком - попробуйте ещё раз');
  return {createdAt: created_at, size};
}

/** One chunk that a weak line or a busy server has failed must not cost all that have arrived. */
async function persistently<T>(
  ask: () => Promise<T>,
  pause: (ms: number) => Promise<unknown>,
): Promise<T> {
  for (const delay of RETRY_AFTER_MS) {
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof KeloError && error.retryable)) throw error;
    }
    await pause(delay);
  }
  return ask();
}
