import {PDFDocument} from 'pdf-lib';

/** Two full pages hold about as many works as a model writes out in the time that a phone waits. */
const MOST_PAGES = 2;

/** A long document in files of a few pages each. One that can't be taken to pieces, as with a password, stays whole. */
export async function pdfPieces(bytes: Uint8Array): Promise<Uint8Array[]> {
  try {
    const whole = await PDFDocument.load(bytes, {updateMetadata: false});
    const pages = whole.getPageIndices();
    const pieces: Uint8Array[] = [];
    while (pages.length > 0) pieces.push(await pagesOf(whole, pages.splice(0, MOST_PAGES)));
    return pieces.length > 1 ? pieces : [bytes];
  } catch {
    return [bytes];
  }
}

async function pagesOf(whole: PDFDocument, pages: number[]): Promise<Uint8Array> {
  const piece = await PDFDocument.create();
  for (const page of await piece.copyPages(whole, pages)) piece.addPage(page);
  return piece.save();
}
