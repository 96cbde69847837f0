import {useFocusEffect} from 'expo-router';
import {useCallback, useState} from 'react';
import {isBrigadeObject} from '#/ledger/crews/links';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {appliedGen} from '#/team/owner/apply/journal';
import {genOf} from '#/team/owner/apply/request-terms';
import {askedBack} from '#/team/owner/inbox/waiting';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspace} from '#/ui/workspace/context';
import {fetchInbox, ownerSession, pendingOn, toApplyOn} from './owner-session';

export interface RequestCounts {
  pending: number;
  /** Accepted, and the crew wants them back. */
  asked: number;
  /** Accepted, and not in the books yet. */
  toApply: number;
}

/**
 * Asks after the crews' requests for an object whenever its card comes into sight, and gives the
 * way to ask again. Without an answer a count stays as it was.
 */
export function useRequestCounts(
  objectId: string,
): [counts: RequestCounts, refresh: (forced?: boolean) => Promise<void>] {
  const workspace = useWorkspace();
  const [pending, setPending] = useState(0);
  const [accepted, setAccepted] = useState<readonly OwnerRequest[]>([]);
  // A pass may book them while the card is in sight.
  const [toApply] = useDbQuery(
    () =>
      accepted.filter(request => appliedGen(workspace.db, request.id) !== genOf(request)).length,
    [workspace, accepted],
  );
  const [asked] = useDbQuery(() => askedBack(workspace.db, objectId).length, [workspace, objectId]);
  const refresh = useCallback(
    async (forced = false) => {
      const session = ownerSession(workspace);
      // On an object of another owner this is a crew's phone, and its own space knows nothing of it.
      if (!session || isBrigadeObject(session.db, objectId)) return;
      await Promise.allSettled([
        isObjectShared(session.db, objectId) &&
          pendingOn(session, objectId).then(({length}) => setPending(length)),
        toApplyOn(session, objectId).then(setAccepted),
        fetchInbox(session, forced),
      ]);
    },
    [workspace, objectId],
  );
  useFocusEffect(useCallback(() => void refresh(true), [refresh]));
  return [{pending, asked, toApply}, refresh];
}
