import type {Database} from '#/db/database';
import {isSignedIn} from '#/server/identity/account-store';
import type {Clash, QuarantinedRecord} from '#/sync/capture/state';
import {clashingRecord, readTeamState, teamDirtyCount, teamQuarantine} from '#/sync/capture/state';

/** How far the owner's books have got on their way to the server. */
export interface TeamStatusView {
  /** Nothing leaves until somebody signs in. */
  isSignedOut: boolean;
  status: 'ok' | 'conflict';
  lastError: string | null;
  /** Before this moment nothing is tried again. */
  retryAt: string | null;
  /** Changed records that are still to be sent. */
  waiting: number;
  quarantined: QuarantinedRecord[];
  /** What was changed on both sides, where that has stopped the sync. */
  clash?: Clash | null;
}

export function teamStatusView(db: Database): TeamStatusView {
  const {status, last_error: lastError, retry_at: retryAt} = readTeamState(db);
  return {
    isSignedOut: !isSignedIn(db),
    ...{status, lastError, retryAt},
    waiting: teamDirtyCount(db),
    quarantined: teamQuarantine(db),
    clash: clashingRecord(db),
  };
}
