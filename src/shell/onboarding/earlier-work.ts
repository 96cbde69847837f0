import {replacedAt} from '#/backup/entered-since';
import type {Database} from '#/db/database';
import type {KeloClient} from '#/server/client/kelo-client';
import {currentAccount, identityChangedAt} from '#/server/identity/account-store';

/** Whoever stayed signed in through a start over has emptied his account, too, and means to begin anew. */
export function mayHaveWorked(db: Database, now: string): boolean {
  const startedOver = replacedAt(db, now) ?? '';
  return currentAccount(db) !== null && (identityChangedAt(db) ?? '') > startedOver;
}

/** Whether the account has books on the server, or belongs to somebody's crew. */
export async function hasWorked({
  razu,
  team,
}: {
  razu: Pick<KeloClient['razu'], 'spaces'>;
  team: Pick<KeloClient['team'], 'sharedSpaces'>;
}): Promise<boolean> {
  if ((await razu.spaces()).length > 0) return true;
  return (await team.sharedSpaces()).spaces.length > 0;
}
