/*
 * Checks which changes to the team tables alter the fingerprint and which are left unseen on
 * purpose, each on a fresh database in memory. It also checks that a failed fingerprint differs
 * from the one before.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {memoryDb} from '../../../tests/support';
import {safeTeamFingerprint, teamFingerprint} from './fingerprint';

/**
 * One row in each of these tables gives the updates and the delete something to change.
 */
const ROWS = [
  `INSERT INTO _team_drafts (id, request_id, account, space, object_id, kind, body, created_at, updated_at)
   VALUES ('d', 'r', 1, 's', 'o', 'output', '{"a":1}', 't', 't')`,
  `INSERT INTO brigade_labor VALUES ('r', 'o', '2026-03-01', 100, NULL, 't')`,
  `INSERT INTO _team_dirty VALUES ('objects', 'o', 1, '{}')`,
];

// A body counts by its length: going from 1 to 2 keeps 7 characters and passes unseen, while 22
// makes it 8.
test.each([
  [`UPDATE _team_drafts SET status = 'sent!'`, true],
  [`UPDATE _team_drafts SET error = ''`, true],
  [`UPDATE _team_drafts SET updated_at = 'later'`, false],
  [`UPDATE _team_drafts SET body = '{"a":2}'`, false],
  [`UPDATE _team_drafts SET body = '{"a":22}'`, true],
  [`UPDATE brigade_labor SET labor = 200`, true],
  [`INSERT INTO brigade_materials VALUES ('m', 's', 'r', 'Кабель', 'м')`, true],
  [`DELETE FROM _team_dirty`, true],
  [`UPDATE _team_state SET sequence = 2`, true],
  [`UPDATE _team_state SET cursor = 2`, true],
  [`UPDATE _team_state SET last_error = 'Нет сети'`, true],
  [`UPDATE _team_state SET attempts = 2`, false],
  [`INSERT INTO _team_trigger_stash VALUES ('a', 'b')`, false],
])('%s changes it: %s', (change, changes) => {
  const db = memoryDb();
  for (const row of ROWS) db.run(sql.raw(row));
  const before = teamFingerprint(db);
  db.run(sql.raw(change));
  expect(teamFingerprint(db) !== before).toBe(changes);
});

test('one that can’t be taken never equals the last', () => {
  const db = memoryDb();
  db.run(sql`DROP TABLE _team_state`);
  // The numbers count from the loading of the module, so an earlier failure in this file would
  // shift them.
  expect([safeTeamFingerprint(db), safeTeamFingerprint(db)]).toEqual(['error:1', 'error:2']);
});
