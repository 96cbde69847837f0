/*
 * Sorts shared files by name and MIME type alone, without reading what is in them. `guessKind`
 * goes by telling words first and by format after, while the two accepting functions look at the
 * format only. An invoice in a spreadsheet is thus guessed a receipt, though `receiptAccepts`
 * refuses it.
 */
import type {SharedFile} from './shared-files';

const IMAGES = ['jpg', 'jpeg', 'png', 'webp', 'heic'];
const SHEETS = ['xlsx', 'xls', 'csv', 'ods'];
const PRICE_WORDS = ['прайс', 'price', 'расцен', 'smeta', 'смет'];
/**
 * Looked for anywhere in a lowercased name, so each has to be in lower case; a stem covers its
 * endings.
 */
const RECEIPT_WORDS = ['упд', 'накладн', 'чек', 'счет', 'счёт', 'receipt', 'invoice', 'torg'];

type Named = Pick<SharedFile, 'name' | 'mime'>;

function extensionOf({name}: Named): string {
  // Without a dot the whole name comes back, so there is always a last part.
  return name.toLowerCase().split('.').at(-1)!;
}

export function isImage(file: Named): boolean {
  return file.mime.startsWith('image/') || IMAGES.includes(extensionOf(file));
}

export function isPdfFile(file: Named): boolean {
  return file.mime === 'application/pdf' || extensionOf(file) === 'pdf';
}

export function isSheet(file: Named): boolean {
  return SHEETS.includes(extensionOf(file)) || /spreadsheet|ms-excel|csv/.test(file.mime);
}

type ShareKind = 'price' | 'receipt' | 'unknown';

export function guessKind(files: readonly Named[]): ShareKind {
  // `every` holds for an empty list, which would otherwise pass for spreadsheets.
  if (files.length === 0) return 'unknown';
  const names = files.map(({name}) => name.toLowerCase()).join(' ');
  // Asked before the receipt words, so a name with both is a price list. One telling name decides
  // for all the files.
  if (PRICE_WORDS.some(word => names.includes(word))) return 'price';
  if (RECEIPT_WORDS.some(word => names.includes(word))) return 'receipt';
  if (files.every(isSheet)) return 'price';
  return files.every(file => isPdfFile(file) || isImage(file)) ? 'receipt' : 'unknown';
}

/** One document, or photos of one receipt. */
export function receiptAccepts(files: readonly Named[]): boolean {
  if (files.length === 1 && files.every(isPdfFile)) return true;
  return files.length > 0 && files.every(isImage);
}

export function priceAccepts(files: readonly Named[]): boolean {
  // A text document is known by its MIME type alone, its extension isn't looked at.
  const accepts = (file: Named) =>
    isSheet(file) ||
    isPdfFile(file) ||
    isImage(file) ||
    /word|document|text\/plain/.test(file.mime);
  return files.length > 0 && files.every(accepts);
}

const KIB = 1024;
const MIB = KIB * KIB;

/** What follows a file's name; nothing when the size is unknown. */
export function sizeText(bytes: number | null): string {
  if (bytes === null) return '';
  // 1 572 864 bytes give 1.5, written «1,5 МБ».
  if (bytes > MIB) return ` · ${(bytes / MIB).toFixed(1).replace('.', ',')} МБ`;
  return ` · ${Math.max(1, Math.round(bytes / KIB))} КБ`;
}
