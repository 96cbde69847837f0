import {useWorkspace} from '#/ui/workspace/context';

/** Whether crews can be offered at all: signed in, and in the books of one's own. */
export function useTeamAvailable(): boolean {
  const {account, space} = useWorkspace();
  return account !== null && space === null;
}
