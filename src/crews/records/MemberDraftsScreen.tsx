import {useTeamLive} from '#/team/hosts/useTeamLive';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {draftCards} from './DraftCard';
import {useMemberData} from './useMemberData';

/** All that the member has entered for owners, on objects that he has lost too. */
export function MemberDraftsScreen() {
  const db = useWorkspaceDb();
  const [drafts, reload] = useMemberData(() => listDrafts(db), [db]);
  const refresh = useTeamLive(reload);
  return (
    <LongScreen onRefresh={refresh} rows={draftCards(drafts, reload)}>
      {drafts.length === 0 && <Muted>Записей нет.</Muted>}
    </LongScreen>
  );
}
