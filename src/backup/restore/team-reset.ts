import {IN_ACCOUNT, REQUEST_DRAFTS, travellingRows} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {keepEmptying} from './unsent-emptying';

const QUEUE_TABLES = [
  '_team_state',
  '_team_dirty',
  '_team_versions',
  '_team_pending',
  '_team_files',
  '_team_quarantine',
  '_team_applied',
  '_team_commands',
  '_team_inbox',
  '_team_answers',
];

interface StateKept {
  cursor: number;
  other_device: number;
  other_device_until: string | null;
}

/** Crews learn nothing of the replacement, and after it team work starts from scratch. */
export function withTeamReset<T>(runner: SqlRunner, replace: () => T): T {
  runner.exec('UPDATE main._team_state SET suppressed = 1 WHERE id = 1');
  runner.exec('DELETE FROM main._team_handovers');
  const [state] = runner.all<StateKept>('SELECT * FROM main._team_state');
  const result = replace();
  runner.exec('UPDATE main.objects SET shared_at = NULL WHERE shared_at IS NOT NULL');
  for (const table of QUEUE_TABLES) runner.exec(`DELETE FROM main.${table}`);
  resetPayouts(runner);
  markDraftsAttempted(runner);
  // The user keeps his other device, whatever copy this one goes on with. And what an account holds that
  // this phone has never met was sent by another one, which this one most likely replaces.
  const hadOther = state?.other_device === 1 || (!state?.cursor && isInAccount(runner));
  runner.run(
    `INSERT INTO main._team_state (id, restored, other_device, other_device_until)
    VALUES (1, 1, ?, ?)`,
    [Number(hadOther), state?.other_device_until ?? null],
  );
  return result;
}

function isInAccount(runner: SqlRunner): boolean {
  const said = runner.all(
    `SELECT 1 FROM main.settings WHERE key = '${IN_ACCOUNT}' AND value = '1'`,
  );
  return said.length > 0;
}

/**
 * For books that go from this phone alone: the server hears nothing of it, and whoever signs in next
 * gets the books of his account as on a new phone.
 */
export function withTeamForgotten(runner: SqlRunner, wipe: () => void): void {
  runner.exec('UPDATE _team_state SET suppressed = 1');
  const putBack = keepEmptying(runner);
  wipe();
  for (const table of QUEUE_TABLES) runner.exec(`DELETE FROM ${table}`);
  runner.exec(`DELETE FROM ${REQUEST_DRAFTS} WHERE ${travellingRows(REQUEST_DRAFTS)}`);
  runner.exec('INSERT INTO _team_state (id) VALUES (1)');
  putBack();
}

/** The server's list rebuilds payouts with their cash operations; what never reached it, it doesn't know. */
function resetPayouts(runner: SqlRunner): void {
  runner.exec(`UPDATE main.cash_ops SET deleted_at = payout.updated_at, updated_at = payout.updated_at
    FROM main._team_payouts payout
    WHERE payout.cash_op_id = cash_ops.id AND payout.status IN ('cancelled', 'cancel_queued')
      AND cash_ops.deleted_at IS NULL`);
  runner.exec(`DELETE FROM main._team_payouts
    WHERE status = 'cancelled' OR (status = 'sent' AND edit_pending = 0)`);
}

/** What was unsent in the copy may have left since: an edit or a deletion has to cancel it. */
function markDraftsAttempted(runner: SqlRunner): void {
  runner.exec(`UPDATE main.${REQUEST_DRAFTS} SET body = json_set(body, '$.attempted', json('true'))
    WHERE ${travellingRows(REQUEST_DRAFTS)} AND status = 'draft' AND json_valid(body)`);
}
