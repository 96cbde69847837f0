import {expect, it} from 'vitest';
import {engineMessage} from './engine-message';

const FAILED = 'FOREIGN KEY constraint failed';
const onPhone = `Call to function 'NativeStatement.runSync' has been rejected.\n→ Caused by: Error code 19: ${FAILED}`;
const inWasm = `SQLITE_CONSTRAINT_FOREIGNKEY: sqlite3 result code 787: ${FAILED}`;

it.each([
  ['the phone', new Error(onPhone), FAILED],
  ['WebAssembly', new Error(inWasm), FAILED],
  ['a query of the builder', new Error('Failed to run', {cause: new Error(inWasm)}), FAILED],
  ['no error object', 'disk full', 'disk full'],
])('finds the words of the engine in an error of %s', (_, error, words) => {
  expect(engineMessage(error)).toBe(words);
});
