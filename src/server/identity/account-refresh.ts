import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {AccountView, DeviceMe} from '#/server/formats/account';
import {
  authEpoch,
  dataIdToClaim,
  ensureDataId,
  rememberAccountFromMe,
  rememberSignIn,
} from './account-store';

interface AccountCalls {
  me(): Promise<DeviceMe>;
  authClaimData(dataId: string): Promise<AccountView | null>;
}

/**
 * Asks the server who is signed in here and stores it. Null when the request fails, and when
 * a sign-in or a logout has crossed it: the answer would undo that.
 */
export async function refreshAccount(
  db: Database,
  client: Pick<AccountCalls, 'me'>,
  deps: ServiceDeps,
): Promise<DeviceMe | null> {
  const epoch = authEpoch(db);
  const me = await client.me().catch(() => null);
  if (!me || authEpoch(db) !== epoch) return null;
  rememberAccountFromMe(db, me, deps);
  return me;
}

/** Ties books that came after the sign-in, as by a restore, to the account. */
export async function claimDataId(
  db: Database,
  client: AccountCalls,
  deps: ServiceDeps,
): Promise<void> {
  ensureDataId(db, deps);
  const dataId = dataIdToClaim(db);
  if (!dataId) return;
  const epoch = authEpoch(db);
  try {
    const account = await client.authClaimData(dataId);
    if (authEpoch(db) !== epoch) return;
    rememberSignIn(db, account, dataId, deps);
    await refreshAccount(db, client, deps);
  } catch {
    // Still unclaimed: the next pass tries again.
  }
}
