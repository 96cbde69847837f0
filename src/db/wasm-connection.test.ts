/*
 * Sends values and statements through an in-memory SQLite connection and checks that what is read
 * equals what was stored, in type as well as content.
 */
import {expect, test} from 'vitest';
import {memoryConnection} from '../../tests/sqlite';

// The cases sit at the edges of conversion: 2n ** 60n must stay a bigint, and text must keep its
// leading mark and inner zero.
test.each([
  null,
  0,
  -0.5,
  Infinity,
  Number.MAX_SAFE_INTEGER,
  2n ** 60n,
  '',
  'Ёмкость 5 м³ 🧱',
  '\uFEFFс меткой\0и нулём',
  new Uint8Array([0, 255]),
  new Uint8Array(),
])('%s comes back as it went in', value => {
  const connection = memoryConnection();
  expect(connection.getAllSync('select ? as kept', [value])).toEqual([{kept: value}]);
  connection.closeSync();
});

test('a blob outlives its row', () => {
  const connection = memoryConnection();
  const rows = connection.getAllSync("select x'01' as kept union all select x'02'");
  expect(rows).toEqual([{kept: new Uint8Array([1])}, {kept: new Uint8Array([2])}]);
  connection.closeSync();
});

// The query text is the same both times, so a reused statement must notice the added column.
test('a statement run before sees a column that came since', () => {
  const connection = memoryConnection();
  connection.execSync('create table t (a); insert into t values (1)');
  expect(connection.getAllSync('select * from t')).toEqual([{a: 1}]);
  connection.execSync('alter table t add b default 2');
  expect(connection.getAllSync('select * from t')).toEqual([{a: 1, b: 2}]);
  connection.closeSync();
});
