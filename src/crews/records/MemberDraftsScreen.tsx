/*
 * Lists the member's drafts together with the unheard requests as cards, with `useTeamLive`
 * supplying the refresh.
 */
import {unheardRequests} from '#/ledger/crews/unheard';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {draftCards} from './DraftCard';

/** All that the member has entered for owners, on objects that he has lost too. */
export function MemberDraftsScreen() {
  const db = useWorkspaceDb();
  // One query reads both lists, so the cards are built from a matching pair. The empty notice
  // below looks at the drafts alone.
  const [{drafts, unheard}] = useDbQuery(
    () => ({drafts: listDrafts(db), unheard: unheardRequests(db)}),
    [db],
  );
  const refresh = useTeamLive();
  return (
    <LongScreen onRefresh={refresh} rows={draftCards(drafts, unheard)}>
      {drafts.length === 0 && <Muted>Записей нет.</Muted>}
    </LongScreen>
  );
}
