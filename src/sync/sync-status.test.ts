/*
 * Checks the status view against rows put straight into an in-memory outbox and quarantine.
 */
import {expect, it} from 'vitest';
import {teamDirty, teamQuarantine} from '#/db/schema/team';
import {memoryDb} from '../../tests/support';
import {teamStatusView} from './sync-status';

it('counts what waits, and frees a record that was changed after it was set aside', () => {
  const db = memoryDb();
  const record = (record_id: string, seq: number) => ({entity: 'outputs', record_id, seq});
  db.insert(teamDirty)
    .values(
      [record('held', 1), record('mended', 5), record('new', 6)].map(row => ({...row, body: ''})),
    )
    .run();
  // A record counts as set aside only while both seqs agree: held has 1 and 1, mended 5 and 2, so
  // mended merely waits.
  db.insert(teamQuarantine)
    .values([record('held', 1), record('mended', 2)].map(row => ({...row, reason: 'Нет фото'})))
    .run();
  expect(teamStatusView(db)).toMatchObject({
    status: 'ok',
    waiting: 3,
    quarantined: [{entity: 'outputs', id: 'held', reason: 'Нет фото'}],
  });
});
