/*
 * Ties the team identity to the sign-in on this phone. One function gives the identity its storage
 * and its question to the server; the other refreshes it at start, on a change of session, on
 * return to the foreground and when the network is back. The stored account serves until an answer
 * arrives.
 */
import type {Database} from '#/db/database';
import {getJsonSetting, setIfChanged} from '#/db/settings';
import {sha256Hex} from '#/domain/sha256';
import {authStampOf, isSignedIn, teamAccountOf} from '#/server/identity/account-store';
import {setTeamAutoOpen} from '#/sync/capture/opening';
import {noteFirstPull, seekBooks} from '#/sync/pass/pull/first-pull';
import {resetMemberAccount} from '#/team/member/membership';
import {rememberAccountName} from './account-names';
import {TeamIdentity} from './team-identity';
import type {Stop, TeamPhone} from './team-phone';
import {onSessionChange} from './team-phone';

const SETTING = 'razu_identity';

const stampOf = (db: Database) => sha256Hex(authStampOf(db));

/** The team account of whoever is signed in; null until the server has named it. */
export function signedInTeamAccount(db: Database): number | null {
  return isSignedIn(db) ? teamAccountOf(db) : null;
}

export function identityOf({db, deps, client}: TeamPhone): TeamIdentity {
  return new TeamIdentity({
    stamp: () => Promise.resolve(stampOf(db)),
    read: () => getJsonSetting(db, SETTING),
    // Clearing the identity also clears the note of the first pull, while a new one records the
    // account's name.
    write(identity) {
      setIfChanged(db, SETTING, identity ? JSON.stringify(identity) : '', deps);
      if (identity) rememberAccountName(db, identity.account, deps);
      else noteFirstPull(db, null);
    },
    async status() {
      const {available, account_id} = await client.razu.status();
      // An account that the server names while the team is unavailable counts as none.
      return {account_id: available ? account_id : null};
    },
  });
}

/** Keeps the identity in step with the sign-in, and opens new objects for the team while there is one. */
export function watchIdentity(phone: TeamPhone, identity: TeamIdentity): Stop {
  let watching = true;
  const refresh = () => {
    // Without an answer the cached account holds.
    if (watching) identity.refresh().catch(() => {});
  };
  const stops = [
    identity.subscribe(() => setTeamAutoOpen(identity.getSnapshot() !== null)),
    onSessionChange(phone, () => {
      // The old identity and membership are dropped before the refresh asks about the new session.
      identity.invalidate();
      resetMemberAccount(phone.db);
      if (isSignedIn(phone.db)) seekBooks(phone.db);
      else noteFirstPull(phone.db, null);
      refresh();
    }),
    phone.onForeground(refresh),
    phone.onOnline(refresh),
  ];
  // The refresh follows even when restoring fails, and the subscription above is already in place
  // by then.
  identity.restoreCached().then(refresh, refresh);
  return () => {
    // Restoring may end after the stop; the flag keeps the refresh that follows it from asking the
    // server.
    watching = false;
    identity.invalidate();
    stops.forEach(stop => stop());
  };
}
