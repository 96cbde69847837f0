import {useState} from 'react';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {knownChoices} from '#/team/owner/apply/known-choices';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Picks} from './material-choices';

/** What the lines of a request mean: as the owner has chosen for this crew before, until he chooses anew. */
export function useMaterialPicks(req: OwnerRequest) {
  const db = useWorkspaceDb();
  const [known] = useDbQuery<Picks>(() => knownChoices(db, req), [db, req]);
  const [picked, setChoices] = useState<Picks | null>(null);
  return {known, choices: picked ?? known, setChoices};
}
