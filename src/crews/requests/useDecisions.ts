import type {OwnerRequest} from '#/server/formats/team/requests';
import {showError} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useWorkspaceActions} from '#/ui/workspace/context';
import type {OwnerSession} from './owner-session';

export interface Decisions {
  busy: boolean;
  run: (decision: () => Promise<unknown>) => void;
}

/** For a component that has something to decide about a request. */
export type RequestProps = Decisions & {session: OwnerSession; req: OwnerRequest};

/**
 * One decision at a time. The request is read again after a failed one too: the server may have
 * acted, and what mends the failure is offered only in the request's new state.
 */
export function useDecisions(readAgain: () => Promise<void>): Decisions {
  const {isCurrent} = useWorkspaceActions();
  const [busy, runBusy] = useBusy();
  const run: Decisions['run'] = decision =>
    runBusy(async () => {
      try {
        await decision();
      } catch (error) {
        if (isCurrent()) showError(error);
      }
      await readAgain();
    });
  return {busy, run};
}
