import {MAX_RECEIPT_PHOTOS} from '#/ledger/jobs/jobs';
import {pickDocuments} from '#/platform/document-picker';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {isImage, isPdfFile} from '#/recognition/file-kinds';
import {FILE_LIMIT_BYTES} from '#/recognition/prices/price-files';
import type {SharedFile} from '#/recognition/shared-files';
import {takeIncoming} from '#/recognition/shared-files';
import {appAlert} from '#/ui/dialogs/app-alert';

const FOLDER = 'receipts';

/** Sharper than the photos of work: the small print has to be read. */
export const RECEIPT_PHOTOS = {folder: FOLDER, quality: 0.7};

export interface KeptPdf {
  uri: string;
  name: string;
}

/** Null for a file that the server wouldn't take, which the user is told. */
async function keepPdf({uri, name, size}: Omit<SharedFile, 'mime'>): Promise<KeptPdf | null> {
  if ((size ?? 0) <= FILE_LIMIT_BYTES) return {uri: await keepFile(uri, FOLDER, 'pdf'), name};
  appAlert('Файл больше 10 МБ', name);
  return null;
}

/** All of them or none. */
async function keepPhotos(files: readonly SharedFile[]): Promise<string[]> {
  const kept: string[] = [];
  try {
    for (const {uri} of files) kept.push(await keepFile(uri, FOLDER, 'jpg'));
    return kept;
  } catch (error) {
    kept.forEach(deleteFile);
    throw error;
  }
}

export async function keepPickedPdf(): Promise<KeptPdf | null> {
  const [picked] = await pickDocuments(['application/pdf']);
  if (!picked) return null;
  try {
    return await keepPdf(picked);
  } finally {
    deleteFile(picked.uri);
  }
}

/** Takes what another app has shared: its first PDF, else as many pictures as a document may have. */
export async function keepSharedReceipt(
  workspace: string,
): Promise<{pdf: KeptPdf | null; photos: string[]}> {
  const files = takeIncoming(workspace);
  try {
    const pdf = files.find(isPdfFile);
    if (pdf) return {pdf: await keepPdf(pdf), photos: []};
    return {
      pdf: null,
      photos: await keepPhotos(files.filter(isImage).slice(0, MAX_RECEIPT_PHOTOS)),
    };
  } finally {
    files.forEach(({uri}) => deleteFile(uri));
  }
}
