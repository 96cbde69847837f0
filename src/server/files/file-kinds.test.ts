/*
 * Checks that the name and type of a sent file follow from its address alone, and the extension of
 * a received one from its first bytes.
 */
import {expect, test} from 'vitest';
import {extensionOfCabinetFile, extensionOfContent, uploadedAs} from './file-kinds';

test.each([
  ['a.JPEG', 'id.JPEG', 'image/jpeg'],
  ['a.heic', 'id.heic', 'application/octet-stream'],
  ['a.b/c', 'id.bin', 'application/octet-stream'],
  ['a.ninechars', 'id.bin', 'application/octet-stream'],
])('%s is sent as %s', (source, name, type) => {
  expect(uploadedAs('id', `file:///${source}`)).toEqual({name, type});
});

test.each([
  ['\x89PNG', '.png', '.png'],
  ['%PDF-1.4', '.pdf', '.pdf'],
  ['PK', '.bin', '.xlsx'],
  ['%PDF', '.bin', '.csv'],
])('content that begins %j is %s when pulled, %s from the cabinet', (start, ...extensions) => {
  // Each character becomes one byte, so '\x89' is the single byte 0x89; UTF-8 would make two.
  const bytes = Uint8Array.from(start, char => char.charCodeAt(0));
  expect([extensionOfContent(bytes), extensionOfCabinetFile(bytes)]).toEqual(extensions);
});
