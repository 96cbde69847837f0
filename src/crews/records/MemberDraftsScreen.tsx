import {unheardRequests} from '#/ledger/crews/unheard';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {draftCards} from './DraftCard';
import {useMemberData} from './useMemberData';

/** All that the member has entered for owners, on objects that he has lost too. */
export function MemberDraftsScreen() {
  const db = useWorkspaceDb();
  const [{drafts, unheard}, reload] = useMemberData(
    () => ({drafts: listDrafts(db), unheard: unheardRequests(db)}),
    [db, useTableVersion(['brigade_links', 'brigade_reports'])],
  );
  const refresh = useTeamLive(reload);
  return (
    <LongScreen onRefresh={refresh} rows={draftCards(drafts, reload, unheard)}>
      {drafts.length === 0 && <Muted>Записей нет.</Muted>}
    </LongScreen>
  );
}
