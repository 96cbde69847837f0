/*
 * Checks the guess at what shared files are, which forms the receipt and the price import take,
 * and how a size is written. The guess and the two answers are compared together, since they may
 * differ for the same files.
 */
import {expect, test} from 'vitest';
import {guessKind, priceAccepts, receiptAccepts, sizeText} from './file-kinds';

const PDF = 'application/pdf';
const DOCX = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';

// Each row has a title, pairs of name and MIME type, the guessed kind, then whether a receipt and
// a price import take the files. The first name holds words of both kinds, and the price wins.
test.each([
  ['a document that calls itself a price list', [['Прайс на чек.pdf', PDF]], 'price', true, true],
  ['a delivery note', [['Накладная 12.pdf', '']], 'receipt', true, true],
  ['a document without a telling name', [['scan.PDF', '']], 'receipt', true, true],
  [
    'two documents',
    [
      ['1.pdf', PDF],
      ['2.pdf', PDF],
    ],
    'receipt',
    false,
    true,
  ],
  [
    'photos',
    [
      ['1.jpg', ''],
      ['2', 'image/png'],
      ['3.HEIC', ''],
    ],
    'receipt',
    true,
    true,
  ],
  [
    'a photo and a document',
    [
      ['1.jpg', ''],
      ['2.pdf', PDF],
    ],
    'receipt',
    false,
    true,
  ],
  ['a spreadsheet', [['Март.xlsx', '']], 'price', false, true],
  ['an invoice in a spreadsheet', [['Счёт.xls', '']], 'receipt', false, true],
  ['a text document', [['Март.docx', DOCX]], 'unknown', false, true],
  ['a video', [['1.mp4', 'video/mp4']], 'unknown', false, false],
  ['nothing', [], 'unknown', false, false],
])('%s', (_, shared, kind, forReceipt, forPrice) => {
  const files = shared.map(([name = '', mime = '']) => ({name, mime}));
  expect([guessKind(files), receiptAccepts(files), priceAccepts(files)]).toEqual([
    kind,
    forReceipt,
    forPrice,
  ]);
});

// 100 bytes would round to 0 КБ and are shown as 1. Exactly 1024 КБ stays in kilobytes; one byte
// more turns to megabytes.
test.each([
  [null, ''],
  [100, ' · 1 КБ'],
  [1_048_576, ' · 1024 КБ'],
  [1_048_577, ' · 1,0 МБ'],
  [2_700_000, ' · 2,6 МБ'],
])('a file of %s bytes', (bytes, text) => {
  expect(sizeText(bytes)).toBe(text);
});
