import {useEffect} from 'react';
import {useWorkspace} from '#/ui/workspace/context';
import {teamPasses} from './team-sync';

/** Runs the owner's passes while the workspace has an account, and the crew member's always. */
export function TeamSyncHost() {
  const {account} = useWorkspace();
  useEffect(() => (account === null ? undefined : teamPasses.startOwner(account)), [account]);
  useEffect(() => teamPasses.startMember(), []);
  return null;
}
