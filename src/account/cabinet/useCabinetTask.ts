import type {TeamApi} from '#/server/client/team/team-api';
import {scopedKeloClient} from '#/server/clients';
import {useBusy} from '#/ui/hooks/useBusy';
import {useWorkspaceActions} from '#/ui/workspace/context';

type Task = (api: TeamApi) => Promise<void>;

/** One task of the account at a time; once the screen has closed, its failure is dropped. */
export function useCabinetTask(account: number): [busy: boolean, run: (task: Task) => void] {
  const {isCurrent} = useWorkspaceActions();
  const [busy, run] = useBusy();
  const runTask = (task: Task) =>
    run(async () => {
      try {
        await task(scopedKeloClient(account).team);
      } catch (error) {
        if (isCurrent()) throw error;
      }
    });
  return [busy, runTask];
}
