/*
 * Cuts generated PDFs into pieces and loads these again, to see by the page widths which page went
 * where and in what order.
 */
import {PDFDocument} from 'pdf-lib';
import {expect, test} from 'vitest';
import {pdfPieces} from './pdf-pieces';

/** The pages are told apart by their widths. */
async function pdfOf(...widths: number[]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  for (const width of widths) document.addPage([width, 800]).drawText('Price');
  return document.save();
}

async function widthsIn(bytes: Uint8Array): Promise<number[]> {
  return (await PDFDocument.load(bytes)).getPages().map(page => page.getWidth());
}

test('a long document becomes several, with each page in one of them', async () => {
  const pieces = await pdfPieces(await pdfOf(100, 200, 300, 400, 500));
  expect(await Promise.all(pieces.map(widthsIn))).toEqual([[100, 200], [300, 400], [500]]);
});

test('a short one and one that is broken stay as they are', async () => {
  for (const bytes of [await pdfOf(100, 200), new TextEncoder().encode('%PDF-1.7')]) {
    // Two pages just fit into one piece, and a bare header has no pages to copy, so both give back
    // the bytes they came with.
    expect(await pdfPieces(bytes)).toEqual([bytes]);
  }
});
