/*
 * Checks the order, the limits and the silence on failure of the share log against an in-memory
 * database. The expected times are three hours ahead of the UTC clock, so the tests need a time
 * zone of UTC+3.
 */
import {expect, it, vi} from 'vitest';
import {sql} from 'drizzle-orm';
import {setSetting} from '#/db/settings';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {logShare, readShareLog} from './share-log';

it('keeps the last eight events by local time, the newest first', () => {
  const db = memoryDb();
  const deps = fixedDeps('2026-03-10T22:05:09.000Z');
  // The number and the null are dropped on reading, which leaves one old line to fill the eighth
  // place.
  setSetting(db, 'share_log', '["старое", 5, null]', deps);
  for (let i = 1; i <= 7; i++) logShare(db, `событие ${i}`, deps);
  expect(readShareLog(db)).toEqual([
    ...[7, 6, 5, 4, 3, 2, 1].map(i => `11.03 01:05:09 событие ${i}`),
    'старое',
  ]);
  logShare(db, 'д'.repeat(400), deps);
  expect(readShareLog(db)[0]).toHaveLength(300);
  expect(readShareLog(db)).toHaveLength(8);
});

it('never stands in the way of a share', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const db = memoryDb();
  db.run(sql`DROP TABLE settings`);
  expect(() => logShare(db, 'пришло', fixedDeps())).not.toThrow();
  warn.mockRestore();
});
