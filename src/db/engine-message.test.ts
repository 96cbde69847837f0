/*
 * Feeds engineMessage errors as different drivers wrap them, and expects the engine's own words
 * back.
 */
import {expect, it} from 'vitest';
import {engineMessage} from './engine-message';

const FAILED = 'FOREIGN KEY constraint failed';
/**
 * Android's code is a single character: 19 arrives as '\x13', and 13 as '\r', a line break that a
 * plain dot in the pattern wouldn't match.
 */
const onPhone = (code: string) =>
  `Call to function 'NativeStatement.runSync' has been rejected.\n→ Caused by: Error code ${code}: ${FAILED}`;
const inWasm = `SQLITE_CONSTRAINT_FOREIGNKEY: sqlite3 result code 787: ${FAILED}`;

it.each([
  ['iOS', new Error(onPhone('19')), FAILED],
  ['Android', new Error(onPhone('\x13')), FAILED],
  ['Android, with a code that is a line break', new Error(onPhone('\r')), FAILED],
  ['WebAssembly', new Error(inWasm), FAILED],
  ['a query of the builder', new Error('Failed to run', {cause: new Error(inWasm)}), FAILED],
  ['no error object', 'disk full', 'disk full'],
])('finds the words of the engine in an error of %s', (_, error, words) => {
  expect(engineMessage(error)).toBe(words);
});
