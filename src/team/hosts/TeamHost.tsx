import type {ReactNode} from 'react';
import {useEffect, useState, useSyncExternalStore} from 'react';
import {appDb} from '#/db/app-db';
import {isSignedIn} from '#/server/identity/account-store';
import {warnLegacy} from '#/sync/capture/warn-legacy';
import {identityOf, watchIdentity} from '#/team/passes/identity-watch';
import {TeamRefreshContext} from '#/ui/hooks/useScreenRefresh';
import {PersonalWorkspaceProvider} from '#/ui/workspace/context';
import {refreshTeamNow} from './team-sync';
import {TeamSyncHost} from './TeamSyncHost';
import {thisPhone} from './this-phone';

/** A pull asks the server only for somebody who is signed in. */
const TEAM_REFRESH = {signedIn: () => isSignedIn(appDb), sync: refreshTeamNow};

const LEGACY_WARNING_DELAY_MS = 1500;

/** Gives the screens their workspace with its team account, and keeps it in sync with the server. */
export function TeamHost({children}: {children: ReactNode}) {
  const [identity] = useState(() => identityOf(thisPhone));
  const account = useSyncExternalStore(identity.subscribe, identity.getSnapshot);
  useEffect(() => watchIdentity(thisPhone, identity), [identity]);
  useEffect(() => {
    const timer = setTimeout(warnLegacy, LEGACY_WARNING_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <PersonalWorkspaceProvider db={appDb} account={account}>
      <TeamRefreshContext value={TEAM_REFRESH}>{children}</TeamRefreshContext>
      <TeamSyncHost />
    </PersonalWorkspaceProvider>
  );
}
